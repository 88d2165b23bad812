#include "app/modes.h"

#include <algorithm>
#include <array>
#include <cstdio>
#include <tavrel_version.h>

#include "app/window/window.h"
#include "base/failure.h"
#include "base/text.h"
#include "mail/server.h"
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
     [](const Arguments& own) {
         mail::serve(own[0], base::valid_utf8(own[1]), own.size() > 2 ? own[2] : "");
     }},
    {"--files-mcp", 1, "Usage: --files-mcp <folder>",
     [](const Arguments& own) { tools::serve_attached_files(own[0], own.size() > 1 ? own[1] : ""); }},
    {"--vision-mcp", 1, "Missing board tools folder", [](const Arguments& own) { vision::serve(own[0]); }},
    {"--agents-mcp", 1, "Usage: --agents-mcp <folder>",
     [](const Arguments& own) { agent_tools::serve(own[0]); }},
    {"--history-mcp", 2, "Usage: --history-mcp <workspace.sqlite3> <project id or *>",
     [](const Arguments& own) {
         const auto further = [&](std::size_t i) { return own.size() > i ? base::valid_utf8(own[i]) : ""; };
         history::serve(own[0], {further(1), further(2)});
     }},
    {"--approval-mcp", 2, "Usage: --approval-mcp <data dir> <run id>",
     [](const Arguments& own) { tools::serve_approvals(own[0], own[1]); }},
    {"--projects-mcp", 3, "Usage: --projects-mcp <base> <allowed|names> <target or ->",
     [](const Arguments& own) {
         source::OpenedFolders opened{own[0], own[1], own[2]};
         if (own.size() > 3) opened.claude_home = own[3];
         source::serve_projects(opened);
     }},
    {"--work-folder-mcp", 1, "Usage: --work-folder-mcp <work folder>",
     [](const Arguments& own) {
         source::serve_work_folder(own[0], own.size() > 1 ? own[1] : "", own.size() > 2 ? own[2] : "");
     }},
    {"--tavrel-skills-mcp", 0, "", [](const Arguments&) { skills::serve_library(); }},
    {"--work-programs-mcp", 1, "Missing sandbox policy",
     [](const Arguments& own) { programs::serve(own[0]); }},
    {"--promotion-media-mcp", 2, "Missing managed media scope",
     [](const Arguments& own) { media_tools::serve(own[0], base::valid_utf8(own[1])); }},
    {"--reviewed-skill-reader", 1, "Missing skill workspace",
     [](const Arguments& own) { skills::serve_references(own[0]); }},
    // An update tests its new version with this mode before it replaces the old one.
    {"--trial-start", 0, "",
     [](const Arguments&) {
         window::try_libraries();
         std::puts(platform::version);
     }},
    {"--marketing-playbook-mcp", 0, "", [](const Arguments&) { marketing::serve(); }},
});

}  // namespace

const Mode* find_mode(const Arguments& arguments) {
    if (arguments.empty()) return nullptr;
    const auto fits = [&](const Mode& mode) { return mode.name == arguments.front(); };
    const auto found = std::find_if(modes.begin(), modes.end(), fits);
    return found == modes.end() ? nullptr : &*found;
}

int run_mode(const Mode& mode, const Arguments& arguments) {
    try {
        const Arguments own{arguments.begin() + 1, arguments.end()};
        if (own.size() < mode.least_arguments) throw Failure{mode.too_few};
        mode.run(own);
        return 0;
    } catch (const Failure& failure) {
        const bool told = std::fprintf(stderr, "%s\n", failure.what()) >= 0 && std::fflush(stderr) == 0;
        return told ? 1 : 101;
    }
}

}  // namespace app
