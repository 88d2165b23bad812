#include "app/bridge.h"

#include <algorithm>
#include <fstream>
#include <future>
#include <gtest/gtest.h>
#include <set>
#include <tavrel_version.h>

#include "app/access.h"
#include "app/assets/assets.h"
#include "app/command.h"
#include "app/headless.h"
#include "base/failure.h"

namespace app {
namespace {

struct InvalidCall {
    const char* line;  // the call without its id
    const char* error;
};

TEST(Bridge, ReportsInvalidCalls) {
    const InvalidCall cases[] = {
        {R"("command":"load_stat")", "Command load_stat not allowed by ACL"},
        {R"("command":"Load_State")", "Command Load_State not allowed by ACL"},
        {R"("command":"plugin:dialog|open")", "Command plugin:dialog|open not allowed by ACL"},
        {R"("command":"app_version","window":"other")", "Command app_version not allowed by ACL"},
        {R"("command":"app_version","origin":"https://example.com")",
         "Command app_version not allowed by ACL"},
        {R"("command":"open_link")",
         "invalid args `url` for command `open_link`: command open_link missing required key url"},
        {R"("command":"open_link","args":{"url":5})",
         "invalid args `url` for command `open_link`: invalid type: number, expected a string"},
        {R"("command":"note_window_memory","args":{"heapMb":1,"limitMb":-2})",
         "invalid args `limitMb` for command `note_window_memory`: invalid type: number, expected u64"},
    };
    HeadlessApp program;
    int id = 1000;
    for (const InvalidCall& expected : cases) {
        program.send_line("{\"id\":" + std::to_string(++id) + "," + expected.line + "}");
        EXPECT_EQ(base::text(program.wait_for_answer(id), "error"), expected.error);
    }
    EXPECT_EQ(program.call("app_version"), platform::version);
    EXPECT_EQ(program.finish(), 0);
}

TEST(Bridge, AllowsEveryCommandAndHasNoDuplicates) {
    std::vector<std::string_view> names;
    for (const Command& command : commands()) {
        EXPECT_TRUE(is_allowed(assets::origin, main_window, command.name)) << command.name;
        names.push_back(command.name);
    }
    std::sort(names.begin(), names.end());
    EXPECT_EQ(std::adjacent_find(names.begin(), names.end()), names.end());
}

TEST(Bridge, HasNoDuplicateActionsAndRejectsUnknownOnes) {
    HeadlessApp program;
    for (const Command& command : commands()) {
        const auto* const actions = std::get_if<Actions>(&command.run);
        if (!actions) continue;
        std::set<std::string_view> names;
        for (const Action& action : actions->list)
            EXPECT_TRUE(names.insert(action.name).second) << command.name << ": " << action.name;
        Json arguments;
        for (const Key& key : command.keys) {
            if (!is_optional(key.kind)) arguments[key.name] = "";
        }
        EXPECT_EQ(program.error_from(command.name, arguments), actions->unknown) << command.name;
    }
}

TEST(ThreadPool, KeepsTheOrderOnOneThreadAndRunsManyInParallel) {
    std::string order;
    ThreadPool one{1};
    for (char letter = 'a'; letter <= 'z'; ++letter)
        one.run([&order, letter] { order += letter; });

    ThreadPool many;
    std::promise<void> last;
    std::shared_future<void> done = last.get_future().share();
    for (int i = 0; i < 20; ++i)
        many.run([done] { done.wait(); });
    many.run([&last] { last.set_value(); });  // would never run if it waited for the others

    const auto deadline = std::chrono::steady_clock::now() + std::chrono::minutes{1};
    EXPECT_TRUE(one.wait_until_idle(deadline) && many.wait_until_idle(deadline));
    EXPECT_EQ(order, "abcdefghijklmnopqrstuvwxyz");
}

TEST(PageCommands, OpenOnlyLinksToTheVendor) {
    const std::pair<std::string, bool> cases[] = {
        {"https://tavrel.example", true},
        {"https://www.tavrel.example/", true},
        {"https://tavrel.example/help?a=b#c", true},
        {"https://tavrel.example?x", false},
        {"https://tavrel.example.evil.com", false},
        {"http://tavrel.example", false},
        {"https://Tavrel.example", false},
        {"https://tavrel.example/č", false},
        {"mailto:support@tavrel.example", true},
        {"mailto:support@tavrel.example?subject=Hello", true},
        {"mailto:support@tavrel.example?", false},
        {"mailto:support@tavrel.example?subject=a b", false},
        {"mailto:support@tavrel.example?subject=a&Attach=/etc/passwd", false},
        {"mailto:support@tavrel.example?%61ttach=/etc/passwd", false},
        {"file:///etc/passwd", false},
    };
    HeadlessApp program;
    for (const auto& [link, allowed] : cases) {
        if (allowed) {
            EXPECT_EQ(program.call("open_link", {{"url", link}}), nullptr);
            EXPECT_EQ(program.desktop_call("open")["target"], link);
        } else {
            EXPECT_EQ(program.error_from("open_link", {{"url", link}}), "This link is not allowed") << link;
        }
    }
}

TEST(PageCommands, LogTheMemoryUseOfThePage) {
    HeadlessApp program;
    program.call("note_window_memory",
                 {{"heapMb", 1}, {"limitMb", 2}, {"runs", 3}, {"runTextKb", 4}, {"elements", 5}});
    std::string seconds, note;
    std::ifstream log{program.folder() / "window.log"};
    std::getline(log >> seconds >> std::ws, note);
    EXPECT_EQ(note, "memory 1 MB of 2 MB, 3 runs (4 KB of run text), 5 page elements");
}

}  // namespace
}  // namespace app
