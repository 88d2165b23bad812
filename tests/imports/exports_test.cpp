#include <fcntl.h>

#include "archives/archives.h"
#include "attachments/zip_file.h"
#include "import/chat_files.h"
#include "import/chat_record.h"
#include "import/chatgpt_projects.h"
#include "import/export_parts.h"
#include "import/gemini.h"
#include "import/inspection.h"
#include "import/names.h"
#include "imports/importing_user.h"
#include "knowledge/documents.h"
#include "small_disk.h"
#include "store/chats/export.h"
#include "store/deletion.h"
#include "store/disk_space.h"
#include "store/failure_of.h"
#include "store/imports/imports.h"
#include "store/imports/steps.h"

using namespace testing;

namespace {

struct Exports : Test {
    ImportingUser ann;
};

Json report(int conversations, int messages) {
    return {{"newConversations", conversations},
            {"newMessages", messages},
            {"updatedMessages", 0},
            {"conflicts", 0},
            {"deduplicated", true}};
}

TEST_F(Exports, OfChatGptKeepBranchesAndAreImportedOnce) {
    EXPECT_EQ(ann.import(files / "chatgpt-2026.zip", "openai"), report(5, 23));
    auto chats = ann.chats();
    EXPECT_THAT(
        message_lines(chats.at("Watering a cactus")),
        AllOf(Contains("user: How often do I water a cactus?"), Contains("assistant: Every two weeks."),
              Contains("user: How often do I water a cactus **in winter**?"),
              Contains(StartsWith("assistant: Once a month is enough"))));
    EXPECT_EQ(chats.at("Watering a cactus")["header"]["currentNode"], "answer-again-0001");
    // A chat without a title is named after its first question.
    EXPECT_THAT(message_lines(chats.at("When does the market open tomorrow?")), SizeIs(2));

    EXPECT_EQ(ann.import(files / "chatgpt-2026.zip", "openai"), report(0, 0));
    EXPECT_THAT(ann.chats(), SizeIs(5));
}

TEST_F(Exports, OfClaudeAreImportedIntoTheChosenProject) {
    save_record(*ann.lock(), store::Table::projects, {{"id", "shop"}, {"name", "Shop"}});
    EXPECT_EQ(ann.import(files / "claude-2025.zip", "anthropic", "shop"), report(2, 10));
    auto chats = ann.chats();
    const Json& answer = chats.at("A small till")["messages"][1];
    EXPECT_EQ(answer["parentId"], "0198c0de-2222-7aaa-8bbb-000000000001");
    EXPECT_EQ(answer["metadata"]["artifacts"][0]["content"], "print(\"open\")\n");
    EXPECT_EQ(chats.at("What does this list say?")["organization"]["projectId"], "shop");
}

// Claude exports each kind of data as a separate archive, and users open them in any order.
TEST_F(Exports, OfClaudeMayContainMemoriesBeforeTheirProjects) {
    const auto memories = ann.file("memories-000.json",
                                   R"({"conversations_memory": "Ann runs a flower shop.",
                                       "project_memories": {"0198-a": "The shop opens at nine."}})");
    const auto projects = ann.file("projects-000.json", R"([{"uuid": "0198-a", "name": "Flower shop"}])");
    EXPECT_EQ(imports::import_export_parts(*ann.workspace, memories)["notes"], 2);
    EXPECT_EQ(imports::import_export_parts(*ann.workspace, projects)["projects"], 1);
    const auto db = ann.lock();
    const store::Record note = load_record(*db, store::Table::memory, "claude-memory-0198-a");
    ASSERT_TRUE(note);
    EXPECT_EQ((*note)["text"], "The shop opens at nine.");
    EXPECT_TRUE(load_record(*db, store::Table::projects, (*note)["projectId"].get<std::string>()));
}

