#include "providers/chat.h"

#include <algorithm>
#include <fmt/format.h>

#include "accounts/api_key.h"
#include "accounts/observation.h"
#include "accounts/profile.h"
#include "accounts/services.h"
#include "base/failure.h"
#include "base/numbers.h"
#include "base/text.h"
#include "base/time.h"
#include "net/http.h"
#include "providers/agent_input.h"
#include "store/records.h"
#include "store/task_members.h"

namespace providers {

namespace {

constexpr std::size_t max_line_bytes = 4 << 20;
constexpr std::size_t max_answer_bytes = 2 << 20;
constexpr std::chrono::seconds request_timeout{900};

constexpr const char* cancelled = "Run cancelled";
constexpr const char* output_too_long = "Provider output exceeded limit";
constexpr const char* usage_limit = "The service reports a usage limit (429)";

// Answer as received so far.
struct Answer {
    Run& run;
    std::string text;
    Json usage;
    bool done = false;

    void add(std::string_view piece) {
        if (text.size() + piece.size() > max_answer_bytes) throw Failure{output_too_long};
        if (piece.empty()) return;
        text += piece;
        run.add_answer(piece);
        run.save_if_due();
    }
    void count(const Json& prompt, const Json& completion) {
        usage = {{"promptTokens", prompt}, {"completionTokens", completion}, {"cost", nullptr}};
    }
};

using ReadLine = void (*)(Answer& answer, std::string_view line);

// Splits the stream into lines, in whatever pieces it arrives.
class LineSplitter {
  public:
    LineSplitter(Answer& answer, ReadLine read) : answer_(answer), read_(read) {}

    void split(std::string_view piece) {
        for (std::size_t end; (end = piece.find('\n')) != std::string_view::npos;
             piece.remove_prefix(end + 1)) {
            add(piece.substr(0, end));
            finish();
        }
        add(piece);
    }
    void finish() {
        read_(answer_, pending_);
        pending_.clear();
    }

