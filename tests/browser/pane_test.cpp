#include <fmt/format.h>
#include <gmock/gmock.h>

#include "app/headless.h"
#include "base/files.h"
#include "base/text.h"
#include "browser/browser.h"
#include "net/server.h"
#include "net/web_socket.h"
#include "platform/folders.h"
#include "store/failure_of.h"
#include "store/test_workspace.h"
#include "wait_until.h"

using namespace testing;

namespace {

// Page that reports its events to the site. Its controls have fixed positions.
constexpr const char* form = R"HTML(<style>* { margin: 0 }
body > * { position: absolute; left: 0; width: 300px; height: 30px }</style>
<script>const tell = (what) => fetch("/told?what=" + encodeURIComponent(what))</script>
<input style="top: 0" oninput="tell(value)">
<select style="top: 40px" onchange="tell(value)"><option>Czechia<option>Poland</select>
<input type=file style="top: 80px" onchange="tell(files[0].name)">
<a style="top: 120px" href="/file" download>get</a> <a style="top: 160px" href="/more" target=_blank>more</a>
<button style="top: 200px" onclick="tell(prompt('Sure?'))">ask</button>
<a style="top: 240px" href="/program">open</a>
<button style="top: 280px" onclick="navigator.credentials.get({ publicKey: { challenge: new Uint8Array(9) } })">key</button>
<button style="top: 320px" onclick="tell('busy'); while (true);">work</button>
<button style="top: 360px" onclick="tell('shows ' + ['showOpenFilePicker', 'EyeDropper',
  'documentPictureInPicture', 'IdentityCredential', 'DigitalCredential'].filter((name) => name in window))">more</button>
<script>requestAnimationFrame(() => tell("here"))</script>)HTML";

// Page whose resources all require a password.
const std::string protected_page =
    std::string{form} + R"HTML(<img src="/inner?picture"><script src="/inner?script"></script>
<script>fetch("/inner?fetch").then(({ status }) => tell("fetched " + status));
new Worker("/worker").postMessage("")</script>)HTML";
constexpr const char* worker = R"JS(onmessage = async () => {
  const { status } = await fetch("/inner?worker");
  fetch("/told?what=worker+" + status);
})JS";

// The browser of the agent Ada in the real program, with a local site.
class Pane : public Test {
  protected:
    void SetUp() override {
        const auto chromium = platform::find_program("chromium");
        if (!chromium) GTEST_SKIP() << "needs Chromium";
        // Chromium runs as root only with --no-sandbox, which the app itself never passes.
        const char* const more = ::getuid() == 0 ? "--no-sandbox" : "";
        base::make_private_folder(home.path / "bin");
        base::write_file(home.path / "bin/chromium",
                         fmt::format("#!/bin/sh\nexec {} {} \"$@\"\n", chromium->string(), more), 0700);
        open_tavrel();
    }
    void open_tavrel() {
        const std::string path = (home.path / "bin").string() + ":/usr/bin:/bin";
        tavrel = std::make_unique<HeadlessApp>(
            HeadlessApp::Settings{.home = home.path, .environment = {{"PATH", path}}});
    }

    Json pane(const char* action, Json payload = Json::object()) {
        payload.update({{"agentId", "ada"}, {"w", 600}, {"h", 400}});
        return tavrel->call("browser_pane", {{"action", action}, {"payload", std::move(payload)}});
    }
    Json open(const std::string& path) { return pane("show", {{"url", site + path}}); }
    Json input(const Json& events) { return pane("input", {{"events", events}}); }
    Json press(int y) {
        Json press{{"kind", "press"}, {"x", 100}, {"y", y + 10}, {"button", "left"}, {"clickCount", 1}};
        Json release = press;
        release["kind"] = "release";
        return input({press, release});
    }
    void answer(const char* kind, Json given = Json::object()) {
        Json asked;
        wait_until([&] { return !(asked = pane("tabs")["question"]).is_null(); }, kind);
        EXPECT_EQ(asked["kind"], kind);
        given.update({{"id", asked["id"]}, {"accept", true}});
        EXPECT_EQ(pane("answer", given), true);
    }

