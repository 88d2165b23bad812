#include "flows/end_to_end.h"

using namespace testing;

namespace {

// A team in the folder of a garden: Ada leads Ben.
class TeamRun : public EndToEndTest {
  protected:
    TeamRun() {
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
    // Sets what each member does next. Ben waits until release() is called with the returned name.
    std::string script_members(const std::string& ada, const std::string& ben = "") {
        const std::string gate = "go" + std::to_string(++gates);
        script_claude(ada + "[--model sonnet]\nread\nwait " + gate + "\n" + ben);
        return gate;
    }
    void release(const std::string& gate) { base::write_file(claude.program().parent_path() / gate, ""); }
    void wait_for_turn(std::size_t number) {
        wait_until([&] { return recorded("input").size() >= number; }, "the turn of a member");
    }
    Json start() {
        Json request{{"objective", "Plant the beds"},
                     {"projectId", "garden"},
                     {"leadAgentId", "ada"},
                     {"workerAgentIds", {"ben"}},
                     {"conversationId", chat}};
        request["digest"] = team("preview", request)["digest"];
        return team("start", with(request, {{"confirmed", true}}));
    }
    Json team(const char* action, const Json& payload) {
        return tavrel->call("team_action", {{"action", action}, {"payload", payload}});
    }
    Json state_of(const Json& run) {
        const Json all = call_workspace("bootstrap");
        for (const Json& row : all["settings"])
            if (row["id"] == run["id"]) return row;
        return nullptr;
    }
    std::vector<std::string> chat_texts() {
        std::vector<std::string> texts;
        const Json all = call_workspace("conversation", {{"id", chat}});
        for (const Json& message : all["messages"])
            texts.push_back(message["text"]);
        return texts;
    }

    const std::filesystem::path garden = home.path / "garden";
    std::string chat;
    int gates = 0;
};

const std::string plan = R"({"assignments":[{"agentId":"ben","task":"Write beds.txt"}]})";

TEST_F(TeamRun, PlansWorksReviewsAndAnswers) {
    const std::string first =
        script_members(answer_with(plan), "write beds.txt roses\n" + answer_with("Planted"));
    const Json run = start();
    wait_for_turn(2);

    const std::string second = script_members(
        answer_with("```tavrel-returns\n[{\"agentId\":\"ben\",\"note\":\"Tulips, too\"}]\n```"),
        "write beds.txt roses and tulips\n" + answer_with("Planted again"));
    release(first);
    wait_for_turn(4);
    EXPECT_THAT(last_request(), HasSubstr("Tulips, too"));
    EXPECT_EQ(content_of(garden).at("beds.txt"), "roses\n");

    script_members(answer_with("Two beds are planted"));
    release(second);
    wait_until([&] { return state_of(run)["status"] != "running"; }, "the end of the team");
    EXPECT_THAT(chat_texts(), ElementsAre("Plant the beds", "Two beds are planted"));
    EXPECT_EQ(content_of(garden).at("beds.txt"), "roses and tulips\n");
    EXPECT_EQ(call_workspace("endedRuns")["total"], 1);  // the page "Work" shows the team's work as one entry

    call_workspace("deleteConversation", {{"id", chat}});
    EXPECT_EQ(state_of(run), nullptr);
    EXPECT_EQ(call_workspace("endedRuns")["total"], 0);
}

TEST_F(TeamRun, CanBeRestartedAfterAKillAtAnyStage) {
    const std::string busy = "sleep 1000\n";
    std::size_t before = 0;
    for (const std::size_t turn : {1, 2, 3}) {  // Ada plans, Ben works, Ada checks
        const std::string gate = script_members(turn == 1 ? busy : answer_with(plan), answer_with("Planted"));
        const Json run = start();
        wait_for_turn(before + std::min<std::size_t>(turn, 2));
        if (turn == 3) {
            script_members(busy);
            release(gate);
            wait_for_turn(before + 3);
        }
        tavrel->kill();
        before += turn;

        open_tavrel();
        const Json now = state_of(run);
        EXPECT_EQ(now["status"], "interrupted");
        EXPECT_EQ(now["taskIds"].size(), turn);
        EXPECT_EQ(call_workspace("task", {{"id", now["activeTaskId"]}})["status"], "interrupted");
    }
    EXPECT_EQ(recorded("input").size(), before);  // no agent continued by itself
}

}  // namespace