TEST_F(Exports, KeepTheUsersEditsWhenImportedAgain) {
    const auto import = [&](const char* said) {
        imports::import_export_parts(
            *ann.workspace,
            ann.file("projects.json",
                     fmt::format(R"([{{"uuid":"a","name":"Shop","prompt_template":"{}"}}])", said)));
        imports::import_export_parts(
            *ann.workspace,
            ann.file("memories.json", fmt::format(R"({{"conversations_memory":"{}"}})", said)));
    };
    const std::tuple<store::Table, const char*, const char*> records[] = {
        {store::Table::projects, "claude-a", "instructions"},
        {store::Table::memory, "claude-memory-global-0", "text"}};
    import("Be brief.");
    import("Be kind.");
    for (const auto& [table, id, text] : records) {
        Json record = *load_record(*ann.lock(), table, id);
        EXPECT_EQ(record[text], "Be kind.");
        record[text] = "Write in Czech.";
        save_record(*ann.lock(), table, record);
    }
    import("Be quick.");
    for (const auto& [table, id, text] : records)
        EXPECT_EQ((*load_record(*ann.lock(), table, id))[text], "Write in Czech.");
}

TEST_F(Exports, UpdateDocumentsThatTheUserHasMoved) {
    const auto import = [&](const char* said) {
        const std::string document =
            fmt::format(R"({{"uuid":"d","filename":"Prices","content":"{}"}})", said);
        imports::import_export_parts(
            *ann.workspace,
            ann.file("projects.json", R"([{"uuid":"a","name":"Shop","docs":[)" + document + "]}]"));
        return *load_record(*ann.lock(), store::Table::attachments, "claude-doc-d");
    };
    EXPECT_EQ(import("Tea is 5.")["projectId"], "claude-a");
    knowledge::move_document(*ann.lock(), "claude-doc-d", "");
    const Json renewed = import("Tea is 6.");
    EXPECT_EQ(renewed["passages"][0], "Tea is 6.");
    EXPECT_EQ(renewed["scope"], "shared");
}

TEST_F(Exports, OfGeminiKeepPromptsWithTheSameTimeSeparate) {
    EXPECT_EQ(ann.import(files / "gemini-takeout.zip", "gemini"), report(3, 8));
    auto chats = ann.chats();
    EXPECT_THAT(message_lines(chats.at("2026-11-01 What is in this picture?")),
                ElementsAre("user: What is in this picture?", "assistant: A rose.", "user: Draw a rose"));
    EXPECT_THAT(message_lines(chats.at("2026-11-02 Which flour is best?")),
                ElementsAre("user: Which flour is best?",
                            "assistant: Rye & wheat:\nrye\nwheat\nratio = 0.3\nwater = 70",
                            "user: Created Gemini Canvas titled Bread plan",
                            "assistant: # Bread plan\n\nFeed the sourdough at six."));
    EXPECT_EQ(imports::plain_text("<table><tr><th>Rye</th><td>5</td></tr><tr><td>Oat</td><td>7</td></tr>"),
              "Rye\t5\t\nOat\t7");
}

TEST_F(Exports, OfALaterDateAddOnlyNewMessages) {
    const auto chat = [](const char* messages) {
        return std::string{R"([{"uuid":"c","name":"Trip","chat_messages":[)"} + messages + "]}]";
    };
    const std::string first = R"({"uuid":"1","sender":"human","text":"Where to?"})";
    const std::string second = R"({"uuid":"2","sender":"assistant","text":"To the sea"})";
    EXPECT_EQ(ann.import(ann.file("a.json", chat(first.c_str())), "anthropic"), report(1, 1));
    EXPECT_EQ(ann.import(ann.file("b.json", chat((first + "," + second).c_str())), "anthropic"),
              report(0, 1));
    EXPECT_THAT(message_lines(ann.chats().at("Trip")),
                ElementsAre("user: Where to?", "assistant: To the sea"));
}

