#include "browser/devtools.h"

#include <future>
#include <set>
#include <unistd.h>

#include "base/failure.h"

namespace browser {

namespace {

constexpr char end_of_message = '\0';

Json message_of(const char* method, Json params, const std::string& session) {
    Json message{{"method", method}, {"params", std::move(params)}};
    if (!session.empty()) message["sessionId"] = session;
    return message;
}

// Start of the message that asks whether a page may send a request. It contains the whole request body in two
// encodings.
constexpr std::string_view question = R"({"method":"Fetch.requestPaused")";
constexpr std::size_t most_of_question = 1 << 20;

// Empties long strings in incomplete JSON. The last string may continue in the next piece, and its last
// character may escape the next one.
std::string empty_long_texts(std::string_view json) {
    constexpr std::size_t is_long = 100'000;
    std::string kept;
    for (std::size_t from = 0; from < json.size();) {
        const std::size_t begin = std::min(json.find('"', from), json.size() - 1) + 1;
        kept += json.substr(from, begin - from);
        std::size_t end = begin;
        while (end < json.size() && json[end] != '"')
            end += json[end] == '\\' ? 2 : 1;
        if (end - begin <= is_long) {
            kept += json.substr(begin, end - begin);
        } else if (end > json.size()) {
            kept += '\\';
        }
        if (end < json.size()) kept += '"';
        from = end + 1;
    }
    return kept;
}

}  // namespace

DevTools::DevTools(base::Descriptor to_browser, base::Descriptor from_browser, Hear hear)
    : to_browser_(std::move(to_browser)),
      from_browser_(std::move(from_browser)),
      hear_(std::make_shared<const Hear>(std::move(hear))),
      reader_([this] { read(); }) {}

DevTools::~DevTools() {
    wait_for_end();
}

void DevTools::wait_for_end() {
    if (reader_.joinable()) reader_.join();
}

Json DevTools::ask(const char* method, Json params, const std::string& session,
                   std::chrono::milliseconds patience) {
    const auto promise = std::make_shared<std::promise<Json>>();
    std::future<Json> answer = promise->get_future();
    pass(message_of(method, std::move(params), session),
         [promise](const Json& message) { promise->set_value(message); });
    if (answer.wait_for(patience) != std::future_status::ready) throw Failure{"The browser does not answer"};
    Json message = answer.get();
    if (message.is_null()) throw Failure{"The browser has ended"};
    if (const Json& error = base::member(message, "error"); !error.is_null())
        throw Failure{std::string{base::text(error, "message", "The browser refused")}};
    return std::move(message["result"]);
}

void DevTools::tell(const char* method, Json params, const std::string& session) {
    pass(message_of(method, std::move(params), session), [](const Json&) {});
}

bool DevTools::free_page(const std::string& session) {
    constexpr std::chrono::seconds patience{1};
    try {
        ask("Runtime.evaluate", {{"expression", "0"}}, session, patience);
        return true;
    } catch (const Failure&) {
        tell("Runtime.terminateExecution", Json::object(), session);
        return false;
    }
}

void DevTools::pass(Json message, Hear answer) {
    std::unique_lock held{mutex_};
    if (has_ended_) {
        held.unlock();
        return answer(nullptr);
    }
    message["id"] = ++last_;
    waiting_.emplace(last_, std::move(answer));
    held.unlock();
    write(message);
}

void DevTools::write(const Json& message) {
    const std::lock_guard held{writing_};
    try {
        base::write_all(to_browser_.get(), base::write_json(message) + end_of_message);
    } catch (const Failure&) {
        // The browser has ended, which the reader thread reports to all clients.
    }
}

void DevTools::take_over(const std::string& session, Hear hear) {
    const std::lock_guard held{mutex_};
    owners_[session] = std::make_shared<const Hear>(std::move(hear));
}

void DevTools::leave(const std::string& session) {
    {
        const std::lock_guard held{mutex_};
        const auto found = owners_.find(session);
        if (found == owners_.end()) return;
        const Owner owner = found->second;
        std::erase_if(owners_, [&](const auto& entry) { return entry.second == owner; });
    }
    tell("Target.detachFromTarget", {{"sessionId", session}});
}

void DevTools::read() {
    std::string bytes;
    std::size_t searched = 0;
    char piece[1 << 16];
    while (true) {
        const ssize_t count = ::read(from_browser_.get(), piece, sizeof piece);
        if (count < 0 && errno == EINTR) continue;
        if (count <= 0) break;
        bytes.append(piece, static_cast<std::size_t>(count));
        std::size_t begin = 0;
        for (std::size_t end; (end = bytes.find(end_of_message, std::max(begin, searched))) != bytes.npos;
             begin = end + 1) {
            const auto message =
                base::read_json(std::string_view{bytes}.substr(begin, end - begin), of_browser);
            if (message && message->is_object()) take(*message);
        }
        bytes.erase(0, begin);
        if (bytes.size() > most_of_question && bytes.starts_with(question)) bytes = empty_long_texts(bytes);
        searched = bytes.size();
    }
    end();
}

void DevTools::take(const Json& message) {
    Hear answer;
    Owner owner = hear_;
    {
        const std::lock_guard held{mutex_};
        if (const auto asked = waiting_.find(base::integer(message, "id")); asked != waiting_.end()) {
            answer = std::move(asked->second);
            waiting_.erase(asked);
        } else if (const auto found = owners_.find(base::text(message, "sessionId"));
                   found != owners_.end()) {
            owner = found->second;
            const std::string_view opened = base::text(base::member(message, "params"), "sessionId");
            if (base::is_text(message, "method", "Target.attachedToTarget")) owners_.emplace(opened, owner);
            if (base::is_text(message, "method", "Target.detachedFromTarget"))
                owners_.erase(std::string{opened});
        }
    }
    answer ? answer(message) : (*owner)(message);
}

void DevTools::end() {
    std::map<std::int64_t, Hear> waiting;
    std::map<std::string, Owner, std::less<>> owners;
    {
        const std::lock_guard held{mutex_};
        has_ended_ = true;
        waiting.swap(waiting_);
        owners.swap(owners_);
    }
    for (const auto& [id, answer] : waiting)
        answer(nullptr);
    std::set<Owner> told{hear_};
    for (const auto& [session, owner] : owners)
        told.insert(owner);
    for (const Owner& owner : told)
        (*owner)(nullptr);
}

}  // namespace browser
