#include "browser/questions.h"

#include <algorithm>

#include "base/text.h"

namespace browser {

namespace {

constexpr std::size_t longest_message = 2000;
// How long the dialogs of a page that was left are dismissed. The page may stay, if the new address is a
// download.
constexpr std::chrono::seconds time_to_leave{10};

std::string session_of(const Json& message) {
    return std::string{base::text(message, "sessionId")};
}

bool is_another_page(const Json& message) {
    const Json& frame = base::member(base::member(message, "params"), "frame");
    return base::is_text(message, "method", "Page.frameNavigated") && !frame.contains("parentId");
}

void sign_in(DevTools& devtools, const std::string& session, const Json& asked, Json response) {
    devtools.tell(
        "Fetch.continueWithAuth",
        {{"requestId", base::member(asked, "requestId")}, {"authChallengeResponse", std::move(response)}},
        session);
}

}  // namespace

bool Questions::take(DevTools& devtools, const Json& message, const Person& person) {
    const std::string_view method = base::text(message, "method");
    const Json& asked = base::member(message, "params");
    if (method == "Page.javascriptDialogOpening") {
        // The user always decides whether to discard unsaved input.
        if (base::is_text(asked, "type", "beforeunload")) stay(session_of(message));
        if (is_left(session_of(message))) {
            devtools.tell("Page.handleJavaScriptDialog", {{"accept", false}}, session_of(message));
            return false;
        }
        add(message, {{"kind", base::text(asked, "type")},
                      {"message", base::first_characters(base::text(asked, "message"), longest_message)},
                      {"text", base::text(asked, "defaultPrompt")}});
        return true;
    }
    if (is_another_page(message) || method == "Page.frameStoppedLoading") stay(session_of(message));
    if (method == "Page.javascriptDialogClosed" || method == "Inspector.targetReloadedAfterCrash" ||
        is_another_page(message))
        return forget(session_of(message));
    if (method == "Inspector.targetCrashed") {
        forget(session_of(message));
        if (is_left(session_of(message))) return true;  // another page replaces it
        add(message, {{"kind", "crash"}});
        return true;
    }
    if (method == "Page.fileChooserOpened") {
        if (!person.just_acted) return false;  // an agent uploads something
        add(message, {{"kind", "files"}, {"several", base::is_text(asked, "mode", "selectMultiple")}});
        return true;
    }
    if (method == "Fetch.authRequired") {
        // An agent then reads that the page requires a sign-in. Images and scripts that require one are
        // skipped, since the user couldn't tell what they would sign in to.
        if (!person.sees_page || !base::is_text(asked, "resourceType", "Document")) {
            sign_in(devtools, session_of(message), asked, {{"response", "CancelAuth"}});
            return false;
        }
        add(message,
            {{"kind", "signin"}, {"site", base::text(base::member(asked, "authChallenge"), "origin")}});
        return true;
    }
    return false;
}

void Questions::add(const Json& message, Json shown) {
    const std::lock_guard held{mutex_};
    shown["id"] = ++last_;
    all_.push_back({last_, session_of(message), std::move(shown), base::member(message, "params")});
}

bool Questions::forget(const std::string& session) {
    const std::lock_guard held{mutex_};
    return std::erase_if(all_, [&](const Question& one) { return one.session == session; }) > 0;
}

bool Questions::leave(const std::string& session) {
    const std::lock_guard held{mutex_};
    const bool asks = std::ranges::any_of(all_, [&](const Question& one) {
        const std::string_view kind = base::text(one.shown, "kind");
        return one.session == session && (kind == "alert" || kind == "confirm" || kind == "prompt");
    });
    if (asks) left_[session] = std::chrono::steady_clock::now();
    return asks;
}

bool Questions::is_left(const std::string& session) const {
    const std::lock_guard held{mutex_};
    const auto left = left_.find(session);
    return left != left_.end() && std::chrono::steady_clock::now() < left->second + time_to_leave;
}

void Questions::stay(const std::string& session) {
    const std::lock_guard held{mutex_};
    left_.erase(session);
}

Json Questions::first() const {
    const std::lock_guard held{mutex_};
    return all_.empty() ? Json() : all_.front().shown;
}

std::optional<Questions::Question> Questions::take_out(std::int64_t id) {
    const std::lock_guard held{mutex_};
    const auto found = std::ranges::find(all_, id, &Question::id);
    if (found == all_.end()) return std::nullopt;
    Question question = std::move(*found);
    all_.erase(found);
    return question;
}

void answer(DevTools& devtools, const Questions::Question& question, const Json& answer) {
    const bool accepts = base::flag(answer, "accept");
    const std::string_view kind = base::text(question.shown, "kind");
    if (kind == "files") {
        if (accepts) {
            devtools.ask("DOM.setFileInputFiles",
                         {{"files", base::texts(answer, "files")},
                          {"backendNodeId", base::member(question.asked, "backendNodeId")}},
                         question.session);
        }
    } else if (kind == "crash") {
        devtools.tell("Page.reload", Json::object(), question.session);
    } else if (kind == "signin") {
        sign_in(devtools, question.session, question.asked,
                accepts ? Json{{"response", "ProvideCredentials"},
                               {"username", base::text(answer, "name")},
                               {"password", base::text(answer, "password")}}
                        : Json{{"response", "CancelAuth"}});
    } else {
        devtools.tell("Page.handleJavaScriptDialog",
                      {{"accept", accepts}, {"promptText", base::text(answer, "text")}}, question.session);
    }
}

}  // namespace browser
