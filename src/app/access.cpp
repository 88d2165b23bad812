#include "app/access.h"

#include <algorithm>
#include <array>

#include "app/assets/assets.h"

namespace app {

namespace {

// In byte order. Whatever is not named here is closed to the pages.
constexpr auto allowed = std::to_array<std::string_view>({
    "adopt_local_work",
    "answer_tool_request",
    "app_lock",
    "app_version",
    "begin_import",
    "browser_action",
    "browser_downloads",
    "browser_pane",
    "calendar_preview",
    "cancel_import",
    "cancel_run",
    "check_account",
    "choose_file",
    "choose_files",
    "choose_import_files",
    "connection_action",
    "contacts_action",
    "context_action",
    "create_run",
    "dashboard_feeds",
    "db_health",
    "decide_run",
    "dev_tools",
    "draft",
    "environment_action",
    "export_conversation",
    "file_cards",
    "files_action",
    "finish_import",
    "generated_image",
    "has_graphics_card",
    "ideas_action",
    "image_preview",
    "image_to_convert",
    "import_account",
    "import_chat_files",
    "inspect_attachments",
    "inspect_environment",
    "inspect_import_files",
    "install_plugin",
    "journal_action",
    "load_state",
    "local_catalog",
    "local_tools_action",
    "local_work",
    "login_account",
    "login_action",
    "mcp_test",
    "merge_run",
    "mobile_action",
    "news_action",
    "note_window_memory",
    "notification_target",
    "open_link",
    "open_local",
    "open_web_link",
    "pending_feedback",
    "personal_plugins",
    "plan_action",
    "plugin:event|emit",
    "plugin:event|emit_to",
    "plugin:event|listen",
    "plugin:event|unlisten",
    "plugin:window|close",
    "plugin:window|destroy",
    "portable_backup",
    "project_card_action",
    "promotion_account_action",
    "promotion_media_action",
    "publish_action",
    "recording_action",
    "refresh_account_metadata",
    "reveal_attachment",
    "reveal_file",
    "revert_run",
    "save_api_key",
    "save_entry",
    "save_pasted_image",
    "save_pasted_text",
    "schedule_action",
    "schedule_proposal_action",
    "send_feedback",
    "speech_action",
    "startup_database_status",
    "startup_obstacle",
    "stats_action",
    "storage_space",
    "support_report",
    "svg_preview",
    "team_action",
    "todo_action",
    "tool_requests",
    "update_check",
    "update_install",
    "usage_report",
    "vision_action",
    "work_program_status",
    "workflow_action",
    "workspace_call",
    "workspace_folder_action",
});
static_assert(std::is_sorted(allowed.begin(), allowed.end()));

}  // namespace

bool is_allowed(std::string_view origin, std::string_view window, std::string_view command) {
    if (origin != assets::origin || window != main_window) return false;
    return std::binary_search(allowed.begin(), allowed.end(), command);
}

}  // namespace app
