// Tool servers that the user adds, and what a faulty one can do.
#include <gmock/gmock.h>

#include "base/text.h"
#include "platform/folders.h"
#include "store/failure_of.h"
#include "store/test_workspace.h"
#include "tools/user_servers/servers.h"

using namespace testing;

namespace {

class UserServers : public Test {
  protected:
    // Returns the settings of a server that runs this shell script.
    Json server(const std::string& script) {
        const auto file = folder.path / "server.sh";
        base::write_file(file, script);
        return {{"command", "sh"}, {"args", {file.string()}}, {"env", {{"GREETING", "hello"}}}};
    }
    std::string failure(const std::string& script) {
        return failure_of([&] { user_servers::test_server(server(script)); });
    }
    TestFolder folder;
};

const std::string greet = R"(read -r line
echo '{"id":1,"result":{"serverInfo":{"name":"notes"}}}'
)";

TEST_F(UserServers, ListTheirTools) {
    std::string tools;
    for (int i = 0; i < 150; ++i)
        tools += std::string{i ? "," : ""} + R"({"name":"tool)" + std::to_string(i) + "\"}";
    const Json report = user_servers::test_server(server(R"(read -r line
echo "starting, $GREETING"
echo '{"method":"notifications/message"}'
echo '{"id":"1","result":{}}'
echo '{"id":1,"result":{"serverInfo":{"name":"notes"}}}'
read -r line; read -r line
echo '{"id":2,"result":{"tools":[)" + tools + "]}}'\nsleep 100\n"));
    EXPECT_EQ(report["server"]["name"], "notes");
    EXPECT_EQ(report["tools"].size(), 100);
    EXPECT_EQ(report["tools"][0], (Json{{"name", "tool0"}, {"description", ""}}));
}

TEST_F(UserServers, ReportWhyTheyFailed) {
    EXPECT_EQ(failure("echo no key >&2; echo set TOKEN >&2"),
              "The server did not answer; it may need setting up first. The server said: no key · set TOKEN");
    EXPECT_EQ(failure(R"(read -r line; echo '{"id":1,"error":{"code":3}}')"),
              "The server refused to start: unknown error");
    EXPECT_EQ(failure(greet + R"(read -r a; read -r b; echo '{"id":2,"result":{"tools":[{"name":""}]}}')"),
              "The server returned an invalid tool name");
    EXPECT_EQ(failure_of([&] {
                  user_servers::test_server({{"command", "no-such-program"}});
              }),
              "Cannot start no-such-program; check that it is installed");
}

TEST_F(UserServers, AreStoppedIfTheirOutputIsEndless) {
    EXPECT_THAT(failure("yes | head -c 200000 >&2; yes >&2 & head -c 3000000 /dev/zero | tr '\\0' x"),
                StartsWith("The server did not answer; it may need setting up first. The server said: y"));
}

TEST_F(UserServers, AreOfferedToTheAssignedAgents) {
    const Json row = {{"servers",
                       {{{"command", "a"}, {"enabled", true}, {"agents", "all"}},
                        {{"command", "b"}, {"enabled", true}, {"agents", {"ada"}}},
                        {{"command", "c"}, {"enabled", "true"}, {"agents", "all"}},
                        {{"command", "d"}, {"enabled", true}, {"agents", "all"}, {"args", {1}}},
                        {{"command", "e"}, {"enabled", true}, {"agents", "all"}, {"env", {{"A-B", "x"}}}},
                        {{"command", std::string(400, 'f')}, {"enabled", true}, {"agents", "all"}}}}};
    EXPECT_EQ(user_servers::servers_for(row, "ada").size(), 2);
    EXPECT_EQ(user_servers::servers_for(row, "Ada").size(), 1);
}

TEST_F(UserServers, MayBeginWithATildeForTheHomeFolder) {
    const std::string home = platform::home_folder().string();
    const Json row = {{"servers",
                       {{{"command", "~/bin/notes"},
                         {"args", {"~/notes", "~other", "a~/b"}},
                         {"enabled", true},
                         {"agents", "all"}}}}};
    const Json server = user_servers::servers_for(row, "ada").at(0);
    EXPECT_EQ(server["command"], home + "/bin/notes");
    EXPECT_EQ(server["args"], Json({home + "/notes", "~other", "a~/b"}));
}

}  // namespace