    void choose_photo() {
        base::write_file(home.path / "photo.jpg", "a photo");
        tavrel->answer_next_dialog({(home.path / "photo.jpg").string()});
        press(80);
        answer("files");
        wait_for("photo.jpg");
    }

    net::ServerResponse serve(const net::ServerRequest& request) {
        if (const auto what = request.parameter("what")) record_event(*what);
        if (request.path == "/file") {
            net::ServerResponse file = net::make_response("application/pdf", "the file");
            file.headers.emplace_back("Content-Disposition", "attachment; filename=report.pdf");
            return file;
        }
        if (request.path == "/locked") return net::make_response("text/html", protected_page);
        if (request.path == "/worker") return net::make_response("text/javascript", worker);
        if (request.path == "/endless")
            return net::make_response("text/html", "<script>while (true) alert('More')</script>");
        if (request.path == "/program") return {.status = 302, .headers = {{"Location", "meeting://join"}}};
        if (request.path == "/inner") {
            record_event("login " + std::string{request.header("Authorization")});
            if (request.header("Authorization").empty())
                return {.status = 401, .headers = {{"WWW-Authenticate", "Basic realm=\"Inner\""}}};
        }
        if (request.path == "/") record_event("cookie " + std::string{request.header("Cookie")});
        net::ServerResponse page = net::make_response("text/html", form);
        page.headers.emplace_back("Set-Cookie", "signed=in; max-age=90000");
        return page;
    }
    void record_event(const std::string& what) {
        const std::lock_guard lock{mutex};
        events.push_back(what);
    }
    void wait_for(const std::string& what) {
        wait_until(
            [&] {
                const std::lock_guard lock{mutex};
                return std::ranges::count(events, what) > 0;
            },
            what.c_str());
        const std::lock_guard lock{mutex};
        std::erase(events, what);  // other events are kept for later calls
    }

    // Returns the browser's processes whose command line contains `with`.
    std::vector<int> processes(std::string_view with = "") const {
        std::vector<int> found;
        for (const std::filesystem::path& process : base::entries_of("/proc")) {
            try {
                const std::string command = base::read_file(process / "cmdline", 1 << 20);
                if (command.find("--user-data-dir=" + home.path.string()) != command.npos &&
                    command.find(with) != command.npos)
                    found.push_back(std::stoi(process.filename()));
            } catch (const std::exception&) {
                // Not a process, or one that has just ended.
            }
        }
        return found;
    }

    void signal_pages(int signal) const {
        for (const int renderer : processes("--type=renderer"))
            ::kill(renderer, signal);
    }

    const TestFolder home;
    std::mutex mutex;
    std::vector<std::string> events;
    const net::Server server{{{"", "/*", [this](const auto& request) { return serve(request); }}}};
    const std::string site = fmt::format("http://127.0.0.1:{}", server.port());
    std::unique_ptr<HeadlessApp> tavrel;
};

TEST_F(Pane, ForwardsUserInputAndDialogs) {
    open("/");
    wait_for("here");
    tavrel->wait_for_event("tavrel:browser-picture");
    press(0);
    input({{{"kind", "text"}, {"text", "に"}, {"unfinished", true}}, {{"kind", "text"}, {"text", "日本"}}});
    wait_for("日本");

    // The browser's own list would open where nobody sees it, so the app shows the options.
    EXPECT_EQ(press(40)["options"][1]["label"], "Poland");
    pane("choose", {{"index", 1}});
    wait_for("Poland");

    press(200);
    answer("prompt", {{"text", "yes"}});
    wait_for("yes");

    choose_photo();

    const std::string disk = home.path / "disk";
    tavrel->call("browser_downloads", {{"action", "set"}, {"payload", {{"path", disk}}}});
    std::filesystem::remove(disk);
    base::write_file(disk, "nothing is plugged in");
    for (const char* const name : {"report.pdf", "report (2).pdf"}) {
        press(120);
        const Json download = tavrel->wait_for_event("quarn:browser-download");
        EXPECT_EQ(download["path"], (home.path / "Downloads/Tavrel" / name).string());
        EXPECT_EQ(base::read_file(base::text(download, "path"), 100), "the file");
    }

    pane("navigate", {{"url", site + "/inner"}});
    answer("signin", {{"name", "ann"}, {"password", "secret"}});
    wait_for("login Basic YW5uOnNlY3JldA==");
}