TEST_F(Exports, AreRecognizedAfterTheirAccountWasDeleted) {
    save_record(*ann.lock(), store::Table::accounts, {{"id", "first"}, {"provider", "anthropic"}});
    ann.import(files / "claude-2025.zip", "anthropic");
    std::ignore = store::delete_with_references(*ann.lock(), "accounts", "first");
    save_record(*ann.lock(), store::Table::accounts, {{"id", "second"}, {"provider", "anthropic"}});
    EXPECT_EQ(ann.import(files / "claude-2025.zip", "anthropic"), report(0, 0));
}

TEST(LargeExports, ReportAFullDisk) {
    const TestFolder elsewhere;
    std::string text = "[";
    for (int i = 0; i < 60; ++i)
        text += fmt::format(R"({}{{"id":"{}","title":"Long","messages":[{{"text":"{}"}}]}})", i ? "," : "", i,
                            std::string(1 << 20, 'x'));
    base::write_file(elsewhere.path / "large.json", text + "]");
    const SmallDisk disk;
    if (!disk) GTEST_SKIP() << "needs to mount a disk";
    ImportingUser ann;
    EXPECT_EQ(ann.import(elsewhere.path / "large.json", "openai"), store::disk_full_failure);
    store::shrink_workspace(*ann.workspace);  // the app does this in the background
    const auto is_log_empty = [&] {
        const auto db = ann.lock();
        store::Rows rows = db->query("PRAGMA wal_checkpoint(TRUNCATE)");
        return rows.next() && rows.integer(0) == 0;  // fails while the workspace's own checkpoint runs
    };
    wait_until(is_log_empty, "an empty log");
    EXPECT_EQ(ann.import(files / "chatgpt-2026.zip", "openai"), report(5, 23));
}

// An export can come from anybody, so any number of messages can share an id.
TEST(ExportedChats, KeepAllMessagesThatShareAnId) {
    const int count = 40'000;
    Json chat{{"id", "c"}, {"messages", Json(count, {{"id", "m"}, {"text", "said"}})}};
    chat["messages"][1]["id"] = "m#2";
    const auto read = imports::read_chat_record("openai", "", chat);
    ASSERT_EQ(read.messages.size(), count);
    EXPECT_EQ(read.messages[0].source_id, "m");
    EXPECT_EQ(read.messages[2].source_id, "m#3");
    EXPECT_EQ(read.messages.back().source_id, fmt::format("m#{}", count));
}

TEST_F(Exports, WithARepeatedConversationUseTheLastOne) {
    std::string text = "[";
    for (int i = 0; i < 200; ++i)
        text += R"({"id":"c","title":"Earlier","messages":[{"text":"said"}]},)";
    text += R"({"id":"c","title":"Last","messages":[{"id":"m","text":"said"}]}])";
    EXPECT_EQ(ann.import(ann.file("twice.json", text), "openai"), report(1, 1));
    EXPECT_THAT(message_lines(ann.chats().at("Last")), ElementsAre("unknown: said"));
}

TEST_F(Exports, KeepMessagesWithDuplicateIds) {
    const char* const text = R"({"chats":[{"id":"c","title":"Twins","messages":[
        {"id":"m","role":"user","text":"one"},{"id":"m","role":"user","text":"two"}]}]})";
    EXPECT_EQ(ann.import(ann.file("twins.json", text), "openai"), report(1, 2));
    EXPECT_EQ(ann.import(ann.file("twins.json", text), "openai"), report(0, 0));
    EXPECT_THAT(message_lines(ann.chats().at("Twins")), ElementsAre("user: one", "user: two"));
}

TEST_F(Exports, OfTavrelNeedAnAccountOfTheirProvider) {
    const std::string text = R"({"format":"tavrel-conversations","version":1,"conversations":[
        {"tavrelExportVersion":1,"id":"c","title":"Own","source":{"provider":"anthropic"},"messages":[]}]})";
    const auto file = ann.file("own.json", text);
    save_record(*ann.lock(), store::Table::accounts, {{"id", "mine"}, {"provider", "anthropic"}});
    save_record(*ann.lock(), store::Table::accounts, {{"id", "other"}, {"provider", "openai"}});
    EXPECT_EQ(ann.analyze(file, "tavrel", "other")["error"],
              "Choose an account matching the provider recorded in this Tavrel export");
    EXPECT_EQ(ann.jobs.finish(ann.analyze(file, "tavrel", "mine")["id"], ""), report(1, 0));
}

