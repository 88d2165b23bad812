// Damages one record after another in a workspace with records of all kinds. Everything that doesn't need the
// damaged record has to work.
#include <set>

#include "base/ids.h"
#include "base/time.h"
#include "flows/end_to_end.h"
#include "net/http.h"
#include "phone/free_port.h"
#include "standins/redirects.h"
#include "store/records.h"
#include "store/schema.h"

using namespace testing;
using store::Connection;
using store::Table;

namespace {

constexpr const char* channel = "publish-channel:shop";
constexpr const char* phone_key = "AphoneThatWasLetInHasAKeyOfManyLettersAndDigits";

struct RecordLocation {
    std::string table;
    std::int64_t row;
    std::string id;
};

class BrokenRecords : public EndToEndTest, public WithParamInterface<int> {
  protected:
    static constexpr int parts = 4;

    BrokenRecords() {
        standins::redirect("https://discord.com", discord.address());
        discord.on("/api/webhooks/1/key",
                   {{"id", "9"}, {"channel_id", "8"}, {"name", "Shop"}, {"guild_id", "7"}});
        share_key();
        open_tavrel();
        connect_claude();
        save("projects", {{"id", "garden"}, {"name", "Garden"}});
        save("projects", {{"id", "house"}, {"name", "House"}});
        publish("saveChannel",
                {{"value",
                  {{"id", channel},
                   {"platform", "discord"},
                   {"name", "Shop"},
                   {"mode", "approve"},
                   {"dailyLimit", 50},
                   {"credentials", {{"webhook", "https://discord.com/api/webhooks/1/key"}}}}}});
        chat = chat_with("mia", {{"projectId", "garden"}, {"publishChannels", {channel}}});
        const std::string other = chat_with("leo", {{"projectId", "house"}});
        EXPECT_EQ(wait_for_end(send_message(chat, "mia", "Where do roses grow?"))["status"], "completed");
        EXPECT_EQ(wait_for_end(send_message(other, "leo", "And where do tulips?"))["status"], "completed");
        EXPECT_EQ(tavrel->finish(), 0);
        fill();
        open_tavrel();
    }

    // Copies the test's key to the user's home, since the test writes to the user's workspace too.
    void share_key() const {
        const TestWorkspace first;
        const std::filesystem::path key_file = ".config/tavrel/seal.key";
        base::make_private_folder((home.path / key_file).parent_path());
        std::filesystem::copy_file(std::getenv("HOME") / key_file, home.path / key_file);
    }

    void fill() {
        const std::int64_t now = base::now_seconds();
        const std::pair<Table, Json> records[] = {
            {Table::settings, {{"id", "mobile-access"}, {"enabled", true}, {"port", port}}},
            {Table::settings,
             {{"id", "mobile-devices"},
              {"devices", {{{"id", "phone"}, {"hash", base::sha256_hex(phone_key)}, {"lastSeen", now}}}}}},
            {Table::settings, {{"id", "mobile-relay"}}},
            {Table::settings, {{"id", "business-contacts"}, {"items", Json::array()}}},
            {Table::settings, {{"id", "business-profile"}, {"name", "Shop"}}},
            {Table::settings, {{"id", "todos"}, {"todos", Json::array()}}},
            {Table::settings, {{"id", "mcp-servers"}, {"servers", Json::array()}}},
            {Table::settings, {{"id", "account-observation:claude"}, {"kind", "account-observation"}}},
            {Table::settings, {{"id", "project-card:garden"}, {"now", "Roses"}}},
            {Table::settings, {{"id", "local-time"}, {"offset", 0}}},
            {Table::settings, {{"id", "conversation-summaries"}, {"enabled", false}}},
            {Table::settings, {{"id", "browser-downloads"}}},
            {Table::settings, {{"id", "ticker"}}},
            {Table::settings, {{"id", "journal:2026-01-01"}}},
            {Table::settings, {{"id", "ui-language"}, {"language", "en"}}},
            {Table::settings, {{"id", "team-run:1"}, {"kind", "team-run"}, {"status", "completed"}}},
            {Table::settings, {{"id", "workflow-run:1"}, {"kind", "workflow-run"}, {"status", "completed"}}},
            {Table::memory, {{"id", "note"}, {"text", "Roses"}, {"scope", "shared"}}},
            {Table::memory, {{"id", "summary-" + chat}, {"text", "Roses"}, {"messageCount", 2}}},
            {Table::attachments, {{"id", "old-post"}, {"kind", "post"}, {"status", "sent"}, {"text", "Old"}}},
            {Table::attachments, {{"id", "book"}, {"kind", "document"}, {"passages", {"Roses"}}}},
            {Table::import_jobs, {{"id", "import"}, {"status", "completed"}}},
        };
        store::Workspace workspace{file()};
        for (const auto& [table, record] : records)
            save_record(*workspace.lock(), table, record);
    }

    std::filesystem::path file() const {
        return home.path / "data/com.quarnworkspace.desktop/workspace.sqlite3";
    }
    Json publish(const char* action, const Json& payload = Json::object()) {
        return tavrel->call("publish_action", {{"action", action}, {"payload", payload}});
    }

