#include <csignal>

#include "driver.h"
#include "flows/end_to_end.h"
#include "platform/child.h"
#include "platform/folders.h"
#include "standins/redirects.h"
#include "standins/speech_model.h"

namespace {

// Returns the elements that scroll sideways by mistake. Only code and tables may be wider than the window.
constexpr const char* too_wide = R"(
    return [...document.querySelectorAll("main, main *")]
        .filter((part) => part.localName === "main" || /auto|scroll/.test(getComputedStyle(part).overflowY))
        .filter((part) => !part.matches('pre, :has(> table)') && part.scrollWidth > part.clientWidth + 1)
        .map((part) => [part.localName, part.className, part.scrollWidth, part.clientWidth].join(" "));)";

// Presses the button as soon as it accepts presses. Buttons that have just appeared ignore them, since they
// may have been meant for something else.
void press_once_settled(driver::Page& page, const std::string& button) {
    page.run(R"(
        const find = () => [...document.querySelectorAll("button")].find((one) => one.innerText.trim() === given[0]);
        while (!find() || find().closest("[data-unsettled]")) await new Promise((go) => setTimeout(go, 50));)",
             {button});
    page.press(button);
}

std::string make_words(int count) {
    std::string text;
    for (int i = 0; i < count; ++i)
        text += "longer ";
    return text;
}

TEST_F(EndToEndTest, TheWindowShowsTheFirstAnswer) {
    if (!driver::Screen::is_installed() || !driver::Page::is_installed())
        GTEST_SKIP() << "needs Xvfb and WebKitWebDriver";
    const std::string long_line = make_words(40);
    script_claude(answer_with("It is 42.\n\n```\n" + long_line + "\n```\n\n| a | b |\n|---|---|\n| " +
                              std::string(150, 'x') + " | " + std::string(150, 'y') + " |\n\n" +
                              make_words(2000)));
    const driver::Screen screen;
    driver::Page page{screen,
                      platform::executable_path().parent_path() / "tavrel-window-test",
                      home.path,
                      {{"HOME", home.path.string()},
                       {"LANG", "C.UTF-8"},
                       {"PATH", claude.program().parent_path().string() + ":/usr/bin:/bin"}}};
    page.press("Connect");
    page.type("textarea", "What is the answer to a ");
    page.run("document.execCommand('insertText', false, given[0])", {long_line});
    page.run("document.execCommand('selectAll'); document.execCommand('delete')");
    page.type("textarea", "\uE009z\uE000");
    EXPECT_NE(page.run("return document.querySelector('textarea').value"), "");
    page.type("textarea", "question?\uE007");
    page.wait_for("It is 42.");
    EXPECT_EQ(page.run(too_wide), Json::array());
    page.press("Ask something else");
    page.wait_for("What do you need?");
    EXPECT_EQ(page.run(too_wide), Json::array());

    // WebKit moves a chat as soon as the elements below it change their size, even only for a measurement.
    page.run("location.hash = '#/chat'");
    page.click("main [role=listitem] button");
    page.wait_for("It is 42.");
    for (const char* const line : {"Several", "\uE008\uE007\uE000lines", "\uE008\uE007\uE000below", " it"}) {
        page.type("textarea", line);
        EXPECT_EQ(page.run(R"(
            const chat = [...document.querySelectorAll("main *")].findLast((part) => part.scrollTop > 0);
            await new Promise((go) => setTimeout(go, 300));
            return Math.round(chat.scrollHeight - chat.scrollTop - chat.clientHeight);)"),
                  0)
            << line;
    }

    // WebKit gives the lists of a dialog less height than other browsers do.
    EXPECT_EQ(page.run(R"(
        document.body.dispatchEvent(new KeyboardEvent("keydown", { key: "k", ctrlKey: true, bubbles: true }));
        let list;
        while (!(list = document.querySelector("dialog [role=listbox]"))?.firstElementChild)
            await new Promise(requestAnimationFrame);
        return list.clientHeight > 3 * list.firstElementChild.clientHeight;)"),
              true);
}

