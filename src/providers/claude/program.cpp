#include "providers/claude/claude.h"

namespace providers {

AgentProgram claude_program() {
    return {.method = *accounts::find_method("claude-code"),
            .home = platform::claude_home,
            .economy_model = [](const Json&) { return std::string{"haiku"}; },
            .status = {"auth", "status"},
            .sign_in = {"auth", "login"},
            .reports_identity = true,
            .add_sign_in = add_claude_sign_in,
            .observe = observe_claude,
            .observe_timeout = std::chrono::minutes{4},
            .finds_expiry = true,
            .fetch_newer = [](const auto& folder, const auto& stop) { fetch_claude_release(folder, stop); },
            .efforts = {"low", "medium", "high", "xhigh", "max", "max"},
            .session_folder = "projects",
            .accepts_session_id = true,
            .delete_session_data = remove_claude_job,
            .accepts_messages = true,
            .max_browser_steps = 35,
            .prompt_file_option = "--exclude-dynamic-system-prompt-sections",
            .add_arguments = add_claude_arguments,
            .prepare_retry = prepare_claude_retry,
            .read_event = read_claude_event,
            .heartbeat = "keep_alive",
            .steps_instructions =
                " For a request of several steps keep a short step list with your built-in TodoWrite "
                "tool, or with the show_steps tool where you have none, and tick the steps off as you go; "
                "the chat shows it as a checklist. It is not the shared Tasks (update_todo) or the user's "
                "Plans.",
            .setup_note = claude_setup_note,
            .choose_plugins = choose_claude_plugins,
            .one_shot_arguments = claude_one_shot_arguments,
            .parse_one_shot_answer = parse_claude_answer};
}

}  // namespace providers
