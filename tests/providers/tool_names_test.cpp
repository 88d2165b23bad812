#include "providers/tool_names.h"

#include <gtest/gtest.h>

TEST(ToolNames, AreListedForEachServer) {
    const std::vector<std::string> mail{"mcp__tavrel_mail__save_draft", "mcp__tavrel_mail__list_mail",
                                        "mcp__tavrel_mail__read_mail", "mcp__tavrel_mail__search_mail",
                                        "mcp__user_docs"};
    EXPECT_EQ(providers::list_tool_names({"tavrel_mail", "other", "user_docs"}, false), mail);
    EXPECT_EQ(providers::list_tool_names({"tavrel_projects"}, false).size(), 5u);
    EXPECT_EQ(providers::list_tool_names({"tavrel_projects"}, true).size(), 4u);
}
