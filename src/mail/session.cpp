#include "mail/session.h"

#include <algorithm>
#include <fmt/format.h>

#include "base/failure.h"
#include "base/text.h"
#include "mail/answer.h"
#include "net/curl.h"
#include "net/http.h"

namespace mail {

namespace {

using namespace std::chrono_literals;

constexpr std::size_t most_bytes = 64 << 20;  // of the server's whole answer to one command

// Runs `work` and reports any failure with this message, except for a timeout, which has its own.
template <class Work>
auto step(const char* failure, Work&& work) {
    try {
        return work();
    } catch (const net::HttpFailure& lost) {
        if (lost.reason == net::HttpFailure::timed_out)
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
    base::or_say("TLS is unavailable", net::curl);
    return step("Cannot reach the IMAP server", [&] {
        return net::SecureStream{mailbox.imap_host, mailbox.imap_port, 15s, end};
    });
}

}  // namespace

Session::Session(const Mailbox& mailbox, Clock::time_point end) : stream_(connect(mailbox, end)) {
    step("Cannot reach the IMAP server", [&] {
        room_ = most_bytes;
        next_answer();
    });
    step("The mailbox rejected the sign-in",
         [&] { run(fmt::format("LOGIN {} {}", quote(mailbox.user), quote(mailbox.password))); });
    step("Cannot open the inbox", [&] { run("EXAMINE \"INBOX\""); });
}

std::vector<std::uint32_t> Session::search(const std::string& key, const char* failure) {
    std::vector<std::uint32_t> ids;
    step(failure, [&] { run("UID SEARCH " + key, [&](const Answer& answer) { add_found(ids, answer); }); });
    std::ranges::sort(ids, std::greater{});
    ids.erase(std::ranges::unique(ids).begin(), ids.end());
    return ids;
}

std::vector<Source> Session::fetch(const std::vector<std::uint32_t>& ids, Extent extent) {
    std::vector<Source> messages;
    if (ids.empty()) return messages;
    const char* const item = extent == Extent::whole ? "BODY.PEEK[]" : "BODY.PEEK[HEADER]";
    step("Cannot read messages", [&] {
        run(fmt::format("UID FETCH {} (UID {})", fmt::join(ids, ","), item), [&](Answer answer) {
            if (auto message = read_message(std::move(answer))) messages.push_back(std::move(*message));
        });
    });
    std::ranges::stable_sort(messages, std::greater{}, &Source::id);
    return messages;
}

std::vector<Folder> Session::folders() {
    std::vector<Folder> folders;
    step("Cannot list the mail folders", [&] {
        run("LIST \"\" *", [&](Answer answer) {
            if (auto folder = read_folder(std::move(answer))) folders.push_back(std::move(*folder));
        });
    });
    return folders;
}

void Session::append(const std::string& folder, std::string_view message) {
    step("Cannot save the draft", [&] {
        const std::string tag = begin(fmt::format("APPEND {} {{{}}}", quote(folder), message.size()));
        for (Answer answer = next_answer(); !answer.front().starts_with('+'); answer = next_answer())
            if (answer.front().starts_with(tag)) throw std::runtime_error{"The server does not take it"};
        stream_.send(message);
        stream_.send("\r\n");
        finish(tag, [](auto) {});
    });
}

void Session::sign_out() noexcept {
    try {
        stream_.end_at(Clock::now() + 2s);
        run("LOGOUT");
    } catch (const std::exception&) {
    }
}

std::string Session::begin(const std::string& command) {
    room_ = most_bytes;
    std::string tag = fmt::format("t{} ", ++commands_);
    stream_.send(tag + command + "\r\n");
    return tag;
}

void Session::finish(const std::string& tag, const std::function<void(Answer)>& take) {
    for (;;) {
        Answer answer = next_answer();
        if (!answer.front().starts_with(tag)) {
            take(std::move(answer));
            continue;
        }
        if (base::ascii_lower(answer.front().substr(tag.size(), 2)) != "ok")
            throw std::runtime_error{"The server refused"};
        return;
    }
}

void Session::run(const std::string& command, const std::function<void(Answer)>& take) {
    finish(begin(command), take);
}

Session::Answer Session::next_answer() {
    Answer answer{take_line()};
    while (const auto size = announced_size(answer.back())) {
        answer.push_back(take_bytes(*size));
        answer.push_back(take_line());
    }
    return answer;
}

std::string Session::take_line() {
    std::size_t looked_at = 0;
    for (;;) {
        const std::size_t end = received_.find("\r\n", looked_at);
        if (end != std::string::npos) {
            std::string line = received_.substr(0, end);
            received_.erase(0, end + 2);
            return line;
        }
        looked_at = received_.empty() ? 0 : received_.size() - 1;
        receive(received_);
    }
}

std::string Session::take_bytes(std::size_t size) {
    if (size > room_ + received_.size()) throw std::runtime_error{"The message is too large"};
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
    if (size > room_) throw std::runtime_error{"The answer is too large"};
    room_ -= size;
}

}  // namespace mail
