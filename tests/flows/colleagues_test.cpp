#include "flows/end_to_end.h"

using namespace testing;

namespace {

// Agents that work on the user's to-do list and ask each other.
class AgentCooperation : public EndToEndTest {
  protected:
    AgentCooperation() {
        open_tavrel();
        connect_claude();
        chat_with("bob");
        chat = chat_with("ada");
    }
    Json todos() { return tavrel->call("todo_action", {{"action", "list"}, {"payload", nullptr}}); }
    // Returns Bob's runs that another agent asked for.
    std::vector<Json> questions() {
        std::vector<Json> found;
        const Json runs = call_workspace("endedRuns", {{"agent", "bob"}});
        for (const Json& run : runs["items"]) {
            if (run.contains("askedBy")) found.push_back(run);
        }
        return found;
    }
    std::string chat;
};

TEST_F(AgentCooperation, CompletesATodoOfTheUser) {
    const Json todo =
        tavrel->call("todo_action", {{"action", "save"}, {"payload", {{"title", "Water the roses"}}}});
    const std::string id = todo["id"];
    script_claude(
        "use tavrel_agents read_todos {}\n"
        "use tavrel_agents update_todo {\"id\":\"" +
        id + "\",\"status\":\"done\",\"result\":\"All wet\"}\n" + answer_with("Done"));
    const Json task = wait_for_end(send_message(chat, "ada", "What is on the list?"));
    EXPECT_EQ(task["status"], "completed") << task["error"];
    EXPECT_THAT(recorded("answer").front().get<std::string>(), HasSubstr("Water the roses"));
    const Json after = todos()[0];
    EXPECT_EQ(after["status"], "done");
    EXPECT_EQ(after["result"], "All wet");
    EXPECT_EQ(after["updatedBy"], "ada");
}

TEST_F(AgentCooperation, ShowsTheAddedRecordsBeforeTheApproval) {
    tavrel->call("todo_action", {{"action", "save"}, {"payload", {{"title", "Water the roses"}}}});
    const std::string careful = chat_with("carl", {{"autoApprove", false}});
    // A version that gets its instructions with the message.
    claude.set_script("read\n" + answer_with("Done"));
    const Json task = send_message(careful, "carl", "Good morning");
    ASSERT_EQ(task["status"], "waiting-approval");
    const std::string instructions = call_workspace("toldAtStart", {{"id", task["id"]}});
    EXPECT_THAT(instructions, AllOf(HasSubstr("Water the roses"), HasSubstr("Other agents: bob, ada")));

    tavrel->call("decide_run", {{"id", task["id"]}, {"approve", true}});
    EXPECT_EQ(wait_for_end(task)["status"], "completed");
    for (const std::string_view line : base::split(instructions, '\n'))
        EXPECT_THAT(last_request(), HasSubstr(std::string{line}));
}

TEST_F(AgentCooperation, ChangesAProjectCardOnlyIfTheUserAccepts) {
    save("projects", {{"id", "garden"}, {"name", "Garden"}});
    const std::string about_garden = chat_with("ada", {{"projectId", "garden"}});
    script_claude("use tavrel_agents propose_card_update {\"section\":\"now\",\"text\":\"Pruning\"}\n" +
                  answer_with("Proposed"));
    const Json task = wait_for_end(send_message(about_garden, "ada", "We prune now"));
    ASSERT_EQ(task["cardProposals"].size(), 1u) << task;
    const auto card = [&](const char* action, const Json& payload) {
        return tavrel->call("project_card_action", {{"action", action}, {"payload", payload}});
    };
    EXPECT_EQ(card("get", {{"projectId", "garden"}})["card"]["now"], "");
    card("accept", {{"id", task["cardProposals"][0]}});
    const Json after = card("get", {{"projectId", "garden"}});
    EXPECT_EQ(after["card"]["now"], "Pruning");
    EXPECT_THAT(after["proposals"], IsEmpty());
}

TEST_F(AgentCooperation, AsksOnlyOnceEvenIfTheAppIsKilled) {
    script_claude(
        "use tavrel_agents update_todo {\"title\":\"Prune\"}\n"
        "use tavrel_agents ask_agent {\"agent\":\"bob\",\"message\":\"Which rose is red?\"}\n" +
        report_progress("Asked") + "sleep 1000\n");
    const Json task = send_message(chat, "ada", "Ask Bob");
    wait_for_first_step(task);
    tavrel->kill();

    script_claude(answer_with("Ophelia"));
    for (int i = 0; i < 2; ++i) {
        open_tavrel();
        const auto has_answer = [&] {
            const Json runs = call_workspace("endedRuns", {{"agent", "ada"}})["items"];
            return std::any_of(runs.begin(), runs.end(), [](const Json& run) {
                return run.contains("answeredBy") && run["status"] == "completed";
            });
        };
        wait_until(has_answer, "Bob's answer");
        EXPECT_EQ(todos().size(), 1u);
        EXPECT_EQ(questions().size(), 1u);
        tavrel->kill();
    }
}

}  // namespace
