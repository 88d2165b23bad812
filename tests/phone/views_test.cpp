#include "automation/due.h"
#include "base/time.h"
#include "phone/paired_phone.h"
#include "store/chats/conversations.h"
#include "store/chats/messages.h"
#include "store/chats/organization.h"
#include "tools/approvals.h"
#include "wait_until.h"

using store::Table;
using testing::AnyOf;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

namespace {

constexpr std::int64_t now = 1'700'000'000;  // a Tuesday

class PhoneViews : public PhoneTest {
  protected:
    PhoneViews() {
        pair();
        save(Table::accounts, {{"id", "service"},
                               {"alias", "Work"},
                               {"method", "claude-code"},
                               {"status", "connected"},
                               {"modelEfforts", {{"opus", {"low", "ultra"}}}}});
        save(Table::projects, {{"id", "shop"}, {"name", "Shop"}, {"description", " Sells\n tea "}});
        save(Table::agents, {{"id", "ann"},
                             {"name", "Ann"},
                             {"avatar", "v3-01-tiko"},
                             {"accountId", "service"},
                             {"permission", "ask"},
                             {"projects", {"shop"}}});
        save(Table::agents, {{"id", "ben"}, {"name", "Ben"}, {"permission", "full"}});
    }
    void save_run(const std::string& id, const std::string& status, std::int64_t created, Json more = {}) {
        Json task{{"id", id},
                  {"status", status},
                  {"agentId", "ann"},
                  {"conversationId", "none"},
                  {"createdAt", created},
                  {"prompt", "Do " + id}};
        if (!more.is_null()) task.update(more);
        save(Table::tasks, task);
    }
    Json state() { return get("/api/state").json(); }
    static std::vector<std::string> ids(const Json& list, const char* member = "id") {
        std::vector<std::string> found;
        for (const Json& one : list)
            found.emplace_back(base::text(one, member));
        return found;
    }

