#include "browser/questions.h"

#include <algorithm>

#include "base/text.h"

namespace browser {

namespace {

constexpr std::size_t max_message_length = 2000;
// How long the dialogs of a page that was left are dismissed. The page may stay, if the new address is a
// download.
constexpr std::chrono::seconds suppression_time{10};

std::string session_of(const Json& message) {
    return std::string{base::text(message, "sessionId")};
}

bool is_navigation(const Json& message) {
    const Json& frame = base::member(base::member(message, "params"), "frame");
    return base::text_equals(message, "method", "Page.frameNavigated") && !frame.contains("parentId");
}

void sign_in(DevTools& devtools, const std::string& session, const Json& params, Json response) {
    devtools.send(
        "Fetch.continueWithAuth",
        {{"requestId", base::member(params, "requestId")}, {"authChallengeResponse", std::move(response)}},
        session);
}

}  // namespace

bool Questions::handle_message(DevTools& devtools, const Json& message, const UserActivity& user) {
    const std::string_view method = base::text(message, "method");
    const Json& params = base::member(message, "params");
    if (method == "Page.javascriptDialogOpening") {
        // The user always decides whether to discard unsaved input.
        if (base::text_equals(params, "type", "beforeunload")) allow_dialogs(session_of(message));
        if (are_dialogs_suppressed(session_of(message))) {
            devtools.send("Page.handleJavaScriptDialog", {{"accept", false}}, session_of(message));
            return false;
        }
        add(message, {{"kind", base::text(params, "type")},
                      {"message", base::first_characters(base::text(params, "message"), max_message_length)},
                      {"text", base::text(params, "defaultPrompt")}});
        return true;
    }
    if (is_navigation(message) || method == "Page.frameStoppedLoading") allow_dialogs(session_of(message));
    if (method == "Page.javascriptDialogClosed" || method == "Inspector.targetReloadedAfterCrash" ||
        is_navigation(message))
        return remove_for_page(session_of(message));
    if (method == "Inspector.targetCrashed") {
        remove_for_page(session_of(message));
        if (are_dialogs_suppressed(session_of(message))) return true;  // another page replaces it
        add(message, {{"kind", "crash"}});
        return true;
    }
    if (method == "Page.fileChooserOpened") {
        if (!user.just_acted) return false;  // an agent uploads something
        add(message, {{"kind", "files"}, {"several", base::text_equals(params, "mode", "selectMultiple")}});
        return true;
    }
    if (method == "Fetch.authRequired") {
        // An agent then reads that the page requires a sign-in. Images and scripts that require one are
        // skipped, since the user couldn't tell what they would sign in to.
        if (!user.sees_page || !base::text_equals(params, "resourceType", "Document")) {
            sign_in(devtools, session_of(message), params, {{"response", "CancelAuth"}});
            return false;
        }
        add(message,
            {{"kind", "signin"}, {"site", base::text(base::member(params, "authChallenge"), "origin")}});
        return true;
    }
    return false;
}

void Questions::add(const Json& message, Json shown) {
    const std::lock_guard lock{mutex_};
    shown["id"] = ++last_;
    all_.push_back({last_, session_of(message), std::move(shown), base::member(message, "params")});
}

bool Questions::remove_for_page(const std::string& session) {
    const std::lock_guard lock{mutex_};
    return std::erase_if(all_, [&](const Question& one) { return one.session == session; }) > 0;
}

bool Questions::suppress_dialogs(const std::string& session) {
    const std::lock_guard lock{mutex_};
    const bool has_dialog = std::ranges::any_of(all_, [&](const Question& one) {
        const std::string_view kind = base::text(one.shown, "kind");
        return one.session == session && (kind == "alert" || kind == "confirm" || kind == "prompt");
    });
    if (has_dialog) suppressed_since_[session] = std::chrono::steady_clock::now();
    return has_dialog;
}

bool Questions::are_dialogs_suppressed(const std::string& session) const {
    const std::lock_guard lock{mutex_};
    const auto suppressed = suppressed_since_.find(session);
    return suppressed != suppressed_since_.end() &&
           std::chrono::steady_clock::now() < suppressed->second + suppression_time;
}

void Questions::allow_dialogs(const std::string& session) {
    const std::lock_guard lock{mutex_};
    suppressed_since_.erase(session);
}

Json Questions::first() const {
    const std::lock_guard lock{mutex_};
    return all_.empty() ? Json() : all_.front().shown;
}

std::optional<Questions::Question> Questions::extract(std::int64_t id) {
    const std::lock_guard lock{mutex_};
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
            devtools.call("DOM.setFileInputFiles",
                          {{"files", base::texts(answer, "files")},
                           {"backendNodeId", base::member(question.params, "backendNodeId")}},
                          question.session);
        }
    } else if (kind == "crash") {
        devtools.send("Page.reload", Json::object(), question.session);
    } else if (kind == "signin") {
        sign_in(devtools, question.session, question.params,
                accepts ? Json{{"response", "ProvideCredentials"},
                               {"username", base::text(answer, "name")},
                               {"password", base::text(answer, "password")}}
                        : Json{{"response", "CancelAuth"}});
    } else {
        devtools.send("Page.handleJavaScriptDialog",
                      {{"accept", accepts}, {"promptText", base::text(answer, "text")}}, question.session);
    }
}

}  // namespace browser