// Covers accounts whose provider has another name in exports, or that use a program that the user chose.
TEST_F(Exports, OfTavrelCanBeImportedFromEveryKindOfAccount) {
    save_record(*ann.lock(), store::Table::accounts, {{"id", "own"}, {"provider", "acp"}, {"method", "acp"}});
    const std::string chat = store::create_conversation(*ann.lock(), "own", "", "");
    store::append_message(*ann.lock(), chat, "user", "Hello", Json::object());
    const auto session = ann.file("rollout-1.jsonl", R"({"type":"response_item","payload":{"type":"message",)"
                                                     R"("id":"m","role":"user","content":"Good morning"}})");
    EXPECT_EQ(ann.import(session, "codex"), report(1, 1));

    ImportingUser ben;
    save_record(*ben.lock(), store::Table::accounts, {{"id", "own"}, {"provider", "acp"}, {"method", "acp"}});
    for (const auto& [id, loaded] : ann.chats()) {
        const Json& header = loaded["header"];
        const Json exported = store::export_conversation(*ann.lock(), header["id"].get<std::string>());
        const std::string account = header["provider"] == "acp" ? "own" : ben.account_for("codex");
        const Json job =
            ben.analyze(ben.file("chat.json", base::serialize_json(exported)), "tavrel", account);
        ASSERT_EQ(job["status"], "ready") << job;
        ben.jobs.finish(job["id"], "");
    }
    std::vector<std::string> all;
    for (const auto& [title, loaded] : ben.chats())
        std::ranges::copy(message_lines(loaded), std::back_inserter(all));
    EXPECT_THAT(all, UnorderedElementsAre("user: Hello", "user: Good morning"));
}

TEST_F(Exports, OfChatGptCanBeMovedToTheirProjects) {
    Json chats = Json::array();
    for (const std::string id : {"first", "second", "moved", "damaged", "other"}) {
        const Json said{{"id", id},
                        {"author", {{"role", "user"}}},
                        {"content", {{"content_type", "text"}, {"parts", {"Hello"}}}}};
        chats.push_back({{"id", id},
                         {"title", id},
                         {"gizmo_id", id == "other" ? "g-1" : "g-p-1"},
                         {"current_node", id},
                         {"mapping", {{id, {{"id", id}, {"message", said}}}}}});
    }
    ann.import(ann.file("conversations.json", base::serialize_json(chats)), "openai");
    const auto id_of = [account = ann.account_for("openai")](const char* chat) {
        return imports::conversation_id("openai", account, chat);
    };
    save_record(*ann.lock(), store::Table::projects, {{"id", "garden"}, {"name", "Garden"}});
    patch_organization(*ann.lock(), id_of("moved"), {{"projectId", "garden"}});
    patch_organization(*ann.lock(), id_of("damaged"), {{"pinned", true}});
    ann.lock()->run("UPDATE organization SET payload='x' WHERE conversation_id=?1", id_of("damaged"));

    store::Workspace& workspace = ann.profile.workspace;
    const Json found = imports::list_chatgpt_projects(workspace);
    ASSERT_EQ(found.size(), 1) << found;
    EXPECT_THAT(found[0]["titles"], UnorderedElementsAre("first", "second"));
    const Json filed = imports::file_chatgpt_project(workspace, "g-p-1", " Shop ");
    EXPECT_EQ(filed["conversations"], 2);
    EXPECT_EQ(load_organization(*ann.lock(), id_of("first"))->at("projectId"), filed["projectId"]);
    EXPECT_EQ(load_organization(*ann.lock(), id_of("moved"))->at("projectId"), "garden");
    EXPECT_EQ(imports::list_chatgpt_projects(workspace), Json::array());
}

