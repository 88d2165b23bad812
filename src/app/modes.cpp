#include "app/modes.h"

#include <algorithm>
#include <array>
#include <cstdio>
#include <tavrel_version.h>

#include "app/window/window.h"
#include "base/failure.h"
#include "base/text.h"
#include "mail/tool_server.h"
#include "programs/server.h"
#include "promotion/kit/server.h"
#include "promotion/tools/server.h"
#include "skills/servers.h"
#include "tools/agents/server.h"
#include "tools/approvals.h"
#include "tools/attached_files.h"
#include "tools/history/history.h"
#include "tools/source/servers.h"
#include "vision/server.h"

namespace app {

namespace {

using Arguments = std::vector<std::string>;

constexpr auto modes = std::to_array<Mode>({
    {"--mail-mcp", 2, "Usage: --mail-mcp <workspace.sqlite3> <channel id>",
     [](const Arguments& args) {
         mail::run_tool_server(args[0], base::valid_utf8(args[1]), args.size() > 2 ? args[2] : "");
     }},
    {"--files-mcp", 1, "Usage: --files-mcp <folder>",
     [](const Arguments& args) { tools::serve_attached_files(args[0], args.size() > 1 ? args[1] : ""); }},
    {"--vision-mcp", 1, "Missing board tools folder", [](const Arguments& args) { vision::serve(args[0]); }},
    {"--agents-mcp", 1, "Usage: --agents-mcp <folder>",
     [](const Arguments& args) { agent_tools::serve(args[0]); }},
    {"--history-mcp", 2, "Usage: --history-mcp <workspace.sqlite3> <project id or *>",
     [](const Arguments& args) {
         const auto text_at = [&](std::size_t i) { return args.size() > i ? base::valid_utf8(args[i]) : ""; };
         history::serve(args[0], {text_at(1), text_at(2)});
     }},
    {"--approval-mcp", 2, "Usage: --approval-mcp <data dir> <run id>",
     [](const Arguments& args) { tools::serve_approvals(args[0], args[1]); }},
    {"--projects-mcp", 3, "Usage: --projects-mcp <base> <allowed|names> <target or ->",
     [](const Arguments& args) {
         source::SharedFolders opened{args[0], args[1], args[2]};
         if (args.size() > 3) opened.claude_home = args[3];
         source::serve_projects(opened);
     }},
    {"--work-folder-mcp", 1, "Usage: --work-folder-mcp <work folder>",
     [](const Arguments& args) {
         source::serve_work_folder(args[0], args.size() > 1 ? args[1] : "", args.size() > 2 ? args[2] : "");
     }},
    {"--tavrel-skills-mcp", 0, "", [](const Arguments&) { skills::serve_library(); }},
    {"--work-programs-mcp", 1, "Missing sandbox policy",
     [](const Arguments& args) { programs::serve(args[0]); }},
    {"--promotion-media-mcp", 2, "Missing managed media scope",
     [](const Arguments& args) { media_tools::serve(args[0], base::valid_utf8(args[1])); }},
    {"--reviewed-skill-reader", 1, "Missing skill workspace",
     [](const Arguments& args) { skills::serve_references(args[0]); }},
    // An update tests its new version with this mode before it replaces the old one.
    {"--trial-start", 0, "",
     [](const Arguments&) {
         window::check_libraries();
         std::puts(platform::version);
     }},
    {"--marketing-playbook-mcp", 0, "", [](const Arguments&) { marketing::serve(); }},
});

}  // namespace

const Mode* find_mode(const Arguments& arguments) {
    if (arguments.empty()) return nullptr;
    const auto matches = [&](const Mode& mode) { return mode.name == arguments.front(); };
    const auto found = std::find_if(modes.begin(), modes.end(), matches);
    return found == modes.end() ? nullptr : &*found;
}

int run_mode(const Mode& mode, const Arguments& arguments) {
    try {
        const Arguments args{arguments.begin() + 1, arguments.end()};
        if (args.size() < mode.min_arguments) throw Failure{mode.usage_error};
        mode.run(args);
        return 0;
    } catch (const Failure& failure) {
        const bool printed = std::fprintf(stderr, "%s\n", failure.what()) >= 0 && std::fflush(stderr) == 0;
        return printed ? 1 : 101;
    }
}

}  // namespace app