TEST_F(EndToEndTest, TheWindowPlaysAVideoOfTheLibrary) {
    if (!driver::Screen::is_installed() || !driver::Page::is_installed())
        GTEST_SKIP() << "needs Xvfb and WebKitWebDriver";
    const std::string clip = home.path / "clip.mp4";
    const platform::Outcome made = platform::run_program(
        {.arguments = {"ffmpeg", "-v", "error", "-f", "lavfi", "-i", "testsrc=s=90x160:d=3", clip}});
    ASSERT_EQ(made.status, 0) << made.errors;
    const driver::Screen screen;
    driver::Page page{screen,
                      platform::executable_path().parent_path() / "tavrel-window-test",
                      home.path,
                      {{"HOME", home.path.string()}, {"LANG", "C.UTF-8"}, {"PATH", "/usr/bin:/bin"}}};
    page.run("location.hash = '#/promotion/library'");
    page.wait_for("Drop photos and videos here");
    page.run(R"(
        const drag = (event) =>
            dispatchEvent(new CustomEvent("tavrel-event", { detail: { event, payload: { paths: [given[0]] } } }));
        while (!document.querySelector("main [data-over]")) {
            drag("tavrel:drag-enter");
            await new Promise(requestAnimationFrame);
        }
        drag("tavrel:drag-drop");)",
             Json::array({clip}));
    page.click("[data-tile]");
    page.click("[aria-label=Play]");
    EXPECT_EQ(page.run(R"(
        const video = document.querySelector("video");
        while (!(video.currentTime > 0.3 && video.videoWidth)) await new Promise(requestAnimationFrame);
        const foreign = new Image();
        foreign.src = tavrelFiles + encodeURIComponent("/etc/hostname");
        const refused = await foreign.decode().then(() => "shown", () => "refused");
        return [video.videoWidth, video.videoHeight, refused];)"),
              (Json{90, 160, "refused"}));
}

TEST_F(EndToEndTest, PostsApprovedInTheWindowArePublished) {
    if (!driver::Screen::is_installed() || !driver::Page::is_installed())
        GTEST_SKIP() << "needs Xvfb and WebKitWebDriver";
    standins::Service discord;
    discord.on("/api/webhooks/1/key", [](const net::ServerRequest& request) {
        return standins::Service::json(request.method == "GET" ? Json{{"name", "Bakery"}}
                                                               : Json{{"id", "9"}, {"channel_id", "8"}});
    });
    standins::redirect("https://discord.com", discord.address());
    Json posts = Json::array();
    for (const char* const text : {"Rye bread", "Žemle"})
        posts.push_back({{"channel", "Bakery"}, {"text", text}});
    script_claude(answer_with("Here they are.\n```tavrel-posts\n" + posts.dump() + "\n```"));
    const driver::Screen screen;
    driver::Page page{screen,
                      platform::executable_path().parent_path() / "tavrel-window-test",
                      home.path,
                      {{"HOME", home.path.string()},
                       {"LANG", "C.UTF-8"},
                       {"TAVREL_TEST_REDIRECTS", standins::redirects()},
                       {"PATH", claude.program().parent_path().string() + ":/usr/bin:/bin"}}};
    page.press("Connect");
    page.wait_for("What do you need?");
    page.run("location.hash = '#/promotion/channels/discord'");
    page.press("Done, next");
    page.type("input[type=password]", "https://discord.com/api/webhooks/1/key\uE007");
    page.click("[aria-label='Hire Mila']");
    page.wait_for("Posts are written by");  // when it appears, the buttons below move
    page.press("Yes, connect");
    page.wait_for("Connect another");
    page.run("location.hash = '#/promotion/posts'");
    page.press("Ask Mila for posts");
    page.type("textarea", "\uE007");
    press_once_settled(page, "Approve all 2");  // the posts are below the answer
    page.run("location.hash = '#/promotion/posts'");
    page.wait_for("Went out");
    EXPECT_EQ(page.run(too_wide), Json::array());
    const auto sent = [&] {
        return std::ranges::count(discord.requests(), std::string{"POST"}, &net::ServerRequest::method);
    };
    wait_until([&] { return sent() == 2; }, "both posts on Discord");
}

