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

constexpr std::size_t longest_line = 4 << 20;
constexpr std::size_t longest_answer = 2 << 20;
constexpr std::chrono::seconds longest_time{900};

constexpr const char* cancelled = "Run cancelled";
constexpr const char* too_much = "Provider output exceeded limit";
constexpr const char* usage_limit = "The service reports a usage limit (429)";

// Answer as received so far.
struct Answer {
    Run& run;
    std::string text;
    Json usage;
    bool done = false;

    void add(std::string_view piece) {
        if (text.size() + piece.size() > longest_answer) throw Failure{too_much};
        if (piece.empty()) return;
        text += piece;
        run.add_answer(piece);
        run.save_soon();
    }
    void count(const Json& prompt, const Json& completion) {
        usage = {{"promptTokens", prompt}, {"completionTokens", completion}, {"cost", nullptr}};
    }
};

using ReadLine = void (*)(Answer& answer, std::string_view line);

// Splits the stream into lines, in whatever pieces it arrives.
class Lines {
  public:
    Lines(Answer& answer, ReadLine read) : answer_(answer), read_(read) {}

    void take(std::string_view piece) {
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
        if (pending_.size() + bytes.size() > longest_line) throw Failure{too_much};
        pending_ += bytes;
    }
    Answer& answer_;
    ReadLine read_;
    std::string pending_;
};

// Makes messages of the user and the assistant alternate, beginning with the user, as some services require.
// Otherwise a message that got no answer would make them refuse all later ones of its chat.
Json in_turn(const Json& messages) {
    Json turns = Json::array();
    std::string_view before = "system";
    for (const Json& message : messages) {
        const std::string_view role = base::text(message, "role");
        const Json& content = base::member(message, "content");
        if (before == "system" && role == "assistant") turns.push_back({{"role", "user"}, {"content", "…"}});
        if (!turns.empty() && role == before && content.is_string() && turns.back()["content"].is_string()) {
            turns.back()["content"].get_ref<std::string&>().append("\n\n").append(
                base::text(message, "content"));
        } else {
            turns.push_back(message);
        }
        before = role;
    }
    return turns;
}

net::Request chat_request(const Run& run, std::string address) {
    Json messages = in_turn(base::array(run.task(), store::task::messages));
    add_what_came_since(messages, run.task());
    const Json body = {
        {"model", base::member(run.task(), "model")}, {"messages", std::move(messages)}, {"stream", true}};
    return {.url = std::move(address),
            .method = "POST",
            .headers = {{"Content-Type", "application/json"}},
            .body = base::write_json(body),
            .time = longest_time,
            .most_bytes = std::size_t{1} << 30,  // the lines have their own limit
            .once = true,
            .stop = run.stop()};
}

// Error messages for a connection that fails before or after the service has begun to answer.
struct Sentences {
    const char* unreachable;
    const char* timed_out;
    const char* interrupted;
};

// Sends the request and reads the answer line by line until it is done.
net::Response stream(net::Request request, Answer& answer, ReadLine read, const Sentences& say) {
    Lines lines{answer, read};
    bool has_begun = false;
    std::exception_ptr refused;  // exceptions must not pass through the HTTP client
    request.on_data = [&](std::string_view piece) {
        has_begun = true;
        try {
            lines.take(piece);
        } catch (const Failure&) {
            refused = std::current_exception();
        }
        return !refused && !answer.done;
    };
    try {
        net::Response response = net::send(request);
        if (refused) std::rethrow_exception(refused);
        if (has_begun && !answer.done) lines.finish();
        return response;
    } catch (const net::HttpFailure& failure) {
        if (refused) std::rethrow_exception(refused);
        if (answer.done) return {.status = 200};
        if (answer.run.is_stopped()) throw Failure{cancelled};
        if (failure.reason == net::HttpFailure::timed_out && has_begun) throw Failure{say.timed_out};
        throw Failure{has_begun ? say.interrupted : say.unreachable};
    }
}