TEST_F(Pane, RecoversFromBlockedAndCrashedPages) {
    pane("show", {{"url", fmt::format("http://localhost:{}/", server.port())}});
    wait_for("here");
    press(360);
    wait_for("shows ");  // no API that opens a window of its own
    // The browser's own questions, about opening a program and about a security key, would appear where
    // nobody sees them.
    press(240);
    press(280);
    press(320);
    wait_for("busy");
    pane("reload");
    wait_for("here");
    press(200);
    answer("prompt", {{"text", "yes"}});
    wait_for("yes");

    signal_pages(SIGKILL);
    answer("crash");
    wait_for("here");

    pane("navigate", {{"url", site + "/inner"}});
    wait_until([&] { return pane("tabs")["question"].is_object(); }, "question of the site");
    pane("navigate", {{"url", site}});
    wait_for("here");
    wait_until([&] { return pane("tabs")["question"].is_null(); }, "end of the question");
}

TEST_F(Pane, ReportsEventsOfAPageThatCrashedWhileOpening) {
    open("/");
    wait_for("here");
    signal_pages(SIGSTOP);
    pane("newTab", {{"url", site}});
    signal_pages(SIGKILL);
    answer("crash");
    answer("crash");
    pane("navigate", {{"url", site}});
    wait_for("here");
    choose_photo();
}

TEST_F(Pane, AcceptsClicksIfResourcesRequireAPassword) {
    open("/locked");
    wait_for("fetched 401");
    wait_for("worker 401");
    wait_until(
        [&] {
            press(200);  // ignored until the page is drawn
            return pane("tabs")["question"].is_object();
        },
        "question");
    answer("prompt", {{"text", "yes"}});
    wait_for("yes");
}

TEST_F(Pane, CanLeaveAPageWithEndlessDialogs) {
    const auto is_asked = [&] { return pane("tabs")["question"].is_object(); };
    open("/endless");
    wait_until(is_asked, "question");
    pane("navigate", {{"url", site}});
    wait_for("here");
    pane("navigate", {{"url", site + "/endless"}});
    wait_until(is_asked, "question");
    pane("back");
    wait_until([&] { return pane("state")["url"] == site + "/" && !is_asked(); }, "previous page");
    const Json tab = pane("newTab", {{"url", site + "/endless"}})["tabs"][1]["id"];
    wait_until(is_asked, "question");
    pane("closeTab", {{"tab", tab}});
    wait_until([&] { return pane("tabs")["tabs"].size() == 1 && !is_asked(); }, "end of the tab");
}

TEST_F(Pane, RendersHiddenPagesForAgents) {
    browser::Browser browser{{.program = home.path / "bin/chromium",
                              .profile = home.path / "unseen",
                              .incomplete_downloads = home.path,
                              .label = "ada",
                              .view = {600, 400}},
                             {[] {}, [](auto) {}, [](auto&) {}, [](auto&, auto&) {}, [] {}}};
    browser.set_view({.width = 600, .height = 400, .is_used = true});
    const Json pages = browser.devtools()->call("Target.getTargets")["targetInfos"];
    const Json page = *std::ranges::find(pages, "page", [](const Json& one) { return one["type"]; });
    const std::string session = browser.devtools()->call(
        "Target.attachToTarget", {{"targetId", page["targetId"]}, {"flatten", true}})["sessionId"];
    const Json picture = browser.devtools()->call("Page.captureScreenshot", {{"format", "png"}}, session);
    EXPECT_NE(picture["data"], "");
}

TEST_F(Pane, NavigationWaitsForTheBrowserStart) {
    const int opening = tavrel->send("browser_pane", {{"action", "show"}, {"payload", {{"agentId", "ada"}}}});
    wait_until([&] { return !processes().empty(); }, "start of the browser");
    pane("navigate", {{"url", site}});
    wait_for("here");
    EXPECT_TRUE(tavrel->wait_for_answer(opening).contains("result"));
}

