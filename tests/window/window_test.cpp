#include "app/window/window.h"

#include <csignal>
#include <gmock/gmock.h>

#include "base/failure.h"
#include "base/files.h"
#include "driver.h"
#include "platform/folders.h"
#include "platform/line_reader.h"

using namespace std::chrono_literals;
using namespace testing;

namespace {

const auto trial = platform::executable_path().parent_path() / "window-trial";

class Folder {
  public:
    Folder() {
        auto name = (std::filesystem::temp_directory_path() / "tavrel-window-XXXXXX").string();
        path = mkdtemp(name.data());
    }
    ~Folder() { std::filesystem::remove_all(path); }
    std::filesystem::path path;
};

int page_process(int program) {
    for (const int process : driver::processes_below(program))
        if (driver::process_name(process).starts_with("WebKitWebProc")) return process;
    throw Failure{"no process draws the page"};
}

TEST(Window, ShowsThePageAndAnswersItsCalls) {
    if (!driver::Screen::is_installed() || !driver::Page::is_installed())
        GTEST_SKIP() << "needs Xvfb and WebKitWebDriver";
    const Folder folder;
    const driver::Screen screen;
    {
        driver::Page page{screen, trial, folder.path};
        page.click("nav a[href='#/settings']");
        page.click("nav a[href='#/settings'][aria-current=page]");  // waits until the page has changed
        EXPECT_EQ(page.run("return document.title"), "Settings – Tavrel");

        const auto call =
            "return window.webkit.messageHandlers.tavrel.postMessage({ command: given[0], args: given[1] })";
        const Json arguments{{"text", "čaj ☕ \"'\\\n"}, {"list", {1, 2.5, nullptr}}};
        EXPECT_EQ(base::parse_json(page.run(call, {"echo", arguments}).get<std::string>()), arguments);
        EXPECT_EQ(page.run(call, {"nothing", Json::object()}), "failed: Command nothing not found");

        EXPECT_EQ(page.run(R"(
            const received = [];
            const all = new Promise((done) => window.addEventListener("tavrel-event", ({ detail }) => {
                if (detail.event === "trial" && received.push(detail.payload) === 100) done();
            }));
            const payloads = Array.from({ length: 100 }, (_, number) => ({ number, text: "</script>\u2028'" }));
            await window.webkit.messageHandlers.tavrel.postMessage({ command: "emit", args: { payloads } });
            await all;
            return received.every(({ number, text }, place) => number === place && text === payloads[0].text);)"),
                  true);

        // Long texts are transferred in another way, in both directions.
        EXPECT_EQ(page.run(R"(
            const text = "č\"".repeat(1 << 20);
            const send = (command) => fetch("ipc://localhost/call/" + command, { method: "POST", body: JSON.stringify({ text }) });
            const answer = await send("echo");
            const refusal = await send("nothing");
            const address = await window.webkit.messageHandlers.tavrel.postMessage({ command: "echo", args: { text } });
            const kept = await fetch(address);
            return [(await answer.json()).text === text, refusal.status, await refusal.text(), (await kept.json()).text === text];)"),
                  (Json{true, 400, "Command nothing not found", true}));

        EXPECT_EQ(page.run(R"(
            const picture = new Image();
            picture.src = "/picture";
            await picture.decode();
            return [picture.naturalWidth, picture.naturalHeight];)"),
                  (Json{7, 5}));

        // The page can't lead to another site or load anything from one.
        EXPECT_EQ(page.run(R"(
            location.href = "https://example.org/";
            const file = document.body.appendChild(document.createElement("a"));
            file.href = "/picture"; // as an agent's link to a file, pressed with the middle button
            file.click();
            const opened = window.open("https://example.org/");
            const refused = await fetch("http://127.0.0.1:9/").then(() => "let through", () => "refused");
            return [location.origin + location.pathname, opened === null, refused];)"),
                  (Json{"tavrel://app/", true, "refused"}));

        // The page can keep the window open.
        EXPECT_EQ(page.run(R"(
            const asked = new Promise((done) => addEventListener("tavrel-closing",
                (event) => (event.preventDefault(), done("asked")), { once: true }));
            void window.webkit.messageHandlers.tavrel.postMessage({ command: "close", args: {} });
            return await asked;)"),
                  "asked");
        EXPECT_FALSE(std::filesystem::exists(folder.path / "closes"));

        // The page can make a last call while the window closes.
        page.run("localStorage.setItem('kept', 'yes')");
        page.run(R"(addEventListener("beforeunload", () =>
            void window.webkit.messageHandlers.tavrel.postMessage({ command: "keep", args: "last word" })))");
        page.close();
        EXPECT_EQ(base::read_file(folder.path / "kept", 100), "\"last word\"");
        EXPECT_TRUE(std::filesystem::exists(folder.path / "closes"));
    }
    driver::Page again{screen, trial, folder.path};
    EXPECT_EQ(again.run("return localStorage.getItem('kept')"), "yes");
}

TEST(Window, OpensInTheSizeInWhichItWasClosed) {
    if (!driver::Screen::is_installed() || !driver::Page::is_installed())
        GTEST_SKIP() << "needs Xvfb and WebKitWebDriver";
    const Folder folder;
    std::filesystem::create_directories(folder.path / "window");
    base::write_file(folder.path / "window/size", "900 700 0");
    const driver::Screen screen;
    for (int start = 0; start < 2; ++start) {
        driver::Page page{screen, trial, folder.path};
        EXPECT_EQ(page.run("return [innerWidth, innerHeight]"), (Json{900, 700})) << "start " << start;
        page.close();
    }
}

