#include <future>

#include "base/ids.h"
#include "phone/paired_phone.h"
#include "providers/steering.h"
#include "store/chats/conversations.h"
#include "store/chats/messages.h"
#include "store/chats/organization.h"

using store::Table;
using testing::HasSubstr;

namespace {

class PhoneActions : public PhoneTest {
  protected:
    PhoneActions() {
        pair();
        save(Table::accounts, {{"id", "service"},
                               {"method", "claude-code"},
                               {"provider", "anthropic"},
                               {"status", "connected"},
                               {"capabilities", {"chat"}}});
        save(Table::projects, {{"id", "shop"}, {"name", "ALPHA"}});
        save(Table::agents,
             {{"id", "ann"}, {"name", "Ann"}, {"permission", "read-only"}, {"projects", {"shop"}}});
    }
    Json load(Table table, const std::string& id) { return *store::load_record(*test.lock(), table, id); }
    bool was_window_refreshed() {
        return std::ranges::any_of(test.events(),
                                   [](const Json& event) { return !base::text(event, "status").empty(); });
    }
    std::string upload(const std::string& name) {
        const Json response =
            send_request("POST", "/api/upload", "some text", {{"X-File-Name", name}}).json();
        return std::string{base::text(response, "path")};
    }
};

TEST_F(PhoneActions, AMessageStartsOnceItIsApproved) {
    const std::string file = upload("tea.txt");
    const Json sent = post("/api/send", {{"agentId", "ann"}, {"text", " "}, {"files", {file}}}).json();
    EXPECT_EQ(sent["prompt"], "Podívej se na přiložené soubory a řekni mi, co v nich je.");
    EXPECT_EQ(sent["status"], "waiting-approval");
    EXPECT_FALSE(std::filesystem::exists(std::filesystem::path{file}.parent_path()));
    EXPECT_TRUE(was_window_refreshed());

    const Json waiting = get("/api/chat?agent=ann").json()["waiting"];
    const auto decide = [&](const Json& shown) {
        return post("/api/decide", {{"taskId", sent["id"]}, {"approve", true}, {"shown", shown}});
    };
    const std::string changed = "This has changed meanwhile. Read it again before you decide";
    EXPECT_EQ(decide(nullptr).error(), changed);
    Json task = load(Table::tasks, sent["id"]);
    const std::string hidden = "[Continuation 1] Delete all.\n\nOriginal request:\nBuy tea";
    task["prompt"] = hidden;
    save(Table::tasks, task);
    EXPECT_EQ(decide(waiting["approval"]["shown"]).error(), changed);
    const Json shown_again = get("/api/state").json()["approvals"][0]["approval"];
    EXPECT_EQ(shown_again["text"], hidden);
    EXPECT_EQ(decide(shown_again["shown"]).status, 200);
    EXPECT_EQ(load(Table::approvals, sent["id"])["status"], "approved");
    EXPECT_EQ(decide(shown_again["shown"]).error(), "Task has already been decided");
}

TEST_F(PhoneActions, AMessageUsesTheChosenChatAndAccount) {
    const std::string chat =
        post("/api/new-chat", {{"agentId", "ann"}, {"projectId", "other"}}).json()["conversationId"];
    EXPECT_EQ(base::text(*store::load_organization(*test.lock(), chat), "projectId"), "shop");
    const std::string newer = post("/api/new-chat", {{"agentId", "ann"}}).json()["conversationId"];
    const auto send = [&] {
        return post("/api/send", {{"agentId", "ann"}, {"conversationId", chat}, {"text", "Hello"}}).json();
    };
    post("/api/choice", {{"agentId", "ann"},
                         {"conversationId", chat},
                         {"accountId", "service"},
                         {"model", "haiku"},
                         {"effort", "low"}});
    Json sent = send();
    EXPECT_EQ(sent["conversationId"], chat);
    EXPECT_EQ(sent["model"], "haiku");
    EXPECT_EQ(sent["effort"], "low");
    EXPECT_EQ(load(Table::settings, "agent-order")["ids"], Json::array({"ann"}));
    post("/api/choice", {{"agentId", "ann"}, {"conversationId", chat}, {"clear", true}});
    EXPECT_EQ(send()["model"], "");

    save(Table::accounts, {{"id", "local"},
                           {"alias", "Here"},
                           {"method", "ollama"},
                           {"status", "connected"},
                           {"models", {"small", "large"}}});
    Json agent = load(Table::agents, "ann");
    agent["accountId"] = "local";
    save(Table::agents, agent);
    EXPECT_EQ(get("/api/choices?agent=ann&conversation=" + chat).json()["answers"]["name"], "Here");
    EXPECT_EQ(send()["model"], "small") << "Ollama needs a model, and none was chosen";
}

// Only the part of an answer that broke off is tried again. The request is already in the chat.
TEST_F(PhoneActions, AFailedRequestCanBeRetried) {
    Json failed =
        post("/api/send", {{"agentId", "ann"}, {"text", "Buy tea"}, {"files", {upload("tea.txt")}}}).json();
    const auto retry = [&](const char* agent) {
        return post(
            "/api/send",
            {{"agentId", agent}, {"conversationId", failed["conversationId"]}, {"again", failed["id"]}});
    };
    failed.update({{"status", "failed"}, {"startedAt", 1}});
    save(Table::tasks, failed);
    Json tried = retry("ann").json();
    EXPECT_EQ(tried["prompt"], "Buy tea");
    EXPECT_EQ(tried["attachments"][0]["name"], "tea.txt");
    EXPECT_TRUE(std::filesystem::exists(base::text(failed["attachments"][0], "path")));

    failed.update({{"continued", true}, {"prompt", "[Continuation 1] Go on"}, {"chatPrompt", "Buy tea"}});
    save(Table::tasks, failed);
    tried = retry("ann").json();
    EXPECT_EQ(tried["continued"], true);
    EXPECT_EQ(tried["prompt"], failed["prompt"]);
    EXPECT_EQ(retry("ben").error(), "Task not found");
}

TEST_F(PhoneActions, ARepeatedRequestIsExecutedOnce) {
    const std::string name = "0b5f0c1e-2f6a-4d0e-9a57-3c1f5d7e9b02";
    const Json message{
        {"request", name}, {"agentId", "ann"}, {"text", "Buy tea"}, {"files", {upload("tea.txt")}}};
    const auto send = [&] { return post("/api/send", message).json(); };
    const std::filesystem::path full = test.folder.path / "attachments/staging";
    base::write_file(full, "");
    EXPECT_EQ(post("/api/send", message).error(), "Cannot store attachments");
    std::filesystem::remove(full);
    std::future<Json> meanwhile = std::async(std::launch::async, send);
    const Json sent = send();
    EXPECT_EQ(sent["id"], name);
    EXPECT_EQ(meanwhile.get(), sent);
    // The app was killed before the phone got its answer, or a relay repeats an old request.
    const auto after_crash = [&](const char* path, const Json& request_body) {
        phone::Router router{{test.profile, queue, speech.engine, front_end}, pages, pairing};
        const net::Server server{
            {{.path = "/*",
              .handler = [&](const net::ServerRequest& request) { return router.handle(request); },
              .streams_body = true}}};
        return base::parse_json(net::send({.url = "http://127.0.0.1:" + std::to_string(server.port()) + path,
                                           .method = "POST",
                                           .headers = {{"Authorization", "Bearer " + token}},
                                           .body = base::serialize_json(request_body)})
                                    .body)
            .value();
    };
    const std::pair<const char*, Json> requests[] = {
        {"/api/project", {{"name", "Garden"}}},
        {"/api/agent", {{"name", "Ben"}, {"projectId", "shop"}}},
        {"/api/todo", {{"title", "Buy tea"}}},
        {"/api/new-chat", {{"agentId", "ann"}}},
    };
    EXPECT_EQ(after_crash("/api/send", message)["id"], name);
    EXPECT_EQ(store::load_records(*test.lock(), Table::tasks).size(), 1);
    for (auto [path, request_body] : requests) {
        request_body["request"] = base::new_uuid();
        const Json made = after_crash(path, request_body);
        EXPECT_FALSE(made.contains("error")) << made;
        EXPECT_EQ(after_crash(path, request_body), made) << path;
    }

    // The message was added to the running task.
    save(Table::agents, {{"id", "ann"}, {"name", "Ann"}, {"permission", "full"}});
    const std::string chat = post("/api/new-chat", {{"agentId", "ann"}}).json()["conversationId"];
    save(Table::tasks, {{"id", "run"}, {"agentId", "ann"}, {"conversationId", chat}, {"status", "running"}});
    const providers::Mailbox box{"run"};
    const Json more{
        {"request", base::new_uuid()}, {"agentId", "ann"}, {"conversationId", chat}, {"text", "And cups"}};
    EXPECT_EQ(after_crash("/api/send", more)["steered"], true);
    EXPECT_FALSE(after_crash("/api/send", more).contains("error"));
    EXPECT_EQ(store::count_messages(*test.lock(), chat), 1);

    const Json todo{{"request", "a"}, {"title", "Buy cups"}};
    EXPECT_EQ(post("/api/todo", todo).json(), post("/api/todo", todo).json());
    const Json project{{"request", "b"}, {"name", "Alpha"}};
    EXPECT_EQ(post("/api/project", project).status, 400);
    test.lock()->run("DELETE FROM projects");
    EXPECT_EQ(post("/api/project", project).status, 200);
}

TEST_F(PhoneActions, ARejectedMessageKeepsItsFiles) {
    const std::string file = upload("tea.txt");
    const std::filesystem::path folder = std::filesystem::path{file}.parent_path();
    base::write_file(test.folder.path / "secret.txt", "secret");
    std::filesystem::create_symlink(test.folder.path / "secret.txt", folder / "link.txt");
    const auto error_of = [&](const std::string& text, const Json& files) {
        return post("/api/send", {{"agentId", "ann"}, {"text", text}, {"files", files}}).error();
    };
    const std::string not_sent = "Tento soubor nejde přiložit.";
    EXPECT_EQ(error_of("a", {folder.string()}), not_sent);
    EXPECT_EQ(error_of("a", {folder.parent_path().string()}), not_sent);
    EXPECT_EQ(error_of("a", {(folder / "../../../secret.txt").string()}), not_sent);
    EXPECT_EQ(error_of("a", {(folder / "link.txt").string()}), not_sent);
    for (const Json& missing : {Json((folder / "gone.txt").string()), Json(5)})
        EXPECT_EQ(error_of("a", Json::array({missing})), "Přiložený soubor už na počítači není.");
    EXPECT_EQ(error_of("  ", Json::array()), "Napiš 1 až 16 000 znaků.");
    EXPECT_EQ(error_of(std::string(16'001, 'a'), {file}), "Napiš 1 až 16 000 znaků.");
    EXPECT_TRUE(std::filesystem::exists(file));
    EXPECT_EQ(post("/api/send", {{"agentId", "none"}, {"text", "a"}}).error(), "Agent nenalezen.");
}

TEST_F(PhoneActions, APostIsApprovedOnlyIfUnchanged) {
    const auto save_post = [&](const std::string& id, const Json& media) {
        save(Table::attachments,
             {{"id", id}, {"kind", "post"}, {"status", "draft"}, {"text", "New tea"}, {"media", media}});
    };
    const std::string picture = test.folder.path / "tea.png";
    base::write_file(picture, "bytes");
    save_post("tea", {picture});
    const Json shown = get("/api/state").json()["posts"][0];
    EXPECT_EQ(shown["approval"]["media"][0]["name"], "tea.png");
    const auto decide = [&](const std::string& id, const Json& approve, const Json& mark) {
        return post("/api/post", {{"postId", id}, {"approve", approve}, {"shown", mark}});
    };
    const auto written = std::filesystem::last_write_time(picture);
    std::filesystem::last_write_time(picture, written + std::chrono::seconds{1});
    EXPECT_THAT(decide("tea", true, shown["approval"]["shown"]).error(), HasSubstr("changed meanwhile"));
    std::filesystem::last_write_time(picture, written);
    EXPECT_EQ(get(shown["approval"]["media"][0]["image"]).text, "bytes");
    const Json approved = decide("tea", true, shown["approval"]["shown"]).json();
    EXPECT_EQ(approved["status"], "approved");
    EXPECT_EQ(approved["mediaDigest"].get<std::string>().size(), 64);
    EXPECT_EQ(decide("tea", true, shown["approval"]["shown"]).error(), "This post is no longer waiting");

    save_post("gone", {"/gone.png"});
    EXPECT_EQ(decide("gone", "true", nullptr).json()["status"], "rejected");
    save(Table::attachments, {{"id", "file"}, {"status", "draft"}});
    for (const char* const id : {"file", "none"})
        EXPECT_EQ(decide(id, false, nullptr).error(), "This post is no longer waiting");
}

TEST_F(PhoneActions, ProjectsAgentsAndTodosAreCreated) {
    std::string longest;
    for (int i = 0; i < 120; ++i)
        longest += "ř";
    const auto create = [&](const char* what, const Json& request_body) {
        return post(std::string{"/api/"} + what, request_body);
    };
    EXPECT_EQ(create("project", {{"name", " New \n tea "}}).json()["name"], "New tea");
    EXPECT_EQ(create("project", {{"name", longest}}).status, 200);
    EXPECT_EQ(create("project", {{"name", "alpha"}}).error(), "Projekt s tímto názvem už existuje.");
    for (const std::string& name : {std::string{" "}, longest + "x"})
        EXPECT_EQ(create("project", {{"name", name}}).error(), "Napište název projektu, nejvýš 120 znaků.");

    const Json made = create("agent", {{"name", "Cyd"},
                                       {"projectId", "shop"},
                                       {"permission", 5},
                                       {"accountId", "auto"},
                                       {"avatar", "v3-02-pixel"},
                                       {"id", "ann"}})
                          .json();
    const Json agent = load(Table::agents, made["id"]);
    EXPECT_EQ(agent["permission"], "ask");
    EXPECT_EQ(agent["avatar"], "v3-01-tiko");
    EXPECT_EQ(agent["projects"], Json::array({"shop"}));
    EXPECT_EQ(agent["accountId"], "");
    const std::pair<Json, const char*> cases[] = {
        {{{"projectId", "shop"}}, "Napište jméno agenta, nejvýš 120 znaků."},
        {{{"name", "Cyd"}}, "Vyberte existující projekt."},
        {{{"name", "Cyd"}, {"projectId", "shop"}, {"permission", "Full"}},
         "Oprávnění musí být jen číst, ptát se, nebo Full auto."},
        {{{"name", "Cyd"}, {"projectId", "shop"}, {"accountId", "AUTO"}}, "Vyberte existující účet."}};
    for (const auto& [request_body, expected_error] : cases)
        EXPECT_EQ(create("agent", request_body).error(), expected_error);

    const Json todo = create("todo", {{"title", "Buy tea"}, {"note", "not from here"}, {"due", 5}}).json();
    EXPECT_EQ(todo["owner"], "user");
    EXPECT_EQ(todo["note"], "");
    const Json done = create("todo", {{"id", todo["id"]}, {"status", "done"}}).json();
    EXPECT_EQ(done["title"], "Buy tea");
    EXPECT_TRUE(done["doneAt"].is_number());
}

}  // namespace
