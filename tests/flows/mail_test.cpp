#include "standins/mail.h"

#include "flows/end_to_end.h"
#include "store/records.h"

using namespace testing;
namespace fs = std::filesystem;

namespace {

constexpr const char* mailbox = "publish-channel:ana";

struct Mail : EndToEndTest {
    // Saves a mailbox that is switched off, as after a restore. The app can't add mailboxes any more, but a
    // workspace may still contain one.
    void save_disabled_mailbox() {
        open_tavrel();
        connect_claude();
        tavrel->finish();
        const fs::path file = tavrel->folder() / "workspace.sqlite3";
        ::setenv("HOME", home.path.c_str(), 1);
        store::Workspace workspace{file};
        save_record(*workspace.lock(), store::Table::settings,
                    {{"id", mailbox},
                     {"kind", "publish-channel"},
                     {"platform", "email"},
                     {"name", "Ana"},
                     {"mode", "approve"},
                     {"dailyLimit", 3},
                     {"enabled", false},
                     {"credentials", server.credentials()}});
    }
    Json publish(const char* action, const Json& payload) {
        return tavrel->call("publish_action", {{"action", action}, {"payload", payload}});
    }
    // Returns what the agent's mail tool answers, "nothing" if the run fails because it has no such tool.
    std::string read_mail_in(const std::string& chat) {
        script_claude("use tavrel_mail list_mail {}\n" + answer_with("Read"));
        if (wait_for_end(send_message(chat, "ada", "What is new?"))["status"] != "completed")
            return "nothing";
        return recorded("answer").back();
    }

    standins::MailServer server{home.path / "server"};
};

TEST_F(Mail, IsReadableOnlyByTheAssignedAgent) {
    server.receive(1, "Tulips", "on Monday");
    save_disabled_mailbox();
    open_tavrel({{"SSL_CERT_FILE", std::getenv("SSL_CERT_FILE")}});
    const std::string chat = chat_with("ada", {{"publishChannels", {mailbox}}});
    EXPECT_EQ(read_mail_in(chat), "nothing");

    Json shown = publish("channels", nullptr)[0];
    EXPECT_THAT(shown.dump(), Not(HasSubstr("ret")));
    EXPECT_EQ(publish("testChannel", {{"id", mailbox}})["account"], "ana · 1 messages, 1 unread");
    shown["enabled"] = true;
    publish("saveChannel", {{"value", shown}});
    EXPECT_THAT(read_mail_in(chat), HasSubstr("Tulips"));
    script_claude(answer_with("Hello"));
    for (const char* const agent : {"bob", "ada"}) {
        wait_for_end(send_message(chat_with(agent, {{"publishChannels", {mailbox}}}), agent, "Say hello"));
        EXPECT_THAT(last_request(),
                    HasSubstr("asked: What is new? | answered: (private; it stands in its chat)"));
    }

    // The shared to-do list is for everybody. An agent that reads entries there has not read any mail.
    script_claude(
        "use tavrel_mail list_mail {}\n"
        "use tavrel_agents update_todo {\"title\":\"Plant tulips\",\"owner\":\"anyone\"}\n" +
        answer_with("Written down"));
    wait_for_end(send_message(chat, "ada", "Write it down"));
    script_claude("use tavrel_agents read_todos {}\n" + answer_with("I plant them"));
    wait_for_end(send_message(chat_with("bob"), "bob", "What is to do?"));
    EXPECT_THAT(recorded("answer").back().get<std::string>(), HasSubstr("Plant tulips"));
    script_claude(answer_with("Hello"));
    wait_for_end(send_message(chat_with("ada"), "ada", "Say hello"));
    EXPECT_THAT(last_request(), HasSubstr("asked: What is to do? | answered: I plant them"));

    Json other = shown;
    other["credentials"]["imapHost"] = "example.com";  // the password would be sent to that host
    EXPECT_EQ(
        tavrel->error_from("publish_action", {{"action", "saveChannel"}, {"payload", {{"value", other}}}}),
        "A saved password cannot be moved to another service");
    publish("deleteChannel", {{"id", mailbox}});
    EXPECT_EQ(read_mail_in(chat), "nothing");
    EXPECT_EQ(publish("channels", nullptr), Json::array());
}

}  // namespace
