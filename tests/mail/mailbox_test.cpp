#include <chrono>
#include <cstdlib>
#include <sstream>

#include "base/files.h"
#include "mail/send.h"
#include "store/failure_of.h"
#include "store/records.h"
#include "store/test_workspace.h"
#include "tools/server_dialog.h"

namespace mail {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

// A workspace with a mailbox, and the server where that is.
class MailboxTest : public testing::Test {
  protected:
    MailboxTest() {
        std::string ports;
        for (char c = 0; c != '\n' && ::read(server_.output(), &c, 1) == 1;)
            ports += c;
        std::istringstream{ports} >> imap_ >> smtp_ >> bare_smtp_;
        ::setenv("SSL_CERT_FILE", (folder_ / "server.pem").c_str(), 1);
    }
    ~MailboxTest() override { ::unsetenv("SSL_CERT_FILE"); }

    Json credentials(const char* user = "ana") const {
        return {{"imapHost", "localhost"},
                {"imapPort", imap_},
                {"smtpHost", "localhost"},
                {"smtpPort", smtp_},
                {"user", user},
                {"password", "sec\"ret"},
                {"from", "Ana <ana@example.org>"}};
    }
    std::vector<ToolAnswer> call(const std::vector<ToolCall>& calls, const Json& credentials) {
        save_record(*test_.lock(), store::Table::settings,
                    {{"id", "publish-channel:1"}, {"platform", "email"}, {"credentials", credentials}});
        return call_tools({"--mail-mcp", test_.file(), "publish-channel:1"}, calls);
    }
    std::vector<ToolAnswer> call(const std::vector<ToolCall>& calls) { return call(calls, credentials()); }

    void receive(int id, const std::string& subject, const std::string& text, bool is_read = false) {
        const std::string name = std::to_string(id);
        base::write_file(folder_ / "inbox" / name, "From: Petr <petr@example.com>\r\nSubject: " + subject +
                                                       "\r\nDate: Mon, 7 Dec 2026 09:14:03 +0100\r\n\r\n" +
                                                       text);
        if (!is_read) base::write_file(folder_ / "unread" / name, "");
    }
    std::string file(const char* name) const { return base::read_file(folder_ / name, 1 << 20); }

