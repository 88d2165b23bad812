#include "mail/send.h"

#include <fmt/format.h>
#include <sys/socket.h>

#include "base/failure.h"
#include "base/redact.h"
#include "base/text.h"
#include "mail/messages.h"
#include "net/curl.h"

namespace mail {

namespace {

using net::curl;

// Sends one message over its own connection.
class Delivery {
  public:
    Delivery(const Mailbox& mailbox, const OutgoingMessage& message, std::chrono::seconds timeout,
             const std::stop_token& stop)
        : unsent_(message.bytes), sender_('<' + message.from + '>'), stop_(stop) {
        recipients_ = curl().slist_append(nullptr, ('<' + message.to + '>').c_str());
        // The path is the name with which the server is greeted. This one doesn't reveal the name of the
        // user's computer.
        const bool is_tls = mailbox.smtp_port == 465;
        const std::string address = fmt::format("{}://{}:{}/%5B127.0.0.1%5D", is_tls ? "smtps" : "smtp",
                                                mailbox.smtp_host, mailbox.smtp_port);
        const long seconds = static_cast<long>(timeout.count());
        set(CURLOPT_URL, address.c_str());
        set(CURLOPT_USE_SSL, static_cast<long>(CURLUSESSL_ALL));
        set(CURLOPT_USERNAME, mailbox.user.c_str());
        set(CURLOPT_PASSWORD, mailbox.password.c_str());
        set(CURLOPT_NOPROXY, "*");
        set(CURLOPT_NOSIGNAL, 1L);
        set(CURLOPT_QUICK_EXIT, 1L);
        set(CURLOPT_CONNECTTIMEOUT, seconds);
        set(CURLOPT_SERVER_RESPONSE_TIMEOUT, seconds);
        set(CURLOPT_LOW_SPEED_LIMIT, 1L);
        set(CURLOPT_LOW_SPEED_TIME, seconds);
        net::apply_ssl_cert_file(easy_);
        set(CURLOPT_OPENSOCKETFUNCTION, &open_socket);
        set(CURLOPT_OPENSOCKETDATA, this);
        set(CURLOPT_FORBID_REUSE, 1L);
        set(CURLOPT_NOPROGRESS, 0L);
        set(CURLOPT_XFERINFOFUNCTION, &is_stopped);
        set(CURLOPT_XFERINFODATA, this);
        set(CURLOPT_VERBOSE, 1L);
        set(CURLOPT_DEBUGFUNCTION, &on_debug);
        set(CURLOPT_DEBUGDATA, this);
        set(CURLOPT_MAIL_FROM, sender_.c_str());
        set(CURLOPT_MAIL_RCPT, recipients_);
        set(CURLOPT_UPLOAD, 1L);
        set(CURLOPT_READFUNCTION, &on_read);
        set(CURLOPT_READDATA, this);
        set(CURLOPT_HEADERFUNCTION, &on_reply);
        set(CURLOPT_HEADERDATA, this);
    }
    ~Delivery() {
        curl().easy_cleanup(easy_);
        curl().slist_free_all(recipients_);
    }
    Delivery(const Delivery&) = delete;

    // Returns the server's reply to the message.
    std::string run() {
        const CURLcode result = curl().easy_perform(easy_);
        if (result == CURLE_OK) return reply_;
        const bool is_refusal = reply_code_ >= 400 && result != CURLE_OPERATION_TIMEDOUT;
        const std::string reason = is_refusal ? reply_ : curl().easy_strerror(result);
        throw Failure{fmt::format("Sending failed: {}", base::redacted_summary(reason)),
                      !is_refusal && reply_code_ != 0 && unsent_.empty() ? may_have_arrived : ""};
    }

  private:
    template <class Value>
    void set(CURLoption option, Value value) {
        curl().easy_setopt(easy_, option, value);
    }

    static curl_socket_t open_socket(void* delivery, curlsocktype type, curl_sockaddr* address) {
        return static_cast<Delivery*>(delivery)->socket_ = net::open_socket(nullptr, type, address);
    }

    static int is_stopped(void* delivery, curl_off_t, curl_off_t, curl_off_t, curl_off_t) {
        return static_cast<Delivery*>(delivery)->stop_.stop_requested();
    }

    // Stops receiving after QUIT. The library would otherwise wait for the reply, however long that takes.
    static int on_debug(CURL*, curl_infotype type, const char* bytes, std::size_t size, void* delivery) {
        if (type == CURLINFO_HEADER_OUT && std::string_view{bytes, size}.starts_with("QUIT"))
            ::shutdown(static_cast<Delivery*>(delivery)->socket_, SHUT_RD);
        return 0;
    }

    static std::size_t on_read(char* to, std::size_t, std::size_t max_size, void* delivery) {
        std::string_view& rest = static_cast<Delivery*>(delivery)->unsent_;
        const std::size_t size = rest.copy(to, max_size);
        rest.remove_prefix(size);
        return size;
    }

    // Adds a line to the reply. If a reply has several lines, they look like "250-first", then "250 last".
    static std::size_t on_reply(const char* bytes, std::size_t, std::size_t size, void* delivery) {
        auto& self = *static_cast<Delivery*>(delivery);
        const std::string_view line{bytes, size};
        if (size < 4 || !std::isdigit(static_cast<unsigned char>(line[0]))) return size;
        if (self.is_complete_) self.reply_.clear();
        self.is_complete_ = line[3] != '-';
        self.reply_code_ = std::atoi(std::string{line.substr(0, 3)}.c_str());
        if (!self.reply_.empty()) self.reply_ += ' ';
        self.reply_ += base::trim(base::valid_utf8(line.substr(4)));
        return size;
    }

    CURL* const easy_ = curl().easy_init();
    curl_slist* recipients_ = nullptr;
    std::string_view unsent_;
    const std::string sender_;
    const std::stop_token stop_;
    curl_socket_t socket_ = -1;
    std::string reply_;
    int reply_code_ = 0;
    bool is_complete_ = true;
};

}  // namespace

std::string send(const Mailbox& mailbox, const std::string& to, const std::string& subject,
                 const std::string& text, std::chrono::seconds timeout, const std::stop_token& stop) {
    const OutgoingMessage message = write_message(mailbox.sender, to, subject, text);
    const bool has_url_characters = mailbox.smtp_host.find_first_of("/\\?#@%[] \t\r\n") != std::string::npos;
    if (mailbox.smtp_host.empty() || has_url_characters) throw Failure{"Cannot reach the SMTP server"};
    const std::string reply = Delivery{mailbox, message, timeout, stop}.run();
    return "mail:" + std::string{base::first_characters(reply, 120)};
}

}  // namespace mail
