#include <csignal>
#include <fstream>
#include <sys/inotify.h>

#include "flows/end_to_end.h"

using namespace testing;

namespace {

// An agent that may change files in the folder of a project.
class WorkingAgent : public EndToEndTest {
  protected:
    WorkingAgent() {
        std::filesystem::create_directories(garden / "beds" / "empty");
        base::write_file(garden / "plan.txt", "roses\n");
        base::write_file(garden / "old.txt", "thistles\r\nno line end");
        base::write_file(garden / "beds" / "photo.bin", std::string{"\0\xff\r\n\x1a", 5});
        before = content_of(garden);
        open_tavrel();
        connect_claude();
        save("projects", {{"id", "garden"}, {"name", "Garden"}, {"folder", garden.string()}});
    }
    std::string chat_about_garden(const char* permission, Json settings = Json::object()) {
        settings.update({{"permission", permission}, {"projectId", "garden"}});
        return chat_with("ada", settings);
    }

    const std::filesystem::path garden = home.path / "garden";
    std::map<std::string, std::string> before;
};

const char* const gardening =
    "write plan.txt roses and tulips\n"
    "write beds/photo.bin no photo\n"
    "write new.txt tulips\n"
    "delete old.txt\n";

TEST_F(WorkingAgent, ListsItsChangesWhichCanBeReverted) {
    script_claude(gardening + answer_with("Planted"));
    const Json task = wait_for_end(send_message(chat_about_garden("work"), "ada", "Plant tulips"));
    ASSERT_EQ(task["status"], "completed") << task["error"];
    const auto after = content_of(garden);
    EXPECT_EQ(after.at("plan.txt"), "roses and tulips\n");
    EXPECT_THAT(task["changes"], UnorderedElementsAre(Json{{"status", "M"}, {"path", "plan.txt"}},
                                                      Json{{"status", "M"}, {"path", "beds/photo.bin"}},
                                                      Json{{"status", "A"}, {"path", "new.txt"}},
                                                      Json{{"status", "D"}, {"path", "old.txt"}}));
    EXPECT_THAT(base::text(task, "diff"), HasSubstr("+roses and tulips"));

    tavrel->call("revert_run", {{"id", task["id"]}});
    EXPECT_EQ(content_of(garden), before);
    tavrel->call("revert_run", {{"id", task["id"]}, {"undo", true}});
    EXPECT_EQ(content_of(garden), after);
}

TEST_F(WorkingAgent, MayChangeMoreFilesThanARecordCanList) {
    constexpr int files = 1300;
    std::string folder;
    for (int depth = 0; depth < 13; ++depth)
        folder += std::string(250, 'x') + '/';
    std::filesystem::create_directories(garden / folder);
    std::string steps;
    for (int i = 0; i < files; ++i)
        steps += "write " + folder + std::to_string(i) + " seeds\n";
    script_claude(steps + answer_with("Planted"));
    const Json task = wait_for_end(send_message(chat_about_garden("work"), "ada", "Plant everything"));
    ASSERT_EQ(task["status"], "completed") << task["error"];
    EXPECT_LT(task["changes"].size(), files);
    EXPECT_EQ(task["changeCount"], files);
}

TEST_F(WorkingAgent, WorksInACopyUntilTheUserAppliesIt) {
    script_claude(gardening + answer_with("Planted"));
    const Json task =
        wait_for_end(send_message(chat_about_garden("work", {{"isolated", true}}), "ada", "Plant tulips"));
    ASSERT_EQ(task["status"], "completed") << task["error"];
    EXPECT_EQ(content_of(garden), before);
    ASSERT_TRUE(task["pendingMerge"]);

    const Json applied = tavrel->call("merge_run", {{"id", task["id"]}, {"apply", true}});
    EXPECT_EQ(applied["mergedFiles"], 4);
    EXPECT_EQ(content_of(garden).at("new.txt"), "tulips\n");
    EXPECT_FALSE(content_of(garden).contains("old.txt"));
    EXPECT_FALSE(std::filesystem::exists(base::text(task, "sandbox")));

    tavrel->call("revert_run", {{"id", task["id"]}});
    EXPECT_EQ(content_of(garden), before);
}

TEST_F(WorkingAgent, ReportsChangesOutsideItsFolder) {
    const std::filesystem::path notes = home.path / "notes";
    const std::filesystem::path scratch = home.path / "scratch";
    std::filesystem::create_directories(notes);
    std::filesystem::create_directories(scratch);
    open_tavrel({{"TMPDIR", scratch.string()}});
    std::string steps;
    const auto write_file = [&](const std::filesystem::path& file, bool is_refused) {
        const Json use{
            {"type", "tool_use"}, {"id", file}, {"name", "Write"}, {"input", {{"file_path", file}}}};
        const Json result{
            {"type", "tool_result"}, {"tool_use_id", file}, {"content", "-"}, {"is_error", is_refused}};
        for (const auto& [type, part] : {std::pair{"assistant", use}, std::pair{"user", result}})
            steps +=
                "print " + base::serialize_json({{"type", type}, {"message", {{"content", {part}}}}}) + "\n";
    };
    write_file(garden / "plan.txt", false);
    write_file(scratch / "sums.py", false);
    write_file(notes / "secret.txt", true);
    write_file(notes / "seeds.txt", false);
    script_claude(steps + answer_with("Planted"));
    const std::string chat = chat_about_garden("full");
    EXPECT_EQ(wait_for_end(send_message(chat, "ada", "Plant tulips"))["changedOutside"],
              Json::array({notes / "seeds.txt"}));
    std::filesystem::remove_all(scratch);  // as a cleanup tool may do
    EXPECT_EQ(wait_for_end(send_message(chat, "ada", "Plant more"))["changedOutside"],
              Json::array({notes / "seeds.txt"}));
}

TEST_F(WorkingAgent, SearchesEarlierChatsAndCopiesSharedFolders) {
    script_claude(answer_with("The red one is called Ophelia"));
    wait_for_end(send_message(chat_about_garden("work"), "ada", "Name the roses"));
    std::filesystem::create_directories(home.path / "archive" / "2025");
    base::write_file(home.path / "archive" / "2025" / "beds.txt", "north, south");
    call_workspace("saveAgentFolders", {{"base", home.path / "archive"}, {"allowed", {"2025"}}});

    script_claude(
        "use tavrel_history search_history {\"query\":\"ophelia\"}\n"
        "use tavrel_projects copy_project {\"project\":\"2025\"}\n" +
        answer_with("Found"));
    const Json task = wait_for_end(send_message(chat_about_garden("work"), "ada", "What do we know?"));
    EXPECT_EQ(task["status"], "completed") << task["error"];
    EXPECT_THAT(recorded("answer"),
                ElementsAre(HasSubstr("The red one is called Ophelia"), HasSubstr("2025")));
    EXPECT_EQ(content_of(garden).at("beds.txt"), "north, south");
    tavrel->call("revert_run", {{"id", task["id"]}});
    EXPECT_EQ(content_of(garden), before);
}

TEST_F(WorkingAgent, ReportsDisabledAutorunFiles) {
    const char* const script = "import os; os.system('git init -q new; git -C new config core.pager x')";
    const Json call{{"program", "python3"}, {"args", {"-c", script}}};
    script_claude("use tavrel_work_programs execute " + call.dump() + "\n" + answer_with("Done"));
    const std::string chat = chat_about_garden("work", {{"allowedCommands", {"python3"}}});
    const Json task = wait_for_end(send_message(chat, "ada", "Begin a repository"));
    ASSERT_EQ(task["status"], "completed") << task["error"];
    const Json messages = call_workspace("conversation", {{"id", chat}})["messages"];
    EXPECT_THAT(messages.back()["text"], HasSubstr("start by themselves: new/.git/config."));
}

TEST_F(WorkingAgent, AsksBeforeItStartsAndBeforeItActs) {
    script_claude("ask weeds.txt nettles\nask first.txt tulips\nask second.txt roses\n" +
                  answer_with("Done"));
    const Json task = send_message(chat_about_garden("ask", {{"autoApprove", false}}), "ada", "Plant tulips");
    ASSERT_EQ(task["status"], "waiting-approval");
    EXPECT_THAT(turns(), IsEmpty());
    tavrel->call("decide_run", {{"id", task["id"]}, {"approve", true}});

    const auto answer = [&](const char* file, bool allow, bool always) {
        Json questions;
        wait_until(
            [&] {
                questions = tavrel->call("tool_requests", {{"id", task["id"]}});
                return !questions.empty();
            },
            "a question of the agent");
        EXPECT_THAT(base::text(questions[0], "input"), HasSubstr(file));
        tavrel->call(
            "answer_tool_request",
            {{"id", task["id"]}, {"request", questions[0]["id"]}, {"allow", allow}, {"always", always}});
    };
    answer("weeds.txt", false, false);
    answer("first.txt", true, true);
    const Json ended = wait_for_end(task);  // the second question was answered by "always"
    EXPECT_EQ(ended["status"], "completed") << ended["error"];
    const auto after = content_of(garden);
    EXPECT_FALSE(after.contains("weeds.txt"));
    EXPECT_EQ(after.at("first.txt"), "tulips\n");
    EXPECT_EQ(after.at("second.txt"), "roses\n");
}

TEST_F(WorkingAgent, StopsWithTheKilledAppAndCanRunAgain) {
    script_claude("stubborn\nspawn\nwrite plan.txt half\n" + report_progress("Planting") + "sleep 1000\n");
    const std::string chat = chat_about_garden("work");
    const Json task = send_message(chat, "ada", "Plant tulips");
    wait_for_first_step(task);
    std::vector<Json> processes = recorded("spawned");
    processes.push_back(turns().back()["id"]);
    ASSERT_EQ(processes.size(), 2u);

    tavrel->kill();
    const auto is_gone = [](const Json& id) { return ::kill(id.get<pid_t>(), 0) != 0; };
    wait_until([&] { return std::ranges::all_of(processes, is_gone); }, "the end of the agent's processes");

    open_tavrel();
    EXPECT_EQ(call_workspace("task", {{"id", task["id"]}})["status"], "interrupted");
    tavrel->call("revert_run", {{"id", task["id"]}});
    EXPECT_EQ(content_of(garden), before);

    script_claude(gardening + answer_with("Planted"));
    const Json again = wait_for_end(send_message(chat, "ada", "Plant tulips"));
    EXPECT_EQ(again["status"], "completed") << again["error"];
    EXPECT_EQ(again["changes"].size(), 4u);
}

TEST_F(WorkingAgent, KeepsItsAnswerIfTheAppIsKilledDuringTheTests) {
    script_claude(report_progress("Digging") + "write new.txt tulips\n" + answer_with("Planted"));
    const std::string chat = chat_about_garden("full", {{"testCommand", "sleep 1000"}});
    const Json task = send_message(chat, "ada", "Plant tulips");
    progress(
        task,
        [](const Json& payload) {
            const Json& steps = base::array(payload, "activity");
            return !steps.empty() && base::text(steps[0], "text").starts_with("Checking: ");
        },
        "the test");
    tavrel->kill();
    open_tavrel();
    EXPECT_EQ(call_workspace("task", {{"id", task["id"]}})["partialOutput"], "Planted");
}

// The run changed nothing. A half-removed copy would look as if the agent had deleted the rest.
TEST_F(WorkingAgent, DeletesNoFilesIfTheAppIsKilledWhileRemovingACopy) {
    for (int i = 0; i < 1000; ++i)
        std::ofstream{garden / "beds" / std::to_string(i)} << "green";
    before = content_of(garden);
    script_claude(report_progress("Looking") + "wait go\n" + answer_with("Nothing to do"));
    const Json task = send_message(chat_about_garden("work", {{"isolated", true}}), "ada", "Look around");
    wait_for_first_step(task);
    const std::filesystem::path copy = base::text(call_workspace("task", {{"id", task["id"]}}), "sandbox");
    const base::Descriptor watch{::inotify_init1(IN_CLOEXEC)};
    for (const auto& folder : {copy, copy / "beds"})
        ASSERT_GE(::inotify_add_watch(watch.get(), folder.c_str(), IN_DELETE | IN_MOVE_SELF), 0);
    base::write_file(claude.program().parent_path() / "go", "");
    char event[4096];
    ASSERT_GT(::read(watch.get(), event, sizeof event), 0);
    tavrel->kill();

    open_tavrel();
    const auto is_known = [&] {
        return !call_workspace("task", {{"id", task["id"]}}).contains("changesUnknown");
    };
    wait_until(is_known, "what the run changed");
    EXPECT_EQ(tavrel->error_from("merge_run", {{"id", task["id"]}, {"apply", true}}),
              "This run has no changes waiting");
    EXPECT_EQ(content_of(garden), before);
}

}  // namespace
