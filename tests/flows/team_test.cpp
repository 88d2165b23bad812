#include "flows/story.h"

using namespace testing;

namespace {

// A team in the folder of a garden: Ada leads Ben.
class TeamAtWork : public Story {
  protected:
    TeamAtWork() {
        std::filesystem::create_directories(garden);
        open_tavrel();
        connect_claude();
        save("projects", {{"id", "garden"}, {"name", "Garden"}, {"folder", garden.string()}});
        const Json rights{{"permission", "work"}, {"projectId", "garden"}};
        chat_with("ben", with(rights, {{"model", "sonnet"}}));
        chat = chat_with("ada", with(rights, {{"model", "opus"}}));
    }
    static Json with(Json record, const Json& more) {
        record.update(more);
        return record;
    }
    // Sets what each member does next. Ben waits until let_go() is called with the returned name.
    std::string members_do(const std::string& ada, const std::string& ben = "") {
        const std::string gate = "go" + std::to_string(++gates);
        claude_does(ada + "[--model sonnet]\nread\nwait " + gate + "\n" + ben);
        return gate;
    }
    void let_go(const std::string& gate) { base::write_file(claude.program().parent_path() / gate, ""); }
    void wait_for_turn(std::size_t number) {
        wait_until([&] { return noted("input").size() >= number; }, "the turn of a member");
    }
    Json start() {
        Json wish{{"objective", "Plant the beds"},
                  {"projectId", "garden"},
                  {"leadAgentId", "ada"},
                  {"workerAgentIds", {"ben"}},
                  {"conversationId", chat}};
        wish["digest"] = team("preview", wish)["digest"];
        return team("start", with(wish, {{"confirmed", true}}));
    }
    Json team(const char* action, const Json& payload) {
        return tavrel->call("team_action", {{"action", action}, {"payload", payload}});
    }
    Json state_of(const Json& run) {
        const Json all = ask("bootstrap");
        for (const Json& row : all["settings"])
            if (row["id"] == run["id"]) return row;
        return nullptr;
    }
    std::vector<std::string> said() {
        std::vector<std::string> texts;
        const Json all = ask("conversation", {{"id", chat}});
        for (const Json& message : all["messages"])
            texts.push_back(message["text"]);
        return texts;
    }

    const std::filesystem::path garden = home.path / "garden";
    std::string chat;
    int gates = 0;
};

const std::string plan = R"({"assignments":[{"agentId":"ben","task":"Write beds.txt"}]})";

TEST_F(TeamAtWork, PlansWorksSendsBackAndAnswers) {
    const std::string first = members_do(says(plan), "write beds.txt roses\n" + says("Planted"));
    const Json run = start();
    wait_for_turn(2);

    const std::string second =
        members_do(says("```tavrel-returns\n[{\"agentId\":\"ben\",\"note\":\"Tulips, too\"}]\n```"),
                   "write beds.txt roses and tulips\n" + says("Planted again"));
    let_go(first);
    wait_for_turn(4);
    EXPECT_THAT(last_request(), HasSubstr("Tulips, too"));
    EXPECT_EQ(content_of(garden).at("beds.txt"), "roses\n");

    members_do(says("Two beds are planted"));
    let_go(second);
    wait_until([&] { return state_of(run)["status"] != "running"; }, "the end of the team");
    EXPECT_THAT(said(), ElementsAre("Plant the beds", "Two beds are planted"));
    EXPECT_EQ(content_of(garden).at("beds.txt"), "roses and tulips\n");
    EXPECT_EQ(ask("endedRuns")["total"], 1);  // the page "Work" shows the team's work as one entry

    ask("deleteConversation", {{"id", chat}});
    EXPECT_EQ(state_of(run), nullptr);
    EXPECT_EQ(ask("endedRuns")["total"], 0);
}

TEST_F(TeamAtWork, IsCutOffByAKillAtAnyStageAndCanBeStartedAgain) {
    const std::string busy = "sleep 1000\n";
    std::size_t before = 0;
    for (const std::size_t turn : {1, 2, 3}) {  // Ada plans, Ben works, Ada checks
        const std::string gate = members_do(turn == 1 ? busy : says(plan), says("Planted"));
        const Json run = start();
        wait_for_turn(before + std::min<std::size_t>(turn, 2));
        if (turn == 3) {
            members_do(busy);
            let_go(gate);
            wait_for_turn(before + 3);
        }
        tavrel->kill();
        before += turn;

        open_tavrel();
        const Json now = state_of(run);
        EXPECT_EQ(now["status"], "interrupted");
        EXPECT_EQ(now["taskIds"].size(), turn);
        EXPECT_EQ(ask("task", {{"id", now["activeTaskId"]}})["status"], "interrupted");
    }
    EXPECT_EQ(noted("input").size(), before);  // no agent continued by itself
}

}  // namespace