TEST_F(Exports, AttachFilesToTheirMessages) {
    const auto import_files = [&] {
        return imports::import_chat_files(ann.profile, files / "chatgpt-2026.zip");
    };
    Json none{{"conversations", 0}, {"stored", 0},     {"already", 0}, {"missing", 0},
              {"tooLarge", 0},      {"unreadable", 0}, {"bytes", 0}};
    EXPECT_EQ(import_files(), none);

    ann.import(files / "chatgpt-2026.zip", "openai");
    Json imported = import_files();
    EXPECT_EQ(imported["conversations"], 3);
    EXPECT_EQ(imported["stored"], 5);
    EXPECT_EQ(imported["missing"], 0);
    auto chats = ann.chats();
    std::vector<std::string> names;
    for (const Json& message : chats.at("Poster for the roses")["messages"])
        for (const Json& file : base::array(message["metadata"], "attachments")) {
            names.push_back(file["name"]);
            EXPECT_GT(std::filesystem::file_size(file["path"].get<std::string>()), 2000);
        }
    EXPECT_THAT(names, ElementsAre("rose.png", "6f0c1a52-77aa-4c0e-9d3e-0a1b2c3d4e5f.png"));
    imported = import_files();
    EXPECT_EQ(imported["stored"], 0);
    EXPECT_EQ(imported["already"], 5);
}

TEST_F(Exports, AttachFilesFromSeveralParts) {
    const Json asked = {{"id", "asked"},
                        {"author", {{"role", "user"}}},
                        {"content", {{"content_type", "text"}, {"parts", {"Compare these two."}}}},
                        {"metadata",
                         {{"attachments",
                           {{{"id", "file-AAAAAAAAAAAAAAAAAAAAAA"}, {"name", "before: the garden.txt"}},
                            {{"id", "file-BBBBBBBBBBBBBBBBBBBBBB"}, {"name", "after.txt"}}}}}}};
    const Json chats = {{{"id", "chat"},
                         {"title", "Garden"},
                         {"current_node", "asked"},
                         {"mapping", {{"asked", {{"id", "asked"}, {"message", asked}}}}}}};
    const std::filesystem::path first = ann.folder.path / "first.zip";
    const std::filesystem::path second = ann.folder.path / "second.zip";
    write_zip(first, {{"conversations.json", base::serialize_json(chats)},
                      {"file-AAAAAAAAAAAAAAAAAAAAAA-before.txt", "bare"}});
    write_zip(second, {{"file-BBBBBBBBBBBBBBBBBBBBBB-after.txt", "in bloom"}});
    ann.import(first, "openai");
    for (const auto& [part, stored] : {std::pair{first, 1}, {second, 1}, {first, 0}})
        EXPECT_EQ(imports::import_chat_files(ann.profile, part)["stored"], stored) << part;
    const Json chat = ann.chats().at("Garden");
    std::vector<std::string> listed;
    for (const Json& file : chat["messages"][0]["metadata"]["attachments"])
        listed.push_back(file["name"]);
    EXPECT_THAT(listed, ElementsAre("before: the garden.txt", "after.txt"));
}

TEST_F(Exports, AttachTheOtherFilesIfOneIsDamaged) {
    std::string bytes = base::read_file(files / "chatgpt-2026.zip", 64 << 20);
    const std::size_t name = bytes.find("file_0000000011");
    ASSERT_NE(name, std::string::npos);
    for (std::size_t i = 0; i < 100; ++i)
        bytes[name + 300 + i] ^= 0x55;
    const std::filesystem::path damaged = ann.file("damaged.zip", bytes);
    ann.import(files / "chatgpt-2026.zip", "openai");
    const Json imported = imports::import_chat_files(ann.profile, damaged);
    EXPECT_EQ(imported["unreadable"], 1) << imported;
    EXPECT_EQ(imported["stored"], 4);
}

