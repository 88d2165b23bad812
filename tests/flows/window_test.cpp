#include "driver.h"
#include "flows/story.h"
#include "platform/folders.h"

namespace {

TEST_F(Story, TheFirstAnswerComesInTheWindow) {
    if (!driver::Screen::is_installed() || !driver::Page::is_installed())
        GTEST_SKIP() << "needs Xvfb and WebKitWebDriver";
    claude_does(says("It is 42."));
    const driver::Screen screen;
    driver::Page page{screen,
                      platform::own_program().parent_path() / "tavrel-window-test",
                      home.path,
                      {{"HOME", home.path.string()},
                       {"LANG", "C.UTF-8"},
                       {"PATH", claude.program().parent_path().string() + ":/usr/bin:/bin"}}};
    page.press("Connect");
    page.type("textarea", "What is the answer?\uE007");
    page.wait_for("It is 42.");

    // WebKit gives the lists of a dialog less height than other browsers do.
    EXPECT_EQ(page.run(R"(
        document.body.dispatchEvent(new KeyboardEvent("keydown", { key: "k", ctrlKey: true, bubbles: true }));
        let list;
        while (!(list = document.querySelector("dialog [role=listbox]"))) await new Promise(requestAnimationFrame);
        return list.clientHeight > 3 * list.firstElementChild.clientHeight;)"),
              true);
}

}  // namespace