  private:
    void add(std::string_view bytes) {
        if (pending_.size() + bytes.size() > max_line_bytes) throw Failure{output_too_long};
        pending_ += bytes;
    }
    Answer& answer_;
    ReadLine read_;
    std::string pending_;
};

// Makes messages of the user and the assistant alternate, beginning with the user, as some services require.
// Otherwise a message that got no answer would make them refuse all later ones of its chat.
Json alternate_roles(const Json& messages) {
    Json turns = Json::array();
    std::string_view previous_role = "system";
    for (const Json& message : messages) {
        const std::string_view role = base::text(message, "role");
        const Json& content = base::member(message, "content");
        if (previous_role == "system" && role == "assistant")
            turns.push_back({{"role", "user"}, {"content", "…"}});
        if (!turns.empty() && role == previous_role && content.is_string() &&
            turns.back()["content"].is_string()) {
            turns.back()["content"].get_ref<std::string&>().append("\n\n").append(
                base::text(message, "content"));
        } else {
            turns.push_back(message);
        }
        previous_role = role;
    }
    return turns;
}

net::Request chat_request(const Run& run, std::string url) {
    Json messages = alternate_roles(base::array(run.task(), store::task::messages));
    add_retry_context(messages, run.task());
    const Json body = {
        {"model", base::member(run.task(), "model")}, {"messages", std::move(messages)}, {"stream", true}};
    return {.url = std::move(url),
            .method = "POST",
            .headers = {{"Content-Type", "application/json"}},
            .body = base::serialize_json(body),
            .timeout = request_timeout,
            .max_bytes = std::size_t{1} << 30,  // the lines have their own limit
            .no_retry = true,
            .stop = run.stop()};
}

// Error messages for a connection that fails before or after the service has begun to answer.
struct ConnectionErrors {
    const char* unreachable;
    const char* timed_out;
    const char* interrupted;
};

// Sends the request and reads the answer line by line until it is done.
net::Response stream(net::Request request, Answer& answer, ReadLine read, const ConnectionErrors& errors) {
    LineSplitter lines{answer, read};
    bool has_begun = false;
    std::exception_ptr callback_error;  // exceptions must not pass through the HTTP client
    request.on_data = [&](std::string_view piece) {
        has_begun = true;
        try {
            lines.split(piece);
        } catch (const Failure&) {
            callback_error = std::current_exception();
        }
        return !callback_error && !answer.done;
    };
    try {
        net::Response response = net::send(request);
        if (callback_error) std::rethrow_exception(callback_error);
        if (has_begun && !answer.done) lines.finish();
        return response;
    } catch (const net::HttpFailure& failure) {
        if (callback_error) std::rethrow_exception(callback_error);
        if (answer.done) return {.status = 200};
        if (answer.run.is_stopped()) throw Failure{cancelled};
        if (failure.reason == net::HttpFailure::timed_out && has_begun) throw Failure{errors.timed_out};
        throw Failure{has_begun ? errors.interrupted : errors.unreachable};
    }
}

void read_ollama_line(Answer& answer, std::string_view line) {
    if (base::trim(line).empty()) return;
    const auto event = base::parse_json(line);
    if (!event) throw Failure{"Ollama sent an invalid response"};
    if (event->contains("error")) throw Failure{"Ollama reported a generation error"};
    answer.add(base::text(base::member(*event, "message"), "content"));
    answer.done = base::flag(*event, "done");
    if (answer.done)
        answer.count(base::member(*event, "prompt_eval_count"), base::member(*event, "eval_count"));
}

// Whether the service has refused the request because the chat exceeds the model's context length.
bool exceeds_context(const net::Response& response) {
    const std::string body = base::lower(response.body);
    return std::ranges::any_of(
        std::initializer_list<const char*>{"context length", "context_length", "context size",
                                           "context window", "maximum context", "prompt is too long"},
        [&](const char* words) { return body.find(words) != std::string::npos; });
}

Failure response_failure(const net::Response& response) {
    const int status = response.status;
    const bool is_key = accounts::refuses_key(response);
    if (is_key || status == 403) {
        return Failure{
            fmt::format("The service answered {}. Check the API key and account permissions.", status),
            is_key ? signed_out : ""};
    }
    if (status == 404) return Failure{"The service answered 404. Check the API address and model name."};
    if (status == 429) return Failure{usage_limit};
    const char* const reason = exceeds_context(response) ? too_long : "";
    if (status >= 500) {
        return Failure{
            fmt::format("The service is temporarily unavailable ({}). Try again later; changing your key or "
                        "model may not help.",
                        status),
            reason};
    }
    return Failure{
        fmt::format("The service rejected the request ({}). Check the service's API requirements.", status),
        reason};
}

// Returns the failure for an error that the service reports after it has begun to answer. The error then
// contains the HTTP status.
Failure stream_failure(const Json& error) {
    const std::int64_t status = base::integer(error, "code");
    if (status < 400 || status > 599) return Failure{"The answer was cut off"};
    return response_failure(
        {.status = static_cast<int>(status), .body = std::string{base::text(error, "message")}});
}

void read_service_line(Answer& answer, std::string_view line) {
    line = base::trim(line);
    if (!line.starts_with("data:")) return;
    line = base::trim(line.substr(5));
    if (line == "[DONE]") {
        answer.done = true;
        return;
    }
    const auto event = base::parse_json(base::valid_utf8(line));
    if (!event) return;  // some services send text to keep the connection open
    if (const Json& error = base::member(*event, "error"); !error.empty() && error != "")
        throw stream_failure(error);
    const Json& usage = base::member(*event, "usage");
    if (base::member(usage, "prompt_tokens").is_number()) {
        answer.count(usage["prompt_tokens"], base::member(usage, "completion_tokens"));
    }
    const Json& choices = base::array(*event, "choices");
    if (!choices.empty()) answer.add(base::text(base::member(choices[0], "delta"), "content"));
}

// Saves until when the account's usage limit applies. Until then, other accounts are used if the user allows
// it.
void save_limit(const Run& run, const Json& account, const net::Response& response) {
    const auto seconds = base::parse_number<std::int64_t>(response.header("Retry-After"));
    if (response.status != 429 || !seconds) return;
    constexpr std::int64_t month = 31 * 86400;
    try {
        const Json reported{{"status", "rejected"},
                            {"resetsAt", base::now_seconds() + std::clamp<std::int64_t>(*seconds, 0, month)}};
        store::force_save_record(*run.profile().workspace.lock(), store::Table::settings,
                                 accounts::limit_record(account, reported));
    } catch (const Failure&) {
        // Ignored: the next response reports the limit again.
    }
}

}  // namespace

Turn chat_with_ollama(Run& run, const Json& account) {
    net::Url url = accounts::validate_local_endpoint(account);
    url.path = "/api/chat";
    Answer answer{run, {}, nullptr};
    const int status = stream(chat_request(run, url.text()), answer, read_ollama_line,
                              {"Ollama request failed; check local service", "Local provider timed out",
                               "Ollama stream interrupted"})
                           .status;
    if (status == 429) throw Failure{usage_limit};
    if (status >= 400) throw Failure{"Ollama rejected request"};
    if (!answer.done || answer.text.empty()) {
        throw Failure{"Provider stream ended without a completed response"};
    }
    return {std::move(answer.text), std::move(answer.usage)};
}

Turn chat_with_service(Run& run, const Json& account) {
    const auto key = accounts::load_api_key(*run.profile().workspace.lock(), base::text(account, "id"));
    net::Url url = accounts::validate_provider_endpoint_url(account);
    url.path += "chat/completions";
    net::Request request = chat_request(run, url.text());
    if (key) {
        for (auto& header : accounts::provider_auth_headers(base::text(account, "provider"), *key)) {
            request.headers.push_back(std::move(header));
        }
    }
    Answer answer{run, {}, nullptr};
    const net::Response response =
        stream(std::move(request), answer, read_service_line,
               {"The service is unreachable", "The service timed out", "The answer was cut off"});
    save_limit(run, account, response);
    if (!response.is_success()) throw response_failure(response);
    if (!answer.done) throw Failure{"The answer was cut off before the service confirmed completion"};
    if (answer.text.empty()) throw Failure{"The service sent no answer"};
    return {std::move(answer.text), std::move(answer.usage)};
}

}  // namespace providers