    const base::TestClock clock{now};
};

TEST_F(PhoneViews, HaveAllParts) {
    Json state = get("/api/state").json();
    std::vector<std::string> parts;
    for (const auto& [name, part] : state.items())
        parts.push_back(name);
    EXPECT_THAT(parts, ElementsAre("accountsForAsking", "activity", "agents", "approvals", "avatars", "chats",
                                   "connection", "limits", "me", "posts", "projects", "promotion", "results",
                                   "running", "today", "todos"));
    EXPECT_EQ(state["avatars"][0], Json({{"id", "01-tiko"}, {"accent", "#53e0cc"}}));
    EXPECT_EQ(state["connection"]["online"], true);
    EXPECT_NE(state["connection"]["computer"], "Počítač") << "the computer's own name is shown";
}

TEST_F(PhoneViews, ShowActiveAndWaitingRuns) {
    save_run("old", "failed", now - 90'000);
    save(Table::settings, {{"id", "schedule:tea"}, {"name", "Morning tea"}});
    save_run("news", "completed", now * 1000,  // some programs write milliseconds
             {{"scheduleId", "schedule:tea"},
              {"output", "Look:\n```tavrel-news\n{\"summary\": \"**Tea** is cheap\"}\n```"},
              {"generatedImages", {{{"path", "/tmp/a b.png"}}}}});
    save_run("summary", "running", now, {{"memorySummary", "chat"}});
    EXPECT_EQ(state()["agents"][0]["status"], "free");

    save_run("asks", "waiting-approval", now - 5,
             {{"agentId", "ben"},
              {"accessNote", "Only here"},
              {"askedBy", {{"agentName", "Ann"}}},
              {"prompt", "Ann writes:\n\n**Buy** tea"}});
    save_run("works", "running", now - 4, {{"activity", {{{"text", "reads  tea.txt"}}}}});
    const Json state = this->state();
    const Json& ann = state["agents"][0];
    EXPECT_EQ(ann["status"], "busy");
    EXPECT_EQ(ann["accent"], "#53e0cc");
    EXPECT_EQ(ann["avatar"], "/avatars/01-tiko-animated.svg");
    EXPECT_EQ(ann["account"], "Work");
    EXPECT_EQ(ann["projects"], Json::array({{{"id", "shop"}, {"name", "Shop"}}}));
    EXPECT_EQ(state["agents"][1]["status"], "waiting");
    EXPECT_EQ(state["agents"][1]["mode"], "Full auto");

    EXPECT_THAT(ids(state["approvals"]), ElementsAre("asks"));
    EXPECT_EQ(state["approvals"][0]["prompt"], "Buy tea");
    EXPECT_EQ(state["approvals"][0]["approval"]["text"], "Ann writes:\n\n**Buy** tea");
    EXPECT_EQ(state["approvals"][0]["approval"]["rights"]["accessNote"], "Only here");
    EXPECT_EQ(state["running"][0]["last"], "reads tea.txt");
    EXPECT_THAT(ids(state["activity"]), ElementsAre("news", "works", "asks", "old"));
    EXPECT_THAT(ids(state["chats"], "agentId"), ElementsAre("ann", "ben"));
    EXPECT_EQ(state["chats"][0]["preview"], "Tea is cheap");
    EXPECT_EQ(state["chats"][0]["live"], "reads tea.txt");
    ASSERT_EQ(state["results"].size(), 1);
    EXPECT_EQ(state["results"][0]["title"], "Morning tea");
    EXPECT_EQ(state["results"][0]["summary"], "Tea is cheap");
    EXPECT_EQ(state["results"][0]["image"], "/api/image?path=%2Ftmp%2Fa%20b.png");
    EXPECT_EQ(state["results"][0]["at"], now);

    const Json& shop = state["projects"][0];
    EXPECT_EQ(shop["brief"], "Sells tea");
    EXPECT_EQ(shop["agents"], Json::array({"ann"}));
    EXPECT_EQ(shop["last"], "Ann pracuje");
    EXPECT_EQ(shop["lastAt"], now);
}

TEST_F(PhoneViews, ShowOnlyTheFinalAnswerOfATeam) {
    const auto turn = [&](const char* stage, std::int64_t at, const char* output) {
        save_run(stage, "completed", at,
                 {{"teamStage", stage}, {"originConversation", "asked here"}, {"output", output}});
    };
    turn("planning", now - 3, R"({"assignments":[{"agentId":"ben","task":"Buy tea"}]})");
    turn("worker", now - 2, "Bought");
    EXPECT_EQ(state()["results"], Json::array());
    turn("review", now - 1, "There is tea");
    const Json results = state()["results"];
    ASSERT_EQ(results.size(), 1);
    EXPECT_EQ(results[0]["summary"], "There is tea");
    EXPECT_EQ(results[0]["conversationId"], "asked here");
}

TEST_F(PhoneViews, ShowTodaysTodosAndSchedules) {
    save(Table::memory, {{"id", "note"}, {"projectId", "shop"}, {"text", "Likes green tea"}});
    save(Table::memory, {{"id", "own"}, {"projectId", "shop"}, {"text", "Ran twice"}, {"generated", true}});
    save(Table::settings, {{"id", "todos"},
                           {"items",
                            {{{"id", "a"}, {"status", "done"}, {"doneAt", now - 47 * 3600}, {"owner", "ann"}},
                             {{"id", "b"}, {"status", "done"}, {"doneAt", now - 49 * 3600}},
                             {{"id", "c"}, {"status", "done"}},
                             {{"id", "d"}, {"status", "open"}, {"owner", "gone"}, {"projectId", "shop"}}}}});
    const auto schedule = [&](const std::string& id, Json more) {
        more.update({{"id", "schedule:" + id}, {"kind", "schedule"}});
        save(Table::settings, more);
    };
    const int today = automation::moment_at(now).weekday, tomorrow = today % 7 + 1;
    schedule("late", {{"days", {today, tomorrow}}, {"time", "18:00"}, {"enabled", true}});
    schedule("early", {{"days", {today}}, {"time", "12:30"}, {"moreTimes", {"07:05"}}});
    schedule("other", {{"days", {tomorrow}}, {"time", "09:00"}});
    schedule("always", {{"time", "09:00"}});
    save(Table::settings, {{"id", "profile"}, {"name", "Eva"}});
    save(Table::settings, {{"id", "account-observation:service"},
                           {"configuration", {{"method", "claude-code"}}},
                           {"limits", {{{"primary", {{"usedPercent", 40}}}}}}});
    const Json state = this->state();
    EXPECT_EQ(state["projects"][0]["notes"], Json::array({"Likes green tea"}));
    EXPECT_THAT(ids(state["todos"]), ElementsAre("a", "d"));
    EXPECT_EQ(state["todos"][0]["owner"], "Ann");
    EXPECT_EQ(state["todos"][1]["owner"], "");
    EXPECT_EQ(state["todos"][1]["ownerId"], "gone");
    EXPECT_EQ(state["todos"][1]["project"], "Shop");
    EXPECT_THAT(ids(state["today"]["schedules"]), ElementsAre("schedule:early", "schedule:late"));
    EXPECT_EQ(state["today"]["schedules"][0]["times"], Json::array({"07:05", "12:30"}));
    EXPECT_EQ(state["today"]["schedules"][0]["paused"], true);
    EXPECT_EQ(state["me"]["name"], "Eva");
    EXPECT_EQ(state["limits"][0]["limits"][0]["primary"]["usedPercent"], 40);
}

// Computes the etag of a text in the same way as the phone's page.
std::string etag_of(std::string_view text) {
    std::uint32_t sum = 0x811C9DC5;
    for (const unsigned char byte : text)
        sum = (sum ^ byte) * 0x01000193;
    char etag[40];
    std::snprintf(etag, sizeof etag, "%zu-%08x", text.size(), sum);
    return etag;
}

TEST_F(PhoneViews, SendOnlyWhatHasChanged) {
    const std::string chat = store::create_conversation(*test.lock(), "service", "shop", "ann");
    for (const std::string& target :
         {std::string{"/api/state?"}, "/api/chat?agent=ann&conversation=" + chat + "&"}) {
        const auto get_since = [&](const std::string& had) {
            return get(target + "have=" + etag_of(had)).text;
        };
        const std::string whole = get(target).text;
        EXPECT_EQ(get_since(whole), "{}");
        for (const char* const status : {"queued", "running"})
            save_run("run", status, now, {{"conversationId", chat}});
        const std::string news = get_since(whole);
        EXPECT_THAT(news, HasSubstr("running"));
        EXPECT_THAT(news, Not(AnyOf(HasSubstr("\"messages\""), HasSubstr("\"avatars\""))));
        EXPECT_EQ(get_since(news), "{}");
        Json known = base::parse_json(whole).value();
        known.update(base::parse_json(news).value());
        known.erase("since");
        EXPECT_EQ(known, get(target).json());
        EXPECT_EQ(get(target + "have=1-00000000").json(), known);
        test.lock()->run("DELETE FROM tasks");
    }
}

TEST_F(PhoneViews, ShowAChat) {
    const std::string chat = store::create_conversation(*test.lock(), "service", "shop", "ann");
    const std::string other = store::create_conversation(*test.lock(), "service", "", "ben");
    store::patch_organization(*test.lock(), chat, {{"title", "Tea"}});
    for (int i = 0; i < 41; ++i)
        store::append_message(*test.lock(), chat, "user",
                              i == 40 ? std::string(25'000, 'x') : std::to_string(i),
                              {{"attachments",
                                {{{"kind", "file"}, {"name", "a.txt"}, {"path", "/a.txt"}},
                                 {{"kind", "image"}, {"path", "/a b.png"}}}}});
    const Json in_chat{{"conversationId", chat}};
    save_run("first", "failed", now - 9, {{"conversationId", chat}, {"error", "Out of tea"}});
    Json shown = get("/api/chat?agent=ann&conversation=" + chat).json();
    EXPECT_EQ(shown["failed"], "Out of tea");
    EXPECT_EQ(shown["title"], "Tea");
    EXPECT_EQ(shown["project"], "Shop");
    ASSERT_EQ(shown["messages"].size(), 40);
    EXPECT_EQ(shown["messages"][0]["text"], "1");
    EXPECT_EQ(shown["messages"][39]["text"], std::string(20'000, 'x'));
    EXPECT_EQ(shown["messages"][0]["docs"], Json::array({"a.txt"}));
    EXPECT_EQ(shown["messages"][0]["images"], Json::array({"/api/image?path=%2Fa%20b.png"}));

    save_run("runs", "running", now - 8, in_chat);
    save_run("next", "queued", now - 7, in_chat);
    save_run("last", "queued", now - 6, in_chat);
    save_run("asks", "waiting-approval", now - 5, in_chat);
    save_run("review", "failed", now - 4, {{"conversationId", chat}, {"reviewOf", "first"}});
    shown = get("/api/chat?agent=ann&conversation=" + other).json();  // belongs to another agent
    EXPECT_EQ(shown["conversationId"], chat);
    EXPECT_EQ(shown["run"]["id"], "runs");
    EXPECT_THAT(ids(shown["queue"]), ElementsAre("next", "last"));
    EXPECT_EQ(shown["waiting"]["approval"]["text"], "Do asks");
    EXPECT_EQ(shown["failed"], nullptr);

    EXPECT_EQ(get("/api/chat?agent=none").text, R"({"conversationId":null,"messages":[],"queue":[]})");
    const Json chats = get("/api/conversations?agent=ann").json()["conversations"];
    EXPECT_THAT(ids(chats, "title"), ElementsAre("Tea"));
    EXPECT_EQ(chats[0]["project"], "Shop");
}

TEST_F(PhoneViews, OpenTheLastUsedChat) {
    const std::string used = store::create_conversation(*test.lock(), "service", "", "ann");
    const std::string newer = store::create_conversation(*test.lock(), "service", "", "ann");
    save_run("asks", "completed", now + 9, {{"conversationId", used}});
    EXPECT_EQ(state()["chats"][0]["conversationId"], used);
    EXPECT_EQ(get("/api/chat?agent=ann").json()["conversationId"], newer);
    EXPECT_THAT(ids(get("/api/conversations?agent=ann").json()["conversations"]), ElementsAre(newer, used));
    const Json chats = get("/api/conversations?agent=ann&order=used").json()["conversations"];
    EXPECT_THAT(ids(chats), ElementsAre(used, newer));
    EXPECT_EQ(chats[0]["at"], now + 9);

    const std::string apart = store::create_conversation(*test.lock(), "service", "", "ann");
    const Json colleague{{"agentId", "ben"}};
    const struct {
        const char* what;
        Json run;
        std::string chat;
    } latest[] = {
        {"a report", {{"scheduleId", "schedule:a"}}, newer},
        {"a question from a colleague", {{"askDepth", 1}, {"askedBy", colleague}}, newer},
        {"a colleague's answer",
         {{"askDepth", 2}, {"answeredBy", colleague}, {"askedBy", nullptr}, {"conversationId", used}},
         used},
        {"a team's answer",
         {{"teamStage", "review"}, {"output", "Done"}, {"originConversation", used}},
         used},
    };
    std::int64_t later = now + 10;
    for (const auto& [what, more, chat] : latest) {
        Json run{{"conversationId", apart}};
        run.update(more);
        save_run(what, "completed", later++, run);
        const Json shown = state()["chats"][0]["conversationId"];
        const std::string requested = shown.is_null() ? "" : shown.get<std::string>();
        EXPECT_EQ(get("/api/chat?agent=ann&conversation=" + requested).json()["conversationId"], chat)
            << what;
    }

    Json inside = *store::load_header(*test.lock(), newer);
    inside["teamInternal"] = true;
    store::save_header(*test.lock(), inside);
    EXPECT_EQ(get("/api/chat?agent=ann&conversation=" + newer).json()["conversationId"], used)
        << "chats between team members are not shown";
}

TEST_F(PhoneViews, LinkAnAnnouncementToItsReport) {
    const std::string chat = store::create_conversation(*test.lock(), "service", "", "ann");
    const std::string news = store::create_conversation(*test.lock(), "service", "", "ann");
    for (const std::string& report : {news, std::string{"deleted"}})
        store::append_message(*test.lock(), chat, "assistant", "Ready", {{"reportConversation", report}});
    const Json messages = get("/api/chat?agent=ann&conversation=" + chat).json()["messages"];
    EXPECT_EQ(messages[0]["report"], news);
    EXPECT_FALSE(messages[1].contains("report"));
}

TEST_F(PhoneViews, ReportUnappliedChanges) {
    const std::string chat = store::create_conversation(*test.lock(), "service", "", "ann");
    const auto is_merge_pending = [&] { return get("/api/chat?agent=ann").json()["pendingMerge"]; };
    save_run("changes", "completed", now, {{"conversationId", chat}, {"pendingMerge", true}});
    save_run("answers", "completed", now + 1, {{"conversationId", chat}, {"changesUnknown", true}});
    save_run("stops", "cancelled", now, {{"conversationId", chat}, {"pendingMerge", true}, {"hidden", true}});
    EXPECT_EQ(is_merge_pending(), true);
    save_run("changes", "completed", now, {{"conversationId", chat}, {"pendingMerge", false}});
    EXPECT_EQ(is_merge_pending(), false);
}

// The phone shows these errors in the user's language.
TEST_F(PhoneViews, MarkFailuresInMessages) {
    const std::string chat = store::create_conversation(*test.lock(), "service", "shop", "ann");
    store::append_message(*test.lock(), chat, "assistant", "Tea", Json::object());
    store::append_message(*test.lock(), chat, "assistant", "Tea\n\nNo cup", {{"failure", "No cup"}});
    store::append_message(*test.lock(), chat, "assistant", "It waits", {{"tavrelNote", true}});
    const Json messages = get("/api/chat?agent=ann").json()["messages"];
    EXPECT_FALSE(messages[0].contains("failure"));
    EXPECT_EQ(messages[1]["failure"], "No cup");
    EXPECT_EQ(messages[2]["failure"], "It waits");
}

TEST_F(PhoneViews, ShowGeneratedImages) {
    const std::string chat = store::create_conversation(*test.lock(), "service", "shop", "ann");
    save_run("logo", "completed", now,
             {{"conversationId", chat}, {"generatedImages", {{{"name", "a"}, {"path", "/a.png"}}}}});
    for (const char* const role : {"user", "assistant"})
        store::append_message(*test.lock(), chat, role, "A logo", {{"taskId", "logo"}});
    const Json messages = get("/api/chat?agent=ann").json()["messages"];
    EXPECT_EQ(messages[0]["images"], Json::array());
    EXPECT_EQ(messages[1]["images"], Json::array({"/api/image?path=%2Fa.png"}));
}

TEST_F(PhoneViews, ShowTheLatestStepOfAVeryLongRun) {
    const std::string chat = store::create_conversation(*test.lock(), "service", "shop", "ann");
    save_run("long", "running", now,
             {{"conversationId", chat},
              {"activity", {{{"text", "reads tea.txt"}}}},
              {"lateSteps", {{{"kind", "read"}, {"text", "milk.txt"}, {"printed", "One litre"}}}}});
    const Json step{{"kind", "read"}, {"text", "milk.txt"}};
    for (const Json& run : {state()["running"][0], get("/api/chat?agent=ann").json()["run"]}) {
        EXPECT_EQ(run["last"], "milk.txt");
        EXPECT_EQ(run["step"], step);
    }
}

TEST_F(PhoneViews, CountOpenPermissionRequests) {
    const std::string chat = store::create_conversation(*test.lock(), "service", "shop", "ann");
    save_run("runs", "running", now, {{"conversationId", chat}});
    const auto count_requests = [&] { return get("/api/chat?agent=ann").json()["run"]["asks"].get<int>(); };
    EXPECT_EQ(count_requests(), 0);
    EXPECT_EQ(state()["running"][0]["asks"], 0);
    EXPECT_EQ(get("/api/chat?agent=ann").json()["title"], "Do runs");  // its title until there is an answer
    EXPECT_EQ(get("/api/conversations?agent=ann").json()["conversations"][0]["title"], "Do runs");
    const auto request_approval = [&](const std::stop_token& stop) {
        tools::ask_for_approval(tools::approval_folder(test.profile.folder, "runs"), {{"tool_name", "Write"}},
                                [&] { return stop.stop_requested(); });
    };
    const std::jthread one{request_approval}, another{request_approval};
    wait_until([&] { return count_requests() == 2; }, "both questions");
    EXPECT_EQ(state()["running"][0]["asks"], 2);
}

TEST_F(PhoneViews, ShowTheOutcomeOfRunsWithoutAnAnswer) {
    const std::string chat = store::create_conversation(*test.lock(), "service", "", "ann");
    const Json said{{"userMessageFor", "run"}, {"partialOutput", "One, two"}};
    const struct {
        const char* status;
        Json more;
        Json request, answer;
    } cases[] = {
        {"cancelled", said, nullptr, "One, two"},
        {"interrupted", said, nullptr, "One, two"},
        {"interrupted", Json::object(), "Do run", ""},  // interrupted while it was queued
        {"rejected", Json::object(), "Do run", ""},     // the user did not let it start
        {"failed", {{"error", "The service said: No"}, {"partialOutput", "No"}}, "Do run", ""},
    };
    for (const auto& [status, more, request, answer] : cases) {
        Json task = more;
        task["conversationId"] = chat;
        save_run("run", status, now, task);
        const Json ended = get("/api/chat?agent=ann").json()["ended"];
        EXPECT_EQ(ended["status"], status);
        EXPECT_EQ(ended["said"], answer) << status;
        EXPECT_EQ(request.is_null() ? ended["request"] : ended["request"]["text"], request) << status;
    }
    // A cancelled run without output was taken back by the user.
    for (const char* const status : {"completed", "running", "cancelled"}) {
        save_run("run", status, now, {{"conversationId", chat}});
        EXPECT_EQ(get("/api/chat?agent=ann").json()["ended"], nullptr) << status;
    }
    save_run("run", "failed", now, {{"conversationId", chat}, {"hidden", true}});
    EXPECT_EQ(get("/api/chat?agent=ann").json()["failed"], nullptr);
}

// The next message must not hide what came before it.
TEST_F(PhoneViews, KeepUnansweredRunsInOrder) {
    const std::string chat = store::create_conversation(*test.lock(), "service", "", "ann");
    const auto add_message = [&](const char* role, const char* text, const char* run) {
        store::append_message(*test.lock(), chat, role, text, {{"taskId", run}});
    };
    const auto end_run = [&](const char* id, const char* status, std::int64_t at, Json more) {
        more["conversationId"] = chat;
        save_run(id, status, at, more);
    };
    add_message("user", "Count", "stopped");
    end_run("stopped", "cancelled", now - 9,
            {{"userMessageFor", "stopped"},
             {"partialOutput", "One, two"},
             {"attempts", Json::array({{{"said", "Well"}, {"next", {{"reason", "limit"}}}, {"usage", 7}}})},
             {"generatedImages", {{{"name", "a"}, {"path", "/a.png"}}}}});
    const Json last = get("/api/chat?agent=ann").json();
    EXPECT_EQ(last["messages"].size(), 1);
    EXPECT_EQ(last["ended"]["images"], Json::array({"/api/image?path=%2Fa.png"}));

    add_message("user", "Go on", "failed");
    store::append_message(*test.lock(), chat, "user", "To five", {{"followUpOf", "failed"}});
    end_run("failed", "failed", now - 8,
            {{"userMessageFor", "failed"}, {"partialOutput", "Three"}, {"error", "Out of tea"}});
    add_message("user", "Thanks", "answered");
    store::append_message(*test.lock(), chat, "assistant", "Welcome",
                          {{"taskId", "answered"}, {"attempts", Json::array({{{"said", "You are"}}})}});
    end_run("answered", "completed", now - 7, Json::object());
    end_run("hidden", "failed", now - 6, {{"hidden", true}});
    end_run("refused", "rejected", now + 60, Json::object());
    end_run("withdrawn", "cancelled", now + 61, Json::object());
    end_run("next", "queued", now + 62, Json::object());

    const Json shown = get("/api/chat?agent=ann").json();
    EXPECT_THAT(ids(shown["messages"], "text"), ElementsAre("Count", "One, two", "Go on", "To five", "Three",
                                                            "Thanks", "Welcome", "Do refused", ""));
    EXPECT_EQ(shown["messages"][1]["ended"], "cancelled");
    EXPECT_EQ(shown["messages"][1]["images"], last["ended"]["images"]);
    EXPECT_EQ(shown["messages"][1]["attempts"],
              Json::array({{{"said", "Well"}, {"next", {{"reason", "limit"}}}}}));
    EXPECT_EQ(shown["messages"][4]["failed"], "Out of tea");
    EXPECT_EQ(shown["messages"][6]["attempts"][0]["said"], "You are");
    EXPECT_EQ(shown["messages"][8]["ended"], "rejected");
    EXPECT_EQ(shown["ended"], nullptr);
}

TEST_F(PhoneViews, OfferAccountsModelsAndEffortsForAChat) {
    const std::string chat = store::create_conversation(*test.lock(), "service", "", "ann");
    save(Table::accounts, {{"id", "local"}, {"method", "ollama"}, {"status", "connected"}});
    save(Table::accounts, {{"id", "off"}, {"method", "codex"}, {"status", "error"}});
    const auto choose = [&](Json requested) {
        requested.update({{"agentId", "ann"}, {"conversationId", chat}});
        return post("/api/choice", requested);
    };
    const std::string choices = "/api/choices?agent=ann&conversation=" + chat;
    EXPECT_THAT(ids(get(choices).json()["accounts"]), ElementsAre("service"));
    EXPECT_EQ(choose({{"accountId", "off"}}).error(), "Vyberte připojený účet.");
    EXPECT_EQ(choose({{"accountId", "service"}, {"model", "gpt-5"}}).error(), "Tento model účet nenabízí.");
    for (const char* const effort : {"ultra", "high"})
        EXPECT_EQ(choose({{"accountId", "service"}, {"model", "opus"}, {"effort", effort}}).error(),
                  "Tuto úroveň účet nepodporuje.");
    const Json chosen{{"accountId", "service"}, {"model", "opus"}, {"effort", "low"}};
    EXPECT_EQ(choose(chosen).json()["chosen"], chosen);
    EXPECT_EQ(get(choices).json()["chosen"], chosen);
    EXPECT_EQ(get("/api/choices?agent=ben&conversation=" + chat).json()["chosen"], nullptr);
    const auto answers = [&] { return get(choices).json()["answers"]["model"]; };
    EXPECT_EQ(answers(), "opus");
    const Json service = *store::load_record(*test.lock(), Table::accounts, "service");
    Json unavailable = service;
    unavailable["status"] = "error";
    save(Table::accounts, unavailable);
    EXPECT_EQ(answers(), "") << "the agent's own account answers while the chosen one is unavailable";
    save(Table::accounts, service);
    EXPECT_EQ(choose({{"clear", true}}).json()["chosen"], nullptr);
    EXPECT_EQ(get(choices).json()["chosen"], nullptr);
    EXPECT_EQ(get("/api/choices?agent=none").error(), "Agent nenalezen.");
}

}  // namespace
