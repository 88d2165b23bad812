#pragma once

#include <cstddef>
#include <functional>
#include <string>
#include <string_view>
#include <tavrel_version.h>
#include <vector>

#include "base/json.h"

namespace tools {

// How one tool server differs from the others.
struct ServerProfile {
    std::string_view name;
    std::string_view version;
    std::size_t read_limit;  // bytes taken at once for one request line, its line feed included
    enum LongLine { read_on_in_pieces, end_server } long_line = read_on_in_pieces;
    enum Protocol { of_client, as_sent, fixed } protocol = of_client;  // as_sent: null where none is
    bool lists_prompts_and_resources = false;
    const char* unsupported = "Unsupported method";
    bool unsupported_is_a_result = false;  // told as a failing tool result, not as an error of the protocol
    const char* unknown_tool = "Unknown tool";  // null: answered like an unsupported method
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
// Its version is that of the guides, which whoever serves them puts in.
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
    Json descriptor;  // name, description, inputSchema and what else the client is told
    // Gives the tool's text, or an object that is the whole result. Its Failure is told to the agent as a
    // failing result. The arguments are null when the call has none.
    std::function<Json(const Json& arguments)> run;
    bool is_long = false;   // may answer with more text than Claude Code takes unasked
    bool is_listed = true;  // else it is known, and says when called why it cannot help
};

// The descriptor of a tool that takes these arguments and no others.
Json describe(const char* name, const char* description, Json properties, const Json& required = {},
              bool only_reads = true);

// Of a list of such descriptors, for as long as that lives.
std::vector<const char*> names_of(const Json& descriptors LIFETIME_BOUND);

// The result of a tool call that holds one text.
Json text_result(std::string_view text, bool is_error = false);
Json plain_text(std::string_view text);  // the same, where clients expect not a word on failure

// Answers requests on standard input until it ends. Fails with "MCP input failed", "MCP request too large" or
// "MCP output failed".
void serve(const ServerProfile& profile, const std::vector<Tool>& tools);

}  // namespace tools
