#include "knowledge/ideas/ideas.h"

#include "app/settings_rows.h"
#include "base/time.h"
#include "chat/record_checks.h"
#include "standins/redirects.h"
#include "standins/service.h"
#include "store/failure_of.h"
#include "store/records.h"
#include "store/test_workspace.h"

using namespace testing;

namespace {

class Ideas : public Test {
  protected:
    Ideas() {
        app::set_settings_rows();
        standins::redirect("https://mail.example", service.address());
    }
    Json act(const char* action, const Json& payload = nullptr) {
        return ideas::run_action(*test.workspace, action, payload);
    }
    std::string error_of(const char* action, const Json& payload) {
        return failure_of([&] { act(action, payload); });
    }
    void save_link(const Json& members) {
        Json link{{"id", "zelmail-ideas"}, {"enabled", true}};
        link.update(members);
        chat::save_checked_record(*test.lock(), {{"kind", "settings"}, {"value", link}});
    }
    void link() { save_link({{"url", "https://mail.example/base/"}, {"token", "shared-token"}}); }
    Json stored_link() { return *store::load_record(*test.lock(), store::Table::settings, "zelmail-ideas"); }

    standins::Service service;
    TestWorkspace test;
};

constexpr const char* list_path = "/base/api/shared-quick-tasks";

Json shared(const Json& id, const Json& title = "Tea", const Json& done = false) {
    return {{"id", id}, {"title", title}, {"done", done}};
}

TEST_F(Ideas, AreStoredInTheWorkspaceNewestFirst) {
    EXPECT_EQ(act("list")["tasks"], Json::array());
    const Json first = act("add", {{"text", "  A shelf for tins\n"}});
    const Json second = act("add", {{"text", std::string(2000, 'x')}});
    EXPECT_EQ(first["title"], "A shelf for tins");
    act("edit", {{"id", first["id"]}, {"text", "A shelf"}});
    act("toggle", {{"id", first["id"]}, {"done", true}});
    const Json list = act("list");
    EXPECT_EQ(list["status"], "local");
    EXPECT_EQ(list["tasks"],
              Json::array({second, {{"id", first["id"]}, {"title", "A shelf"}, {"done", true}}}));
    act("delete", {{"id", second["id"]}, {"confirmed", true}});
    EXPECT_EQ(act("list")["tasks"].size(), 1);
}

TEST_F(Ideas, AreUnchangedByInvalidActions) {
    const Json id = act("add", {{"text", "Tea"}})["id"];
    const std::tuple<const char*, Json, const char*> cases[] = {
        {"add", {{"text", " \u00a0 "}}, "Write the idea in up to 2000 characters"},
        {"add", {{"text", std::string(2001, 'x')}}, "Write the idea in up to 2000 characters"},
        {"edit", {{"id", 5}, {"text", ""}}, "Choose an idea"},
        {"edit", {{"id", "gone"}, {"text", "x"}}, "This idea is no longer in the list"},
        {"toggle", {{"id", id}, {"done", "true"}}, "Choose a completion state"},
        {"delete", {{"id", id}, {"confirmed", "true"}}, "Confirm deleting this idea"},
        {"delete", {{"id", "gone"}, {"confirmed", true}}, "This idea is no longer in the list"},
        {"Add", nullptr, "Unknown ideas action"},
    };
    for (const auto& [action, payload, error] : cases)
        EXPECT_EQ(error_of(action, payload), error) << action << payload;
    EXPECT_EQ(act("list")["tasks"][0]["title"], "Tea");
}

TEST_F(Ideas, AreSharedOnceTheServiceIsLinked) {
    act("add", {{"text", "Mine"}});
    link();
    service.on(list_path, [](const net::ServerRequest& request) {
        if (request.method == "GET")
            return standins::Service::json({{"tasks", {shared("a"), shared("b"), shared("a", "Again")}}});
        return standins::Service::json({{"task", shared("c", "Map")}}, 201);
    });
    service.on(std::string{list_path} + "/b", {{"task", shared("b", "Tea", true)}});

    const Json list = act("list");
    EXPECT_EQ(list["status"], "connected");
    EXPECT_EQ(list["tasks"].size(), 2);
    const Json sent{{"text", " Map "}, {"sourceId", "tavrel-1"}, {"confirmed", true}};
    EXPECT_EQ(act("add", sent)["id"], "c");
    EXPECT_EQ(service.requests()[1].header("authorization"), "Bearer shared-token");
    EXPECT_EQ(base::parse_json(service.requests()[1].body),
              (Json{{"text", "Map"}, {"sourceId", "tavrel-1"}}));
    EXPECT_EQ(act("toggle", {{"id", "b"}, {"done", true}, {"confirmed", true}})["done"], true);
    EXPECT_EQ(error_of("toggle", {{"id", "b"}, {"done", false}, {"confirmed", true}}),
              "ZelMail did not confirm the idea update");

    const std::size_t asked = service.requests().size();
    const std::tuple<const char*, Json, const char*> cases[] = {
        {"add", {{"text", ""}}, "Confirm sending this idea to ZelMail"},
        {"add",
         {{"text", "x"}, {"sourceId", "tavrel_1"}, {"confirmed", true}},
         "Missing stable Tavrel request identity"},
        {"toggle", {{"id", "b"}, {"done", true}}, "Confirm updating the shared idea"},
        {"edit", {{"id", "b"}, {"text", "x"}}, "Unknown shared ideas action"},
        {"disconnect", {{"confirmed", false}}, "Confirm disconnecting shared ideas"},
    };
    for (const auto& [action, payload, error] : cases)
        EXPECT_EQ(error_of(action, payload), error) << action << payload;
    EXPECT_EQ(service.requests().size(), asked);

    EXPECT_EQ(act("disconnect", {{"confirmed", true}})["tasks"][0]["title"], "Mine");
    EXPECT_EQ(stored_link()["token"], "");
}

TEST_F(Ideas, DoNotFallBackToTheLocalListIfTheServiceFails) {
    const std::string unreachable = "ZelMail shared ideas are unreachable";
    const std::pair<std::vector<net::ServerResponse>, std::string> cases[] = {
        {{{.status = 302, .headers = {{"Location", "/elsewhere"}}}},
         "ZelMail shared ideas returned HTTP 302"},
        {{{.status = 401}},
         "ZelMail rejected the shared ideas token; use ZELFLOW_SHARED_TASKS_TOKEN, not the ZelBot read "
         "token"},
        {{net::make_response("text/html", "<p>")}, "ZelMail shared ideas response is not valid JSON"},
        {{net::make_response("text/html", std::string(524'289, ' '))},
         "Shared ideas response exceeded 512 KiB"},
        {{standins::Service::json(Json::array())}, "ZelMail did not return a shared tasks list"},
        {{standins::Service::json({{"tasks", {shared("a b")}}})}, "Invalid shared task identifier"},
        {{standins::Service::json({{"tasks", {shared("a"), shared("a", 5)}}})}, "Invalid shared task title"},
        {{standins::Service::json({{"tasks", {shared("a", "", "no")}}})},
         "Invalid shared task completion state"},
    };
    act("add", {{"text", "Mine"}});
    link();
    for (const auto& [answers, error] : cases) {
        service.on(list_path, answers);
        EXPECT_EQ(error_of("list", nullptr), error);
    }
    standins::redirect("https://mail.example", "http://127.0.0.1:9");
    EXPECT_EQ(error_of("list", nullptr), unreachable);
}

TEST_F(Ideas, RequireASecureUrlAndAToken) {
    const std::string unsafe =
        "Use an HTTPS address without embedded credentials, query parameters or fragments";
    const std::string token = "Enter the separate ZELFLOW_SHARED_TASKS_TOKEN for shared ideas";
    const std::pair<Json, std::string> cases[] = {
        {{{"url", "mail.example"}, {"token", "x"}}, "Enter the HTTPS ZelMail address"},
        {{{"url", "http://mail.example"}}, unsafe},
        {{{"url", "https://me@mail.example"}}, unsafe},
        {{{"url", "https://mail.example?"}}, unsafe},
        {{{"url", "https://mail.example/#"}}, unsafe},
        {{{"url", "https://mail.example"}}, token},
        {{{"url", "https://mail.example"}, {"token", "seven77"}}, token},
        {{{"url", "https://mail.example"}, {"token", "two lines\n"}}, token},
    };
    for (const auto& [members, error] : cases)
        EXPECT_EQ(failure_of([&] { save_link(members); }), error) << members;
    link();
    save_link({{"url", " https://mail.example"}, {"token", "saved"}});
    EXPECT_EQ(stored_link()["token"], "shared-token");
}

}  // namespace
