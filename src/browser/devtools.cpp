#include "browser/devtools.h"

#include <future>
#include <set>
#include <unistd.h>

#include "base/failure.h"

namespace browser {

namespace {

constexpr char end_of_message = '\0';

Json make_message(const char* method, Json params, const std::string& session) {
    Json message{{"method", method}, {"params", std::move(params)}};
    if (!session.empty()) message["sessionId"] = session;
    return message;
}

// Start of the message that asks whether a page may send a request. It contains the whole request body in two
// encodings.
constexpr std::string_view request_paused_prefix = R"({"method":"Fetch.requestPaused")";
constexpr std::size_t max_request_paused_size = 1 << 20;

// Empties long strings in incomplete JSON. The last string may continue in the next piece, and its last
// character may escape the next one.
std::string empty_long_texts(std::string_view json) {
    constexpr std::size_t max_kept_text = 100'000;
    std::string result;
    for (std::size_t from = 0; from < json.size();) {
        const std::size_t begin = std::min(json.find('"', from), json.size() - 1) + 1;
        result += json.substr(from, begin - from);
        std::size_t end = begin;
        while (end < json.size() && json[end] != '"')
            end += json[end] == '\\' ? 2 : 1;
        if (end - begin <= max_kept_text) {
            result += json.substr(begin, end - begin);
        } else if (end > json.size()) {
            result += '\\';
        }
        if (end < json.size()) result += '"';
        from = end + 1;
    }
    return result;
}

}  // namespace

DevTools::DevTools(base::Descriptor to_browser, base::Descriptor from_browser, MessageHandler handler)
    : to_browser_(std::move(to_browser)),
      from_browser_(std::move(from_browser)),
      default_handler_(std::make_shared<const MessageHandler>(std::move(handler))),
      reader_([this] { read(); }) {}

DevTools::~DevTools() {
    wait_for_end();
}

void DevTools::wait_for_end() {
    if (reader_.joinable()) reader_.join();
}

Json DevTools::call(const char* method, Json params, const std::string& session,
                    std::chrono::milliseconds timeout) {
    const auto promise = std::make_shared<std::promise<Json>>();
    std::future<Json> answer = promise->get_future();
    forward(make_message(method, std::move(params), session),
            [promise](const Json& message) { promise->set_value(message); });
    if (answer.wait_for(timeout) != std::future_status::ready) throw Failure{"The browser does not answer"};
    Json message = answer.get();
    if (message.is_null()) throw Failure{"The browser has ended"};
    if (const Json& error = base::member(message, "error"); !error.is_null())
        throw Failure{std::string{base::text(error, "message", "The browser refused")}};
    return std::move(message["result"]);
}

void DevTools::send(const char* method, Json params, const std::string& session) {
    forward(make_message(method, std::move(params), session), [](const Json&) {});
}

bool DevTools::terminate_hanging_script(const std::string& session) {
    constexpr std::chrono::seconds timeout{1};
    try {
        call("Runtime.evaluate", {{"expression", "0"}}, session, timeout);
        return true;
    } catch (const Failure&) {
        send("Runtime.terminateExecution", Json::object(), session);
        return false;
    }
}

void DevTools::forward(Json message, MessageHandler answer) {
    std::unique_lock lock{mutex_};
    if (has_ended_) {
        lock.unlock();
        return answer(nullptr);
    }
    message["id"] = ++last_id_;
    pending_.emplace(last_id_, std::move(answer));
    lock.unlock();
    write(message);
}

void DevTools::write(const Json& message) {
    const std::lock_guard lock{write_mutex_};
    try {
        base::write_all(to_browser_.get(), base::serialize_json(message) + end_of_message);
    } catch (const Failure&) {
        // The browser has ended, which the reader thread reports to all clients.
    }
}

void DevTools::set_session_handler(const std::string& session, MessageHandler handler) {
    const std::lock_guard lock{mutex_};
    session_handlers_[session] = std::make_shared<const MessageHandler>(std::move(handler));
}

void DevTools::detach_session(const std::string& session) {
    {
        const std::lock_guard lock{mutex_};
        const auto found = session_handlers_.find(session);
        if (found == session_handlers_.end()) return;
        const SharedHandler handler = found->second;
        std::erase_if(session_handlers_, [&](const auto& entry) { return entry.second == handler; });
    }
    send("Target.detachFromTarget", {{"sessionId", session}});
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
                base::parse_json(std::string_view{bytes}.substr(begin, end - begin), message_json_options);
            if (message && message->is_object()) dispatch(*message);
        }
        bytes.erase(0, begin);
        if (bytes.size() > max_request_paused_size && bytes.starts_with(request_paused_prefix))
            bytes = empty_long_texts(bytes);
        searched = bytes.size();
    }
    notify_end();
}

void DevTools::dispatch(const Json& message) {
    MessageHandler answer;
    SharedHandler handler = default_handler_;
    {
        const std::lock_guard lock{mutex_};
        if (const auto pending = pending_.find(base::integer(message, "id")); pending != pending_.end()) {
            answer = std::move(pending->second);
            pending_.erase(pending);
        } else if (const auto found = session_handlers_.find(base::text(message, "sessionId"));
                   found != session_handlers_.end()) {
            handler = found->second;
            const std::string_view opened = base::text(base::member(message, "params"), "sessionId");
            if (base::text_equals(message, "method", "Target.attachedToTarget"))
                session_handlers_.emplace(opened, handler);
            if (base::text_equals(message, "method", "Target.detachedFromTarget"))
                session_handlers_.erase(std::string{opened});
        }
    }
    answer ? answer(message) : (*handler)(message);
}

void DevTools::notify_end() {
    std::map<std::int64_t, MessageHandler> pending;
    std::map<std::string, SharedHandler, std::less<>> handlers;
    {
        const std::lock_guard lock{mutex_};
        has_ended_ = true;
        pending.swap(pending_);
        handlers.swap(session_handlers_);
    }
    for (const auto& [id, answer] : pending)
        answer(nullptr);
    std::set<SharedHandler> notified{default_handler_};
    for (const auto& [session, handler] : handlers)
        notified.insert(handler);
    for (const SharedHandler& handler : notified)
        (*handler)(nullptr);
}

}  // namespace browser