void read_ollama_line(Answer& answer, std::string_view line) {
    if (base::trim(line).empty()) return;
    const auto event = base::read_json(line);
    if (!event) throw Failure{"Ollama sent an invalid response"};
    if (event->contains("error")) throw Failure{"Ollama reported a generation error"};
    answer.add(base::text(base::member(*event, "message"), "content"));
    answer.done = base::flag(*event, "done");
    if (answer.done)
        answer.count(base::member(*event, "prompt_eval_count"), base::member(*event, "eval_count"));
}

// Whether the service has refused the request because the chat exceeds the model's context length.
bool lacks_room(const net::Response& response) {
    const std::string said = base::lower(response.body);
    return std::ranges::any_of(
        std::initializer_list<const char*>{"context length", "context_length", "context size",
                                           "context window", "maximum context", "prompt is too long"},
        [&](const char* words) { return said.find(words) != std::string::npos; });
}

Failure refusal(const net::Response& response) {
    const int status = response.status;
    const bool is_key = accounts::refuses_key(response);
    if (is_key || status == 403) {
        return Failure{
            fmt::format("The service answered {}. Check the API key and account permissions.", status),
            is_key ? signed_out : ""};
    }
    if (status == 404) return Failure{"The service answered 404. Check the API address and model name."};
    if (status == 429) return Failure{usage_limit};
    const char* const reason = lacks_room(response) ? too_long : "";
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
Failure failure_within(const Json& error) {
    const std::int64_t status = base::integer(error, "code");
    if (status < 400 || status > 599) return Failure{"The answer was cut off"};
    return refusal({.status = static_cast<int>(status), .body = std::string{base::text(error, "message")}});
}

void read_service_line(Answer& answer, std::string_view line) {
    line = base::trim(line);
    if (!line.starts_with("data:")) return;
    line = base::trim(line.substr(5));
    if (line == "[DONE]") {
        answer.done = true;
        return;
    }
    const auto event = base::read_json(base::valid_utf8(line));
    if (!event) return;  // some services send text to keep the connection open
    if (const Json& error = base::member(*event, "error"); !error.empty() && error != "")
        throw failure_within(error);
    const Json& usage = base::member(*event, "usage");
    if (base::member(usage, "prompt_tokens").is_number()) {
        answer.count(usage["prompt_tokens"], base::member(usage, "completion_tokens"));
    }
    const Json& choices = base::array(*event, "choices");
    if (!choices.empty()) answer.add(base::text(base::member(choices[0], "delta"), "content"));
}

// Saves until when the account's usage limit applies. Until then, other accounts are used if the user allows
// it.
void note_limit(const Run& run, const Json& account, const net::Response& response) {
    const auto seconds = base::read_number<std::int64_t>(response.header("Retry-After"));
    if (response.status != 429 || !seconds) return;
    constexpr std::int64_t month = 31 * 86400;
    try {
        const Json told{{"status", "rejected"},
                        {"resetsAt", base::now_seconds() + std::clamp<std::int64_t>(*seconds, 0, month)}};
        store::save_anew(*run.profile().workspace.lock(), store::Table::settings,
                         accounts::limit_record(account, told));
    } catch (const Failure&) {
        // Ignored: the next response reports the limit again.
    }
}

}  // namespace

Turn chat_with_ollama(Run& run, const Json& account) {
    net::Url address = accounts::validate_local_endpoint(account);
    address.path = "/api/chat";
    Answer answer{run, {}, nullptr};
    const int status = stream(chat_request(run, address.text()), answer, read_ollama_line,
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
    net::Url address = accounts::validate_provider_endpoint_url(account);
    address.path += "chat/completions";
    net::Request request = chat_request(run, address.text());
    if (key) {
        for (auto& header : accounts::provider_auth_headers(base::text(account, "provider"), *key)) {
            request.headers.push_back(std::move(header));
        }
    }
    Answer answer{run, {}, nullptr};
    const net::Response response =
        stream(std::move(request), answer, read_service_line,
               {"The service is unreachable", "The service timed out", "The answer was cut off"});
    note_limit(run, account, response);
    if (!response.is_success()) throw refusal(response);
    if (!answer.done) throw Failure{"The answer was cut off before the service confirmed completion"};
    if (answer.text.empty()) throw Failure{"The service sent no answer"};
    return {std::move(answer.text), std::move(answer.usage)};
}

}  // namespace providers
