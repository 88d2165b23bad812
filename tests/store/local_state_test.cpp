#include "store/local_state.h"

#include <gmock/gmock.h>

#include "failure_of.h"
#include "platform/seal.h"
#include "test_workspace.h"

using namespace store;

namespace {

TEST(LocalState, AcceptsOnlyKnownKeysWithValidValues) {
    TestWorkspace test;
    LocalState state{test.folder.path / "quarn-v1.sqlite3"};
    struct {
        const char* key;
        std::string value;
        const char* message;
    } const cases[] = {
        {"lang", "pt", ""},
        {"lang", "EN", "Invalid language"},
        {"topBarPins", "", ""},
        {"topBarPins", "chat,team", ""},
        {"topBarPins", "Chat", "Invalid top bar preference"},
        {"topBarPins", std::string(201, 'a'), "Invalid top bar preference"},
        {"seenVersion", "1.2.3-beta.1", ""},
        {"seenVersion", "1.2", "Invalid version"},
        {"seenVersion", "1.2.3-beta.1234567890", "Invalid version"},
        {"chatDrafts", R"({"version":1,"value":null})", ""},
        {"chatDrafts", R"({"version":2,"value":null})", "Unsupported state version"},
        {"chatDrafts", "draft", "Invalid state JSON"},
        {"chatDrafts", std::string((8 << 20) + 1, ' '), "Unsupported local data entry"},
        {"other", "1", "Unsupported local data entry"},
    };
    for (const auto& [key, value, message] : cases)
        EXPECT_EQ(failure_of([&] { state.save(key, value); }), message) << key << ' ' << value.substr(0, 50);
    const std::map<std::string, std::string> kept = {{"chatDrafts", R"({"version":1,"value":null})"},
                                                     {"lang", "pt"},
                                                     {"seenVersion", "1.2.3-beta.1"},
                                                     {"topBarPins", "chat,team"}};
    EXPECT_EQ(state.load(), kept);
}

TEST(LocalState, KeepsWhatANewerVersionSaved) {
    TestWorkspace test;
    const auto file = test.folder.path / "quarn-v1.sqlite3";
    LocalState state{file};
    Connection writer{file, Connection::read_write};
    const auto write = [&](const char* key, const char* value) {
        writer.run("INSERT OR REPLACE INTO state VALUES(?1,?2)", key, Blob{platform::seal(value)});
    };
    write("chatDrafts", R"({"version":3})");
    write("theme", "neon");
    write("unknown", "x");
    EXPECT_TRUE(state.load().empty());
    EXPECT_EQ(failure_of([&] { state.save("chatDrafts", R"({"version":1,"value":1})"); }),
              "This preference was saved by a newer Tavrel version; its data was kept");
    write("look", "neon");
    EXPECT_EQ(failure_of([&] { state.load(); }), "Invalid look");

    writer.run_script("PRAGMA user_version=2");
    EXPECT_EQ(failure_of([&] { LocalState{file}; }), "Database is from a newer Tavrel version");
}

TEST(LocalState, IsRestoredWholeOrNotAtAll) {
    TestWorkspace test;
    LocalState state{test.folder.path / "quarn-v1.sqlite3"};
    state.save("lang", "cs");
    state.save("chatDrafts", R"({"version":1,"value":null})");
    EXPECT_EQ(state.restore({{"lang", "de"}, {"look", "neon"}, {"theme", 1}}),
              (std::vector<std::string>{"look", "theme"}));
    EXPECT_EQ(state.load().at("lang"), "cs");
    EXPECT_TRUE(state.restore({{"lang", "de"}}).empty());
    EXPECT_EQ(state.load(), (std::map<std::string, std::string>{{"lang", "de"}}));
}

}  // namespace
