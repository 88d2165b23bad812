#include "providers/claude/claude.h"

namespace providers {

AgentProgram claude_program() {
    return {.method = *accounts::find_method("claude-code"),
            .home = platform::claude_home,
            .economy_model = [](const Json&) { return std::string{"haiku"}; },
            .status = {"auth", "status"},
            .sign_in = {"auth", "login"},
            .tells_identity = true,
            .bring_sign_in = bring_claude_sign_in,
            .observe = observe_claude,
            .observing = std::chrono::minutes{4},
            .finds_expiry = true,
            .fetch_newer = [](const auto& folder, const auto& stop) { fetch_claude_release(folder, stop); },
            .efforts = {"low", "medium", "high", "xhigh", "max", "max"},
            .session_folder = "projects",
            .names_sessions = true,
            .forget_beside = remove_claude_job,
            .takes_messages = true,
            .most_browser_steps = 35,
            .prompt_file_option = "--exclude-dynamic-system-prompt-sections",
            .add_arguments = add_claude_arguments,
            .ask_less = ask_less_of_claude,
            .read_event = read_claude_event,
            .heartbeat = "keep_alive",
            .steps_rule =
                " For a request of several steps keep a short step list with your built-in TodoWrite "
                "tool, or with the show_steps tool where you have none, and tick the steps off as you go; "
                "the chat shows it as a checklist. It is not the shared Tasks (update_todo) or the user's "
                "Plans.",
            .setup_note = claude_setup_note,
            .choose_plugins = choose_claude_plugins,
            .ask_once = claude_question,
            .answer_in = claude_answer};
}

}  // namespace providers