    TestWorkspace test_;
    const std::filesystem::path folder_ = test_.folder.path;
    platform::Child server_{
        {.arguments = {"python3", platform::own_program().parent_path() / "standins" / "mail.py", folder_}}};
    int imap_ = 0;
    int smtp_ = 0;
    int bare_smtp_ = 0;
};

ToolAnswer answer(std::string text) {
    return {std::move(text), false};
}
ToolAnswer failure(std::string text) {
    return {std::move(text), true};
}

TEST_F(MailboxTest, AnAgentReadsWithoutATraceAndLeavesADraft) {
    const std::string about = "2026-12-07T09:14:03+01:00 · Petr <petr@example.com> · ";
    receive(3, "Old offer", "cheap", true);
    receive(12, "Nabídka", "Dobrý den,\r\nposílám OFFER.");
    receive(7, "Lunch", "at noon?");
    EXPECT_THAT(
        call({{"read_mail", {{"id", 12}}},
              {"list_mail", nullptr},
              {"list_mail", {{"unreadOnly", true}, {"limit", 0}}},
              {"search_mail", {{"query", " offer\" "}}},
              {"search_mail", {{"query", "NABÍDKA"}}},
              {"search_mail", {{"query", "žluť"}}},
              {"read_mail", {{"id", 4'294'967'295}}},
              {"save_draft",
               {{"to", "Petr <petr@example.com>"}, {"subject", "Re: Nabídka"}, {"text", "Díky"}}}}),
        ElementsAre(
            answer("From: Petr <petr@example.com>\nDate: 2026-12-07T09:14:03+01:00\nSubject: Nabídka\n\n"
                   "Dobrý den,\nposílám OFFER."),
            answer("- 12: " + about + "Nabídka\n- 7: " + about + "Lunch\n- 3: " + about + "Old offer"),
            answer("- 12: " + about + "Nabídka"),
            answer("- 12: " + about + "Nabídka\n- 3: " + about + "Old offer"),
            answer("- 12: " + about + "Nabídka"),
            answer("Nothing found among the senders and subjects of the newest 300 messages."),
            failure("Message not found"),
            answer("Saved to My \"new\" ones. Not sent; the user sends it from their mail app.")));
    EXPECT_THAT(file("drafts/1"), HasSubstr("To: Petr <petr@example.com>"));
    EXPECT_THAT(file("log"), Not(HasSubstr("SELECT")));
}

TEST_F(MailboxTest, WhatCannotBeDoneIsSaidBeforeTheServerIsAsked) {
    EXPECT_THAT(call({{"read_mail", {{"id", 4'294'967'296}}},
                      {"read_mail", {{"id", "7"}}},
                      {"search_mail", {{"query", "  "}}},
                      {"save_draft", {{"to", " "}}},
                      {"save_draft", {{"to", "petr"}}}}),
                ElementsAre(failure("Give the message id from list_mail"),
                            failure("Give the message id from list_mail"), failure("Give text to search for"),
                            failure("Give the recipient"), failure("Not a valid recipient: petr")));
    EXPECT_FALSE(std::filesystem::exists(folder_ / "log"));
}

TEST_F(MailboxTest, AServerWithBadMannersEndsNothingButTheCall) {
    receive(1, "Hello", "you");
    const ToolCall draft{"save_draft", {{"to", "petr@example.com"}}};
    const auto began = std::chrono::steady_clock::now();
    EXPECT_THAT(
        call({draft}, credentials("mute")),
        ElementsAre(answer("Saved to My \"new\" ones. Not sent; the user sends it from their mail app.")));
    EXPECT_LT(std::chrono::steady_clock::now() - began, std::chrono::seconds{20});
    EXPECT_THAT(call({draft}, credentials("bare")),
                ElementsAre(failure("This mailbox has no Drafts folder")));
    EXPECT_THAT(call({{"read_mail", {{"id", 1}}}, {"list_mail", {}}}, credentials("huge")),
                ElementsAre(failure("Cannot read messages"), failure("Cannot read messages")));
}

TEST_F(MailboxTest, ThePasswordGoesOnlyToTheServerThatProvesItself) {
    Json wrong = credentials();
    wrong["password"] = "other\nx";
    EXPECT_THAT(call({{"list_mail", {}}}, wrong), ElementsAre(failure("The mailbox rejected the sign-in")));
    EXPECT_FALSE(std::filesystem::exists(folder_ / "log"));

    Json elsewhere = credentials();
    elsewhere["imapHost"] = "127.0.0.1";  // not the name in its certificate
    EXPECT_THAT(call({{"list_mail", {}}}, elsewhere), ElementsAre(failure("Cannot reach the IMAP server")));
    ::unsetenv("SSL_CERT_FILE");
    EXPECT_THAT(call({{"list_mail", {}}}), ElementsAre(failure("Cannot reach the IMAP server")));
    EXPECT_FALSE(std::filesystem::exists(folder_ / "log"));
}

TEST_F(MailboxTest, ALetterIsSentOverTlsOrNotAtAll) {
    const auto send_to = [&](const char* to, int port) {
        Json mailbox = credentials();
        mailbox["smtpPort"] = port;
        return send(read_mailbox(mailbox), to, "Hello", ".\nbye");
    };
    EXPECT_EQ(send_to("petr@example.com", smtp_), "mail:2.0.0 taken as number 7");
    EXPECT_THAT(file("sent/1"), HasSubstr("\r\n\r\n..\r\nbye"));
    EXPECT_EQ(failure_of([&] { send_to("nobody@example.com", smtp_); }),
              "Sending failed: 5.1.1 Nobody of that name");

    std::filesystem::remove(folder_ / "log");
    EXPECT_THAT(failure_of([&] { send_to("petr@example.com", bare_smtp_); }), StartsWith("Sending failed: "));
    EXPECT_THAT(file("log"), Not(HasSubstr("AUTH")));
}

}  // namespace
}  // namespace mail