TEST_F(Exports, OfGeminiIncludePictures) {
    ann.import(files / "gemini-takeout.zip", "gemini");
    EXPECT_EQ(imports::import_chat_files(ann.profile, files / "gemini-takeout.zip")["stored"], 1);
    const Json asked = ann.chats().at("2026-11-01 What is in this picture?")["messages"][0];
    EXPECT_EQ(asked["metadata"]["attachments"][0]["name"], "rose.png");
}

TEST_F(Exports, OfGeminiKeepFilesWithLongNamesSeparate) {
    const std::string long_name = "Annual report of the allotment society Sunshine for our members-";
    const Json activity = {{{"title", "Prompted What has changed?"},
                            {"time", "2026-11-01T10:00:00.000Z"},
                            {"attachedFiles", {long_name + "a1b2c3.txt", long_name + "d4e5f6.txt"}}}};
    const std::filesystem::path takeout = ann.folder.path / "takeout.zip";
    write_zip(takeout, {{"Gemini Apps/MyActivity.json", base::serialize_json(activity)},
                        {"Gemini Apps/" + long_name + "a1b2c3.txt", "the draft"},
                        {"Gemini Apps/" + long_name + "d4e5f6.txt", "the final one"}});
    ann.import(takeout, "gemini");
    EXPECT_EQ(imports::import_chat_files(ann.profile, takeout)["stored"], 2);
    const Json chat = ann.chats().begin()->second;
    std::vector<std::string> contents;
    for (const Json& file : chat["messages"][0]["metadata"]["attachments"])
        contents.push_back(base::read_file(file["path"].get<std::string>(), 100));
    EXPECT_THAT(contents, ElementsAre("the draft", "the final one"));
}

TEST_F(Exports, AreRecognizedByTheirContent) {
    const auto source_of = [](const std::filesystem::path& file) {
        return imports::inspect_files({file.string()})[0]["source"];
    };
    EXPECT_EQ(source_of(files / "chatgpt-2026.zip"), "openai");
    EXPECT_EQ(source_of(files / "claude-2025.zip"), "anthropic");
    EXPECT_EQ(source_of(files / "gemini-takeout.zip"), "gemini");

    // Repacked without the other files that ChatGPT puts next to the chats.
    const std::filesystem::path chats = ann.file("conversations.json", R"([{"title":"Tea","mapping":{}}])");
    const std::filesystem::path packed = ann.file("packed.zip", "");
    const base::Descriptor from{::open(chats.c_str(), O_RDONLY)};
    const base::Descriptor to{::open(packed.c_str(), O_RDWR)};
    archives::module().pack(from.get(), "conversations.json", 1, to.get(), {});
    EXPECT_EQ(source_of(packed), "openai");
}

TEST(ArchiveMembers, ExcludeMetadataOfMacOs) {
    EXPECT_EQ(imports::export_part("data/projects/0198-a.json"), "projects");
    EXPECT_FALSE(imports::export_part("__MACOSX/data/projects/._0198-a.json"));
    EXPECT_TRUE(imports::is_gemini_activity("Takeout/Gemini Apps/MyActivity.json"));
    EXPECT_FALSE(imports::is_gemini_activity("__MACOSX/Takeout/Gemini Apps/._MyActivity.json"));
}

