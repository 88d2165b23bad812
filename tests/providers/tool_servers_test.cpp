#include "providers/tool_servers.h"

#include <gmock/gmock.h>

using testing::ElementsAre;

TEST(ToolServers, ListTheirAllowedTools) {
    const std::vector<providers::ToolServer> servers{
        {"tavrel_projects", {}, {"list_files", "copy_project"}}, {"other", {}}, {"user_docs", {}}};
    EXPECT_THAT(providers::list_tools(servers, false),
                ElementsAre("mcp__tavrel_projects__list_files", "mcp__tavrel_projects__copy_project",
                            "mcp__user_docs"));
    EXPECT_THAT(providers::list_tools(servers, true),
                ElementsAre("mcp__tavrel_projects__list_files", "mcp__user_docs"));
}
