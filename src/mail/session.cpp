#include "mail/session.h"

#include <algorithm>
#include <fmt/format.h>

#include "base/failure.h"
#include "base/text.h"
#include "mail/imap_responses.h"
#include "net/curl.h"
#include "net/http.h"

namespace mail {

namespace {

using namespace std::chrono_literals;

constexpr std::size_t max_response_size = 64 << 20;  // of the server's whole answer to one command

// Runs `work` and reports any failure with this message, except for a timeout, which has its own.
template <class Work>
auto run_step(const char* failure, Work&& work) {
    try {
        return work();
    } catch (const net::HttpFailure& http_failure) {
        if (http_failure.reason == net::HttpFailure::timed_out)
            throw Failure{"The mail server did not answer in time"};
    } catch (const std::exception&) {
    }
    throw Failure{failure};
}

std::string quote(std::string_view text) {
    if (text.find_first_of(std::string_view{"\r\n\0", 3}) != std::string_view::npos)
        throw std::runtime_error{"A line break cannot be quoted"};
    return '"' + base::replace_all(base::replace_all(std::string{text}, "\\", "\\\\"), "\"", "\\\"") + '"';
}

net::SecureStream connect(const Mailbox& mailbox, Session::Clock::time_point end) {
    base::or_fail("TLS is unavailable", net::curl);
    return run_step("Cannot reach the IMAP server", [&] {
        return net::SecureStream{mailbox.imap_host, mailbox.imap_port, 15s, end};
    });
}

}  // namespace

Session::Session(const Mailbox& mailbox, Clock::time_point end) : stream_(connect(mailbox, end)) {
    run_step("Cannot reach the IMAP server", [&] {
        bytes_left_ = max_response_size;
        read_response();
    });
    run_step("The mailbox rejected the sign-in",
             [&] { run_command(fmt::format("LOGIN {} {}", quote(mailbox.user), quote(mailbox.password))); });
    run_step("Cannot open the inbox", [&] { run_command("EXAMINE \"INBOX\""); });
}

std::vector<std::uint32_t> Session::search(const std::string& key, const char* failure) {
    std::vector<std::uint32_t> ids;
    run_step(failure, [&] {
        run_command("UID SEARCH " + key,
                    [&](const Response& response) { add_search_results(ids, response); });
    });
    std::ranges::sort(ids, std::greater{});
    ids.erase(std::ranges::unique(ids).begin(), ids.end());
    return ids;
}

std::vector<RawMessage> Session::fetch(const std::vector<std::uint32_t>& ids, Extent extent) {
    std::vector<RawMessage> messages;
    if (ids.empty()) return messages;
    const char* const item = extent == Extent::whole ? "BODY.PEEK[]" : "BODY.PEEK[HEADER]";
    run_step("Cannot read messages", [&] {
        run_command(fmt::format("UID FETCH {} (UID {})", fmt::join(ids, ","), item), [&](Response response) {
            if (auto message = parse_message(std::move(response))) messages.push_back(std::move(*message));
        });
    });
    std::ranges::stable_sort(messages, std::greater{}, &RawMessage::id);
    return messages;
}

std::vector<Folder> Session::folders() {
    std::vector<Folder> folders;
    run_step("Cannot list the mail folders", [&] {
        run_command("LIST \"\" *", [&](Response response) {
            if (auto folder = parse_folder(std::move(response))) folders.push_back(std::move(*folder));
        });
    });
    return folders;
}

void Session::append(const std::string& folder, std::string_view message) {
    run_step("Cannot save the draft", [&] {
        const std::string tag = send_command(fmt::format("APPEND {} {{{}}}", quote(folder), message.size()));
        for (Response response = read_response(); !response.front().starts_with('+');
             response = read_response())
            if (response.front().starts_with(tag)) throw std::runtime_error{"The server does not take it"};
        stream_.send(message);
        stream_.send("\r\n");
        receive_responses(tag, [](auto) {});
    });
}

void Session::sign_out() noexcept {
    try {
        stream_.set_deadline(Clock::now() + 2s);
        run_command("LOGOUT");
    } catch (const std::exception&) {
    }
}

std::string Session::send_command(const std::string& command) {
    bytes_left_ = max_response_size;
    std::string tag = fmt::format("t{} ", ++commands_);
    stream_.send(tag + command + "\r\n");
    return tag;
}

void Session::receive_responses(const std::string& tag, const std::function<void(Response)>& on_response) {
    for (;;) {
        Response response = read_response();
        if (!response.front().starts_with(tag)) {
            on_response(std::move(response));
            continue;
        }
        if (base::ascii_lower(response.front().substr(tag.size(), 2)) != "ok")
            throw std::runtime_error{"The server refused"};
        return;
    }
}

void Session::run_command(const std::string& command, const std::function<void(Response)>& on_response) {
    receive_responses(send_command(command), on_response);
}

Session::Response Session::read_response() {
    Response response{read_line()};
    while (const auto size = literal_size(response.back())) {
        response.push_back(read_bytes(*size));
        response.push_back(read_line());
    }
    return response;
}

std::string Session::read_line() {
    std::size_t searched = 0;
    for (;;) {
        const std::size_t end = received_.find("\r\n", searched);
        if (end != std::string::npos) {
            std::string line = received_.substr(0, end);
            received_.erase(0, end + 2);
            return line;
        }
        searched = received_.empty() ? 0 : received_.size() - 1;
        receive(received_);
    }
}

std::string Session::read_bytes(std::size_t size) {
    if (size > bytes_left_ + received_.size()) throw std::runtime_error{"The message is too large"};
    std::string bytes = std::move(received_);
    received_.clear();
    while (bytes.size() < size)
        receive(bytes);
    received_ = bytes.substr(size);
    bytes.resize(size);
    return bytes;
}

void Session::receive(std::string& to) {
    const std::size_t size = stream_.receive(to);
    if (size > bytes_left_) throw std::runtime_error{"The answer is too large"};
    bytes_left_ -= size;
}

}  // namespace mail
