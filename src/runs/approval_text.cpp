#include "runs/approval_text.h"

#include <fmt/format.h>

#include "accounts/methods.h"
#include "base/text.h"
#include "store/rights.h"
#include "store/task_members.h"

namespace runs {

namespace {

std::string describe_permissions(const Json& task) {
    const store::Rights rights = store::rights_of_run(task);
    if (!store::may_change_files(rights))
        return "Send bounded conversation context and execute a read-only provider task";

    std::string folder{base::text(task, store::task::work_folder, "the project folder")};
    if (base::flag(task, "isolated"))
        folder = fmt::format("a copy of {} (you apply the changes after review)", folder);
    if (!store::may_leave_its_folder(rights)) {
        return fmt::format("Let the agent create and edit files in {} (a restore point is taken first)",
                           folder);
    }

    const char* const setup = base::flag(task, store::task::personal_setup)
                                  ? "with your own CLI plugins, skills, connectors and settings"
                                  : "with a clean CLI setup (no personal plugins, hooks or connectors)";
    std::string tools;
    if (const auto off = base::texts(task, store::task::tools_off); !off.empty())
        tools = fmt::format(" Switched off: {}.", base::join(off, ", "));
    if (base::flag(task, store::task::browser)) {
        tools +=
            " The agent can use its browser in the panel next to the chat; sites you signed in to there stay "
            "signed in.";
    }
    if (rights == store::Rights::everything) {
        return fmt::format(
            "Run with full access starting in {}, {}, without per-action confirmations (project restore "
            "point "
            "first).{}",
            folder, setup, tools);
    }
    if (accounts::method_of(base::member(task, store::task::account)).decides == "program") {
        return fmt::format(
            "Work in {}, {}; when a command needs more (the internet, files elsewhere), Codex's automatic "
            "review decides (restore point first).{}",
            folder, setup, tools);
    }
    return fmt::format(
        "Work in {}, {}; every action that needs permission waits for your approval in Tavrel (restore point "
        "first).{}",
        folder, setup, tools);
}

}  // namespace

std::string approval_text(const Json& task) {
    if (base::flag(task, "quick")) {
        return "Quick answer without tools: send the conversation context; the agent cannot open files, run "
               "programs or change anything";
    }
    const bool has_media = base::flag(task, "mediaPreparation");
    return describe_permissions(task) +
           (has_media ? ". It can use the photos and videos of its projects and add new ones" : "");
}

}  // namespace runs
