// Calls of the page to the workspace, through the real program.
#include <gtest/gtest.h>

#include "app/headless.h"
#include "base/files.h"

namespace {

struct WorkspaceCall : testing::Test {
    Json call(const char* action, const Json& payload = nullptr) {
        return app.call("workspace_call", {{"action", action}, {"payload", payload}});
    }
    std::string error_of(const char* action, const Json& payload = nullptr) {
        return app.error_from("workspace_call", {{"action", action}, {"payload", payload}});
    }
    std::string new_chat() {
        return call("newConversation", {{"accountId", "home"}, {"projectId", "garden"}})["id"];
    }
    void add_account_and_project() {
        call("save",
             {{"kind", "accounts"},
              {"value", {{"id", "home"}, {"alias", "Home"}, {"method", "ollama"}, {"provider", "ollama"}}}});
        call("save", {{"kind", "projects"}, {"value", {{"id", "garden"}, {"name", "Garden"}}}});
    }

    HeadlessApp app;
};

TEST_F(WorkspaceCall, RejectsInvalidActionsAndPayloads) {
    const std::tuple<const char*, Json, const char*> cases[] = {
        {"", nullptr, "Unsupported workspace operation"},
        {"Bootstrap", nullptr, "Unsupported workspace operation"},
        {"task", "x", "Unknown run"},
        {"hideRun", nullptr, "Run not found"},
        {"search", nullptr, "Invalid search filters"},
        {"deleteEntity", Json::array(), "Missing entity type"},
        {"deleteEntity", {{"kind", "accounts"}, {"id", 5}}, "Missing account id"},
        {"mapImport", nullptr, "Choose a conversation"},
        {"assignConversations", {{"ids", {"a", 1}}}, "Invalid selection"},
        {"assignConversations", nullptr, "Invalid selection"},
        {"newConversation", nullptr,
         "No valid connected route. Check connections or configure the selected role and fallback."},
        {"organize", {{"id", "x"}, {"patch", nullptr}}, "Invalid conversation changes"},
        {"save",
         {{"kind", "projects"}, {"value", {{"id", "p"}, {"name", "P"}, {"folder", "/nowhere"}}}},
         "The project folder is unavailable. Choose an existing folder or leave it empty."},
    };
    for (const auto& [action, payload, message] : cases)
        EXPECT_EQ(error_of(action, payload), message) << action << payload;
    for (const Json& offset : {Json{-5}, Json{3.5}, Json{"7"}, Json{10'000'000'000}})
        EXPECT_EQ(call("preview", {{"id", "job"}, {"offset", offset[0]}})["total"], 0);
}

TEST_F(WorkspaceCall, CreatesOrganizesAndDeletesChats) {
    add_account_and_project();
    const std::string chat = new_chat();
    const Json first = call("bootstrap");
    EXPECT_EQ(first["accounts"][0]["status"], "not-configured");
    EXPECT_EQ(first["projects"][0]["name"], "Garden");

    call("organize", {{"id", chat}, {"patch", {{"title", "Roses"}}}});
    EXPECT_EQ(call("search", {{"query", "rose"}, {"project", "garden"}})["items"][0]["title"], "Roses");
    EXPECT_EQ(call("organize", {{"id", chat}, {"value", {{"title", "Tulips"}}}})["organization"],
              (Json{{"title", "Tulips"}}));
    call("assignConversations", {{"ids", {chat}}, {"projectId", "garden"}});
    EXPECT_EQ(call("conversation", {{"id", chat}})["organization"]["projectId"], "garden");
    EXPECT_EQ(call("activityOverview")["recent"][0]["id"], chat);
    EXPECT_EQ(call("exportPreview", {{"id", chat}})["conversations"][0]["title"], "Tulips");

    const Json next = call("bootstrap", {{"taskEpoch", first["taskEpoch"]},
                                         {"taskGeneration", first["taskGeneration"]},
                                         {"restDigest", call("bootstrap")["restDigest"]}});
    EXPECT_EQ(next["restSame"], true);
    EXPECT_EQ(call("startupTimes").size(), 1);

    const std::string task = "# Cut the **hedge** at Mrs Novák's\nbefore Friday";
    const Json titled = call("newConversation", {{"accountId", "home"}, {"title", task}});
    EXPECT_EQ(call("conversation", titled)["organization"]["title"], "Cut the hedge at Mrs Novák's");
    call("deleteConversation", titled);

    const auto attachments = app.folder() / "attachments";
    const std::string other_chat = new_chat();
    for (const std::string& folder :
         {"conversations/" + chat, "imported/" + chat, "conversations/" + other_chat})
        base::make_private_folder(attachments / folder);
    call("deleteConversation", {{"id", chat}});
    EXPECT_EQ(error_of("deleteConversation", {{"id", chat}}), "Conversation not found");
    EXPECT_FALSE(exists(attachments / "conversations" / chat));
    EXPECT_FALSE(exists(attachments / "imported" / chat));
    EXPECT_TRUE(exists(attachments / "conversations" / other_chat));

    const std::string other = new_chat();
    call("save", {{"kind", "projects"}, {"value", {{"id", "house"}, {"name", "House"}}}});
    const Json undoing = call("organizeMany", {{"patches", {{other_chat, {{"projectId", "house"}}}}}});
    EXPECT_EQ(undoing, (Json{{other_chat, {{"projectId", "garden"}}}}));
    EXPECT_EQ(call("search", {{"project", "garden"}, {"ids", true}}), (Json{{"ids", {other}}}));
    EXPECT_EQ(error_of("deleteConversations", {{"ids", {other_chat, chat, other}}}),
              "Conversation not found");
    EXPECT_FALSE(exists(attachments / "conversations" / other_chat));
    EXPECT_EQ(call("search", Json::object())["total"], 0);

    const auto todos = [&](const char* action, const Json& payload) {
        return app.call("todo_action", {{"action", action}, {"payload", payload}});
    };
    todos("save", {{"title", "Paint"}, {"projectId", "house"}});
    const auto save_setting = [&](const char* id, Json row) {
        row.update({{"id", id}, {"kind", "promo-reference"}, {"projectId", "house"}});
        call("save", {{"kind", "settings"}, {"value", row}});
    };
    save_setting("promo-reference-a", {{"quote", "Lovely"}});
    save_setting("promo-reference-b", {{"quote", "Quick"}});
    call("deleteReference", {{"id", "promo-reference-a"}});
    EXPECT_EQ(error_of("deleteReference", {{"id", "promo-reference-a"}}), "Record not found");
    call("deleteEntity", {{"kind", "projects"}, {"id", "house"}});
    EXPECT_EQ(error_of("deleteReference", {{"id", "promo-reference-b"}}), "Record not found");
    EXPECT_EQ(todos("list", nullptr)[0]["projectId"], "");

    call("deleteEntity", {{"kind", "accounts"}, {"id", "home"}});
    EXPECT_EQ(call("bootstrap")["accounts"].size(), 0);
}

}  // namespace