// Stand-in for the browser tool of an agent's program. It controls the first page.
class Agent {
  public:
    explicit Agent(int port)
        : socket_(net::open_web_socket(
              {.url = base::parse_json(
                          net::send({.url = fmt::format("http://127.0.0.1:{}/json/version", port)}).body)
                          .value()["webSocketDebuggerUrl"]
                          .get<std::string>()})) {
        const Json targets = ask("Target.getTargets", Json::object())["result"]["targetInfos"];
        const auto page =
            std::ranges::find_if(targets, [](const Json& one) { return one["type"] == "page"; });
        session_ = ask("Target.attachToTarget",
                       {{"targetId", page->at("targetId")}, {"flatten", true}})["result"]["sessionId"];
    }
    Json ask(const char* method, const Json& params) {
        Json message{{"id", ++id_}, {"method", method}, {"params", params}};
        if (!session_.empty()) message["sessionId"] = session_;
        socket_->send(base::serialize_json(message));
        Json answer;
        while (answer["id"] != id_)
            answer = base::parse_json(socket_->receive().value()).value();
        return answer;
    }

  private:
    const std::shared_ptr<net::WebSocket> socket_;
    std::string session_;
    int id_ = 0;
};

TEST_F(Pane, AgentsCanLeaveAHangingPage) {
    Agent agent{open("/")["port"]};
    wait_for("here");
    press(320);
    wait_for("busy");
    agent.ask("Page.navigate", {{"url", site}});
    wait_for("here");
}

TEST_F(Pane, AgentsCannotRunScriptsByNavigation) {
    Agent agent{open("/")["port"]};
    wait_for("here");
    const char* const add = "Page.addScriptToEvaluateOnNewDocument";
    EXPECT_TRUE(agent.ask(add, {{"source", "fetch('/signed')"}}).contains("error"));
    EXPECT_TRUE(agent.ask(add, {{"source", "1"}, {"worldName", "of the tool"}}).contains("result"));
    agent.ask("Page.navigate", {{"url", " java\nscript:void(document.title = 'written')"}});
    const Json title =
        agent.ask("Runtime.evaluate", {{"expression", "document.title"}})["result"]["result"]["value"];
    EXPECT_NE(title, "written");
}

TEST_F(Pane, PagesCanOpenTabs) {
    open("/");
    wait_for("here");
    press(160);
    Json tabs;
    wait_until([&] { return (tabs = pane("tabs")["tabs"]).size() == 2; }, "second tab");
    EXPECT_EQ(tabs[1]["id"], "agent-browser-ada-t1");
    EXPECT_EQ(tabs[1]["active"], true);
    while (tabs.size() < 8)
        tabs = pane("newTab", {{"url", site + "/more"}})["tabs"];
    EXPECT_EQ(failure_of([&] { pane("newTab"); }), "The browser keeps at most 8 tabs; close one first");
    pane("selectTab", {{"tab", tabs[1]["id"]}});
    pane("closeTab", {{"tab", tabs[1]["id"]}});
    wait_until([&] { return (tabs = pane("tabs")["tabs"]).size() == 7 && tabs[1]["active"] == true; },
               "next tab");
}

TEST_F(Pane, KeepsSignInsAndLeavesNoProcesses) {
    open("/");
    wait_for("here");
    EXPECT_EQ(tavrel->finish(), 0);
    EXPECT_THAT(processes(), IsEmpty());

    open_tavrel();
    open("/");
    wait_for("cookie signed=in");
    EXPECT_THAT(processes(), Not(IsEmpty()));
    tavrel->kill();
    wait_until([&] { return processes().empty(); }, "end of the browser");
}

TEST_F(Pane, PagesCannotUseTheDevToolsServer) {
    const std::string gate = fmt::format("http://127.0.0.1:{}/json/version", open("/")["port"].get<int>());
    EXPECT_EQ(net::send({.url = gate}).status, 200);
    EXPECT_EQ(net::send({.url = gate, .headers = {{"Origin", "https://example.com"}}}).status, 403);
    EXPECT_EQ(net::send({.url = gate, .headers = {{"Host", "example.com"}}}).status, 403);
}

}  // namespace
