#include "chat/protected_settings.h"

#include "base/failure.h"

namespace chat {

namespace {

// A row belongs to an entry by its id (one that ends with ":" is a prefix) or by its kind. The first entry
// that fits answers.
struct Protected {
    std::string_view id;
    std::string_view kind;
    const char* message;
};

constexpr const char* environment =
    "Use the reviewed environment workflow for skill and instruction bindings";
constexpr const char* working_folder = "Use the working-folder preview and confirmation workflow";
constexpr const char* observation = "Account observations are managed by the official metadata refresh";
constexpr const char* installation =
    "Program installation requires its own reviewed preview and confirmation";
constexpr const char* team = "Team executions require their own scope preview and confirmation";
constexpr const char* workflows = "Use the Workflows screen";
constexpr const char* connection = "Use the reviewed service connection workflow";
constexpr const char* not_yet = "This cannot be set up in this version yet";

constexpr Protected protected_settings[] = {
    {"api-key:", "", "Use the connection form for API keys"},
    {"automatic-backups", "", not_yet},
    {"zelmail-link", "", not_yet},
    {"zelmail-ideas", "", not_yet},
    {"environment-binding:", "environment-binding", environment},
    {"workspace-folder-onboarding", "", working_folder},
    {"workspace-folder", "shared-workspace-folder", working_folder},
    {"account-observation:", "account-observation", observation},
    {"tool-install:", "tool-install", installation},
    {"team-run:", "team-run", team},
    {"account-limit:", "account-limit", "Account limits come from the provider"},
    {"schedule:", "schedule", "Use the schedule workflow"},
    {"workflow:", "workflow", workflows},
    {"workflow-run:", "workflow-run", workflows},
    {"project-card:", "", "Use the project card"},
    {"project-card-proposal:", "", "Use the project card"},
    {"schedule-proposal:", "schedule-proposal", "Use the confirmation card in the chat"},
    {"watch-pages:", "watch-pages", "Watched pages are kept by the app"},
    {"journal:", "", "Use the journal window"},
    {"todos", "", "Use the Tasks window"},
    {"vision-board:", "vision-board", "Use the Vision board window"},
    {"files-root", "", "Use the Files window"},
    {"files-folders", "", "Use the Files window"},
    {"agent-plan:", "agent-plan", "Use the plan window"},
    {"publish-channel:", "publish-channel", "Use the publishing workflow"},
    {"promotion-account:", "promotion-account", "Use the service authorization workflow"},
    {"promotion-media:", "", "Use the media library permission setting"},
    {"agent-folders", "", "Use the folders for agents setting"},
    {"connection-snapshot:", "connection-snapshot", connection},
    {"service-connection:", "service-connection", connection},
    {"connection-preview:", "connection-preview", connection},
};

bool fits(const Protected& entry, std::string_view id, std::string_view kind) {
    if (!entry.kind.empty() && entry.kind == kind) return true;
    return entry.id.ends_with(':') ? id.starts_with(entry.id) : id == entry.id;
}

}  // namespace

void check_setting_is_open(const Json& row) {
    const std::string_view id = base::text(row, "id");
    const std::string_view kind = base::text(row, "kind");
    for (const Protected& entry : protected_settings) {
        if (fits(entry, id, kind)) throw Failure{entry.message};
    }
}

}  // namespace chat