// Browsers undo and copy by themselves, so only the window shows whether this works.
TEST(Window, UndoesTypingAndCopiesTextForOtherPrograms) {
    if (!driver::Screen::is_installed() || !driver::Page::is_installed())
        GTEST_SKIP() << "needs Xvfb and WebKitWebDriver";
    const Folder folder;
    const driver::Screen screen;
    driver::Page page{screen, trial, folder.path};
    page.click("nav a[href='#/settings']");
    page.run(R"(
        const place = document.body.appendChild(document.createElement("section"));
        place.innerHTML = `<style>
                section p { margin: 0; color: #fefefe; white-space: pre-wrap }
                section a { display: flex }
                section small { display: none }
            </style>
            <p><input type="checkbox">Dear <b>Ada</b></p><a>Tea</a><a>Milk</a><small>Hidden</small><p>See\nyou</p>
            <textarea></textarea>`;
        window.field = place.lastChild;)");
    const auto press = [&](const std::string& key) {
        page.type("section textarea", "\uE009" + key + "\uE000");  // with Ctrl
        return page.run("return field.value");
    };
    page.type("section textarea", "One");
    page.run("field.value += ' two'");  // like a template or dictated words
    EXPECT_EQ(press("z"), "One");
    EXPECT_EQ(press("z"), "");
    EXPECT_EQ(press("y"), "One");
    EXPECT_EQ(press("y"), "One two");
    page.run("field.value = ''");  // like a message that was sent
    EXPECT_EQ(press("z"), "");
    page.type("section textarea", "Long\uE009a\uE000x");  // Ctrl+A replaces all of it by mistake
    EXPECT_EQ(press("z"), "Long");
    EXPECT_EQ(press("z"), "");
    page.type("section textarea", "One two");
    page.run(R"(
        const report = (name, inputType) => field.dispatchEvent(new InputEvent(name, { inputType, bubbles: true }));
        report("beforeinput", "deleteByDrag");
        field.value = "two";
        report("beforeinput", "insertFromDrop");
        field.value = "two One";
        report("input", "deleteByDrag");
        report("input", "insertFromDrop");)");
    EXPECT_EQ(press("z"), "One two");
    EXPECT_EQ(press("z"), "");

    page.run(R"(
        field.addEventListener("paste", ({ clipboardData }) => (window.html = clipboardData.getData("text/html")));
        const [first, last] = field.parentElement.querySelectorAll("p");
        getSelection().setBaseAndExtent(first, 0, last, 1);
        document.execCommand("copy");)");
    EXPECT_EQ(press("v"), "Dear Ada\n\nTea\nMilk\nSee\nyou");
    EXPECT_THAT(page.run("return html").get<std::string>(),
                AllOf(HasSubstr("<b"), Not(HasSubstr("rgb(254, 254, 254)"))));

    // A triple click also selects the start of the next paragraph.
    for (const char* const element : {"b", "figcaption"})
        EXPECT_EQ(page.run(R"(
            const [first, last] = field.parentElement.querySelectorAll("p");
            first.after(last);
            first.replaceChildren(document.createElement(given[0]));
            first.firstChild.textContent = "Ada";
            getSelection().setBaseAndExtent(first, 0, last, 0);
            document.execCommand("copy");
            return navigator.clipboard.readText();)",
                           {element}),
                  "Ada\n")
            << element;
}

TEST(Window, ClosesWhileAPictureIsLoading) {
    if (!driver::Screen::is_installed() || !driver::Page::is_installed())
        GTEST_SKIP() << "needs Xvfb and WebKitWebDriver";
    const Folder folder;
    const driver::Screen screen;
    driver::Page page{screen, trial, folder.path};
    page.run(R"(
        const drawn = new Promise((begins) => addEventListener("tavrel-event", begins));
        new Image().src = "/endless";
        await drawn;)");
    page.close();
}

TEST(Window, ReloadsACrashedPageALimitedNumberOfTimes) {
    if (!driver::Screen::is_installed()) GTEST_SKIP() << "needs Xvfb";
    const Folder folder;
    const driver::Screen screen;
    platform::Child program{{.arguments = {trial, folder.path}, .environment = screen.environment()}};
    platform::LineReader reader{program.output(), 1000};
    std::string_view line;
    for (int crashes = 0; crashes < 4; ++crashes) {
        ASSERT_EQ(reader.next(line, 100s), platform::LineReader::line);
        ASSERT_EQ(line, "page loaded");
        kill(page_process(program.id()), SIGKILL);
    }
    const auto log = folder.path / "window.log";
    std::string text;
    for (int tries = 0; tries < 6000 && text.find("too often") == text.npos; ++tries) {
        std::this_thread::sleep_for(10ms);
        text = std::filesystem::exists(log) ? base::read_file(log, 10'000) : "";
    }
    EXPECT_THAT(text, MatchesRegex("([0-9]+ window page process failed \\(kind 1\\), reloaded\n){3}"
                                   "[0-9]+ window page process failed \\(kind 1\\), too often to reload\n"));
}

TEST(Window, ReportsWhyItCannotOpen) {
    auto environment = platform::app_environment();
    environment["DISPLAY"] = ":99999";
    environment.erase("WAYLAND_DISPLAY");
    const auto outcome =
        platform::run_program({.arguments = {trial, "/nowhere"}, .environment = environment});
    EXPECT_EQ(outcome.status, 1);
    EXPECT_THAT(outcome.errors, HasSubstr("No display is available"));
}

}  // namespace
