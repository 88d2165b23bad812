#pragma once

#include <sstream>
#include <string>
#include <unistd.h>

#include "base/files.h"
#include "base/json.h"
#include "platform/child.h"
#include "platform/folders.h"

namespace standins {

// Mail server for one test. mail.py describes its folder and how the user's name changes its behavior.
class MailServer {
  public:
    explicit MailServer(std::filesystem::path folder) : folder_(std::move(folder)) {
        std::string ports;
        for (char c = 0; c != '\n' && ::read(program_.output(), &c, 1) == 1;)
            ports += c;
        std::istringstream{ports} >> imap >> smtp >> smtp_without_tls;
        ::setenv("SSL_CERT_FILE", (folder_ / "server.pem").c_str(), 1);
    }
    ~MailServer() { ::unsetenv("SSL_CERT_FILE"); }
    MailServer(const MailServer&) = delete;

    Json credentials(const char* user = "ana") const {
        return {{"imapHost", "localhost"},
                {"imapPort", imap},
                {"smtpHost", "localhost"},
                {"smtpPort", smtp},
                {"user", user},
                {"password", "sec\"ret"},
                {"from", "Ana <ana@example.org>"}};
    }
    void receive(int id, const std::string& subject, const std::string& text, bool is_read = false) {
        const std::string name = std::to_string(id);
        base::write_file(folder_ / "inbox" / name, "From: Petr <petr@example.com>\r\nSubject: " + subject +
                                                       "\r\nDate: Mon, 7 Dec 2026 09:14:03 +0100\r\n\r\n" +
                                                       text);
        if (!is_read) base::write_file(folder_ / "unread" / name, "");
    }
    std::string file(const char* name) const { return base::read_file(folder_ / name, 1 << 20); }
    bool was_contacted() const { return std::filesystem::exists(folder_ / "log"); }
    void clear_log() { std::filesystem::remove(folder_ / "log"); }

    int imap = 0;
    int smtp = 0;
    int smtp_without_tls = 0;

  private:
    const std::filesystem::path folder_;
    platform::Child program_{
        {.arguments = {"python3", platform::executable_path().parent_path() / "standins" / "mail.py",
                       folder_}}};
};

}  // namespace standins