    // Whether the chat that the test writes in depends on this record: its agent, account or folder.
    bool is_needed(const RecordLocation& location) const {
        const std::set<std::string> needed{"claude", "mia", "garden", channel, chat, "workspace-folder"};
        return needed.contains(location.id) && location.table != "messages";
    }
    std::vector<RecordLocation> optional_records() const {
        std::vector<RecordLocation> found;
        Connection db{file(), Connection::read_only};
        for (const std::string& table : store::workspace_tables()) {
            store::Rows rows = db.query("SELECT rowid,* FROM " + table);
            while (rows.next()) {
                const RecordLocation location{table, rows.integer(0), rows.text_copy(1)};
                if (!is_needed(location)) found.push_back(location);
            }
        }
        return found;
    }

    // Goes through the actions of a day. Returns all failures, or an empty text.
    std::string use_app(int number) {
        std::string failures;
        const auto attempt = [&](const std::string& what, const std::function<void()>& work) {
            try {
                work();
            } catch (const std::exception& failure) {
                failures += "\n  " + what + ": " + failure.what();
            }
        };
        const auto expect = [](bool is_so) {
            if (!is_so) throw Failure{"it is missing"};
        };
        const std::string news = "News " + std::to_string(number);
        attempt("a message", [&] {
            const Json post{{"channel", "Shop"}, {"text", news}, {"at", "2099-01-05 10:00"}};
            script_claude(answer_with("Roses\n```tavrel-posts\n" + Json::array({post}).dump() + "\n```"));
            const Json task = wait_for_end(send_message(chat, "mia", "Write something about roses"));
            if (task["status"] != "completed") throw Failure{task.dump()};
        });
        attempt("a post", [&] {
            for (const Json& post : publish("posts")) {
                if (post["text"] != news) continue;
                publish("updatePost",
                        {{"id", post["id"]}, {"status", "approved"}, {"text", news}, {"at", 0}});
            }
            publish("tick");
            expect(std::ranges::any_of(publish("posts"), [&](const Json& post) {
                return post["text"] == news && post["status"] == "sent";
            }));
        });
        attempt("a search", [&] {
            const Json found = call_workspace("search", {{"query", "roses"}, {"lines", true}});
            expect(found["total"].get<int>() >= 1);
        });
        const std::tuple<const char*, const char*, Json> pages[] = {
            {"workspace_call", "bootstrap", {{"short", ""}}},
            {"workspace_call", "search", Json::object()},
            {"workspace_call", "activityOverview", Json::object()},
            {"workspace_call", "conversation", {{"id", chat}, {"passOver", true}}},
            {"workspace_call", "runsOfConversation", {{"id", chat}}},
            {"workspace_call", "calendarAgenda", Json::object()},
            {"workspace_call", "documents", {{"projectId", "garden"}}},
            {"workspace_call", "remembered", {{"projectId", "garden"}}},
            {"workspace_call", "endedRuns", Json::object()},
            {"todo_action", "list", Json::object()},
            {"todo_action", "directory", Json::object()},
            {"plan_action", "list", {{"agentId", "mia"}}},
            {"vision_action", "list", Json::object()},
            {"journal_action", "days", Json::object()},
            {"publish_action", "channels", Json::object()},
            {"promotion_media_action", "list", {{"projectId", "garden"}}},
            {"project_card_action", "get", {{"projectId", "garden"}}},
            {"mobile_action", "status", Json::object()},
        };
        for (const auto& [command, action, payload] : pages) {
            attempt(std::string{command} + ' ' + action, [&] {
                tavrel->call(command, {{"action", action}, {"payload", payload}});
            });
        }
        attempt("statistics", [&] { tavrel->call("stats_action", {{"days", 30}}); });
        for (const std::string target :
             {"/api/state", "/api/conversations?agent=mia", "/api/chat?agent=mia"}) {
            attempt("phone " + target, [&] {
                const net::Response answer =
                    net::send({.url = "http://127.0.0.1:" + std::to_string(port) + target,
                               .headers = {{"Authorization", std::string{"Bearer "} + phone_key}}});
                if (!answer.is_success()) throw Failure{std::to_string(answer.status) + ' ' + answer.body};
            });
        }
        return failures;
    }

    std::string chat;
    const int port = free_port();
    standins::Service discord;
};

}  // namespace

TEST_P(BrokenRecords, DoNotAffectOtherRecords) {
    ASSERT_EQ(use_app(0), "");
    const std::vector<RecordLocation> all = optional_records();
    ASSERT_GT(all.size(), 30u);
    for (std::size_t i = static_cast<std::size_t>(GetParam()); i < all.size(); i += parts) {
        const auto& [table, row, id] = all[i];
        Connection db{file(), Connection::read_write};
        db.keep_log_on_close(true);
        std::string sealed;
        {
            store::Rows rows = db.query("SELECT payload FROM " + table + " WHERE rowid=?1", row);
            if (!rows.next()) continue;
            sealed = rows.text_copy(0);
        }
        const std::string write = "UPDATE " + table + " SET payload=?2 WHERE rowid=?1";
        db.run(write, row, store::Blob{"broken"});
        const std::string failures = use_app(static_cast<int>(i) + 1);
        // Phones are not let in, but neither are they told that they were removed. That would make them
        // forget the connection.
        const Matcher<std::string> is_reported = MatchesRegex("(\n  phone [^:]*: 503 [^\n]*)+");
        EXPECT_THAT(failures, id == "mobile-devices" ? is_reported : Eq("")) << table << ' ' << id;
        db.run(write, row, store::Blob{sealed});
    }
}

INSTANTIATE_TEST_SUITE_P(InTurn, BrokenRecords, Range(0, 4));