// Pairs of a faulty file and the error message that the user reads.
TEST_F(Exports, ThatAreInvalidReportTheReasonAndImportNothing) {
    const std::string whole = base::read_file(files / "chatgpt-2026.zip", 1 << 20);
    constexpr const char* malformed =
        "Import JSON is malformed, unsupported, or cancelled; nothing was committed";
    const std::string chat = R"({"id":"a","messages":[{"text":"said"}]})";
    const struct {
        const char* name;
        std::string text;
        const char* source;
        const char* said;
    } cases[] = {
        {"cut.json", "[" + chat + ",{\"id\":\"b\",\"mess", "openai", malformed},
        {"broken.json", "[" + chat + ",{\"id\":tru]]", "openai", malformed},
        {"more.json", "[" + chat + "] 1", "openai", "Unexpected trailing import content"},
        {"deep.json", std::string(200, '[') + std::string(200, ']'), "openai", malformed},
        {"other.json", R"({"data":[1]})", "openai", malformed},
        {"empty.json", "[]", "openai", "No compatible conversations found; no data was imported"},
        {"strange.json", "[{}]", "openai", "No compatible conversations found; no data was imported"},
        {"cut.zip", whole.substr(0, 9000), "openai", "Invalid or encrypted ZIP"},
        {"text.txt", "hello", "openai", "Choose an official ZIP/JSON export or a compatible JSONL session"},
        {"list.json", "{}", "gemini", "This file is not a Gemini activity list in JSON"},
    };
    for (const auto& [name, text, source, said] : cases) {
        EXPECT_EQ(ann.import(ann.file(name, text), source), said) << name;
        EXPECT_EQ(staged_samples(*ann.lock(), "", 0)["total"], 0);
    }
    EXPECT_THAT(ann.chats(), IsEmpty());

    const auto error_of = [&](const char* name, const char* source, const char* account) {
        return failure_of(
            [&] { ann.jobs.begin({.path = ann.folder.path / name, .provider = source}, account); });
    };
    const std::string account = ann.account_for("openai");
    ann.file("Settings.JSON", "{}");
    EXPECT_EQ(error_of("cut.json", "Codex", ""), "Choose a supported export provider");
    EXPECT_EQ(error_of("gone.json", "openai", ""), "The selected file no longer exists");
    EXPECT_EQ(error_of(".", "openai", ""), "Select an export file");
    EXPECT_EQ(error_of("Settings.JSON", "openai", ""),
              "Authentication and configuration files cannot be imported");
    EXPECT_EQ(error_of("cut.json", "openai", "none"), "Choose a source account");
    EXPECT_EQ(error_of("cut.json", "anthropic", account.c_str()),
              "The source account belongs to a different provider");
}

// Claude lists files for every chat, which gives a note about each. Skipped records have to come first.
TEST_F(Exports, ListSkippedRecordsBeforeOtherWarnings) {
    std::string text = "[";
    for (int i = 0; i < 150; ++i)
        text += fmt::format(R"({{"uuid":"{}","chat_messages":[{{"text":"said","files":[]}}]}},)", i);
    const Json job = ann.analyze(ann.file("notes.json", text + "{}]"), "anthropic");
    EXPECT_EQ(job["warnings"][0], "Record 151 skipped: Record has no conversation identifier");
    EXPECT_EQ(job["warnings"].size(), 100);
}

TEST_F(Exports, AreImportedOneAtATimeAndCanBeCanceled) {
    const Json job = ann.analyze(files / "claude-2025.zip", "anthropic");
    EXPECT_EQ(job["count"], 2);
    EXPECT_EQ(failure_of([&] { ann.analyze(files / "claude-2025.zip", "anthropic"); }),
              "Finish or cancel the current import first");
    EXPECT_FALSE(ann.active.begin_exclusive("restore"));
    EXPECT_EQ(failure_of([&] { ann.jobs.finish(job["id"], "gone"); }), "Destination project does not exist");
    ann.jobs.cancel(job["id"]);
    EXPECT_EQ(failure_of([&] { ann.jobs.finish(job["id"], ""); }), "Import is not ready; analyze it again");
    EXPECT_EQ(staged_samples(*ann.lock(), job["id"].get<std::string>(), 0)["total"], 0);
    EXPECT_THAT(ann.chats(), IsEmpty());
    EXPECT_EQ(ann.import(files / "claude-2025.zip", "anthropic"), report(2, 10));
}

}  // namespace