// Nobody answers a sign-in, a check, a refresh and a download when the window closes.
TEST_F(EndToEndTest, TheWindowClosesWhileWorkIsRunning) {
    if (!driver::Screen::is_installed() || !driver::Page::is_installed())
        GTEST_SKIP() << "needs Xvfb and WebKitWebDriver";
    AgentStandIn silent{home.path / "silent", "claude"};
    silent.set_script("stubborn\nsleep 1000");
    standins::Service hub;
    hub.on("*", standins::stalling({"begins"}));
    standins::redirect("https://huggingface.co", hub.address());
    standins::choose_speech_model("words");
    const driver::Screen screen;
    driver::Page page{screen,
                      platform::executable_path().parent_path() / "tavrel-window-test",
                      home.path,
                      {{"HOME", home.path.string()},
                       {"LANG", "C.UTF-8"},
                       {"TAVREL_TEST_REDIRECTS", standins::redirects()},
                       {"TAVREL_TEST_SPEECH_MODEL", standins::speech_model_choice()},
                       {"PATH", silent.program().parent_path().string() + ":/usr/bin:/bin"}}};
    page.run(R"(
        const call = (command, args) => window.webkit.messageHandlers.tavrel.postMessage({ command, args });
        const account = { provider: "anthropic", method: "claude-code", profile: "isolated" };
        for (const id of ["checked", "refreshed", "signing-in"])
            await call("workspace_call", { action: "save", payload: { kind: "accounts",
                value: { ...account, id, alias: id } } });
        call("check_account", { id: "checked" });
        call("refresh_account_metadata", { id: "refreshed" });
        call("login_action", { action: "start", id: "signing-in" });
        call("speech_action", { action: "download", payload: {} });)");
    wait_until([&] { return silent.calls().size() >= 3; }, "programs that never answer");
    hub.wait_for_request();

    const std::vector<int> below = driver::processes_below(::getpid());
    const auto program = std::ranges::find(below, "tavrel-window-t", driver::process_name);
    ASSERT_NE(program, below.end());
    screen.close_windows();
    wait_until([&] { return ::kill(*program, 0) != 0; }, "the program's end");
}

// The window's microphone only plays a beep here, which the small model recognizes as a word.
TEST_F(EndToEndTest, TheWindowRecognizesSpeech) {
    if (!driver::Screen::is_installed() || !driver::Page::is_installed())
        GTEST_SKIP() << "needs Xvfb and WebKitWebDriver";
    const std::string model =
        platform::run_program({.arguments = {"gunzip", "-c", SPEECH_FILES "/words.bin.gz"}}, {},
                              {.output = 64 << 20})
            .output;
    standins::choose_speech_model(model);
    standins::Service hub;
    hub.on("/speech-model.bin", {net::make_response("application/octet-stream", model)});
    standins::redirect("https://huggingface.co", hub.address());
    const driver::Screen screen;
    driver::Page page{screen,
                      platform::executable_path().parent_path() / "tavrel-window-test",
                      home.path,
                      {{"HOME", home.path.string()},
                       {"LANG", "C.UTF-8"},
                       {"TAVREL_TEST_REDIRECTS", standins::redirects()},
                       {"TAVREL_TEST_SPEECH_MODEL", standins::speech_model_choice()},
                       {"PATH", claude.program().parent_path().string() + ":/usr/bin:/bin"}}};
    page.press("Connect");
    page.click("[aria-label=Speak]");
    page.press("Download");
    page.run(R"(
        const isLearning = () => document.querySelector("[role=progressbar]") || document.body.innerText.includes("Speak instead");
        while (isLearning()) await new Promise(requestAnimationFrame);)");
    page.click("[aria-label=Speak]");
    page.run(R"(
        const seconds = () => Number(document.querySelector("main time")?.textContent.split(":")[1] ?? 0);
        while (seconds() < 3) await new Promise(requestAnimationFrame);)");
    page.click("[aria-label='Stop speaking']");
    EXPECT_NE(page.run(R"(
        const field = document.querySelector("textarea");
        while (!field.value) await new Promise(requestAnimationFrame);
        return field.value;)"),
              "");
}

}  // namespace
