#pragma once

#include <cstddef>
#include <functional>
#include <string>
#include <string_view>
#include <tavrel_version.h>
#include <vector>

#include "base/json.h"

namespace tools {

// Properties in which the tool servers differ.
struct ServerProfile {
    std::string_view name;
    std::string_view version;
    std::size_t read_limit;  // bytes of a request line that are read at once, including the line feed
    enum LongLine { split_line, end_server } long_line = split_line;
    // Protocol version in the answer to "initialize": that of the client or, with `fixed`, always the oldest.
    // If the client sends none, `of_client` answers with the oldest one and `as_sent` with null.
    enum Protocol { of_client, as_sent, fixed } protocol = of_client;
    bool lists_prompts_and_resources = false;
    const char* unsupported = "Unsupported method";
    bool unsupported_is_a_result = false;       // reported as a failed tool result, not as a protocol error
    const char* unknown_tool = "Unknown tool";  // null: same answer as for an unsupported method
};

inline constexpr ServerProfile projects_server{"tavrel-projects", "1.0.0", 65'537};
inline constexpr ServerProfile work_folder_server = projects_server;
inline constexpr ServerProfile files_server{"tavrel-files", "1.0", 65'537};
inline constexpr ServerProfile agents_server{"tavrel-agents", "1.0", 1'048'576};
inline constexpr ServerProfile history_server{"tavrel-history", "1.0.0", 65'537};
inline constexpr ServerProfile mail_server{"tavrel-mail", "1.0.0", 65'537};
inline constexpr ServerProfile approval_server{
    .name = "tavrel-approvals", .version = "1.0.0", .read_limit = 1'048'577, .unknown_tool = nullptr};
inline constexpr ServerProfile work_programs_server{.name = "tavrel-work-programs",
                                                    .version = "1.0.0",
                                                    .read_limit = 262'145,
                                                    .long_line = ServerProfile::end_server,
                                                    .protocol = ServerProfile::as_sent,
                                                    .unknown_tool = nullptr};
inline constexpr ServerProfile vision_server{.name = "tavrel-vision",
                                             .version = platform::version,
                                             .read_limit = 65'537,
                                             .long_line = ServerProfile::end_server,
                                             .protocol = ServerProfile::fixed,
                                             .lists_prompts_and_resources = true,
                                             .unsupported = "Unknown method"};
inline constexpr ServerProfile skills_server{.name = "tavrel-skills",
                                             .version = platform::version,
                                             .read_limit = 8'193,
                                             .long_line = ServerProfile::end_server,
                                             .protocol = ServerProfile::fixed,
                                             .lists_prompts_and_resources = true,
                                             .unsupported = "Unknown method",
                                             .unknown_tool = nullptr};
// The version is that of the guides. It is set where they are served.
inline constexpr ServerProfile marketing_playbook_server{.name = "tavrel-marketing-playbook",
                                                         .version = {},
                                                         .read_limit = 8'193,
                                                         .long_line = ServerProfile::end_server,
                                                         .protocol = ServerProfile::fixed,
                                                         .lists_prompts_and_resources = true,
                                                         .unsupported = "Unknown marketing playbook method",
                                                         .unknown_tool = nullptr};
inline constexpr ServerProfile reviewed_skill_server{.name = "tavrel-reviewed-skill-reader",
                                                     .version = "1.0.0",
                                                     .read_limit = 65'537,
                                                     .long_line = ServerProfile::end_server,
                                                     .protocol = ServerProfile::fixed,
                                                     .unknown_tool = nullptr};
inline constexpr ServerProfile media_server{.name = "tavrel-managed-media",
                                            .version = "1.0.0",
                                            .read_limit = 16'385,
                                            .long_line = ServerProfile::end_server,
                                            .protocol = ServerProfile::fixed,
                                            .unsupported = "Unknown managed media method",
                                            .unsupported_is_a_result = true,
                                            .unknown_tool = "Unknown managed media tool"};

struct Tool {
    Json descriptor;  // name, description, inputSchema and other data for the client
    // Returns the tool's text, or an object that is the whole result. A failure is reported to the agent as a
    // failed result. `arguments` is null if the call has none.
    std::function<Json(const Json& arguments)> run;
    bool is_long = false;   // may exceed the result size that Claude Code accepts by default
    bool is_listed = true;  // false: omitted from the tool list, but can be called
};

// Returns the descriptor of a tool that accepts only these arguments.
Json describe(const char* name, const char* description, Json properties, const Json& required = {},
              bool only_reads = true);

// Returns the names in a list of descriptors. Valid as long as the list.
std::vector<const char*> names_of(const Json& descriptors LIFETIME_BOUND);

// Returns a tool result that contains one text.
Json text_result(std::string_view text, bool is_error = false);
Json plain_text(std::string_view text);  // without `isError`, for clients that don't expect it

// Answers requests on standard input until it ends. Fails with "MCP input failed", "MCP request too large" or
// "MCP output failed".
void serve(const ServerProfile& profile, const std::vector<Tool>& tools);

}  // namespace tools
