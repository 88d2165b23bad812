#include "accounts/models.h"
#include "base/text.h"
#include "providers/codex/codex.h"

namespace providers {

namespace {

using Path = std::filesystem::path;

#ifdef __aarch64__
constexpr const char* package_name = "codex-linux-arm64";
constexpr const char* target = "aarch64-unknown-linux-musl";
#else
constexpr const char* package_name = "codex-linux-x64";
constexpr const char* target = "x86_64-unknown-linux-musl";
#endif

// Returns the actual program behind npm's `codex`, a script that starts Node.js only to start a program from
// a package beside it.
Path without_wrapper(const Path& path) {
    std::error_code error;
    const Path script = std::filesystem::canonical(path, error);
    if (error || script.filename() != "codex.js") return path;
    const Path package = script.parent_path().parent_path();
    for (const Path& root : {package / "node_modules" / "@openai" / package_name,
                             package.parent_path() / package_name, package}) {
        for (const char* const folder : {"bin", "codex"}) {
            const Path program = root / "vendor" / target / folder / "codex";
            if (is_program(program)) return program;
        }
    }
    return path;
}

bool is_inside_application(const Path& program) {
    std::vector<std::string> parts;
    for (const Path& part : program)
        parts.push_back(base::ascii_lower(part.string()));
    const std::size_t count = parts.size();
    return count >= 5 && parts[count - 5] == "openai" && parts[count - 4] == "codex" &&
           parts[count - 3] == "bin";
}

}  // namespace

AgentProgram codex_program() {
    return {.method = *accounts::find_method("codex"),
            .home = platform::codex_home,
            .economy_model = accounts::newest_small_model,
            .status = {"login", "status"},
            .sign_in = {"login", "--device-auth"},
            .reports_identity = false,
            .needs_sign_in = codex_needs_sign_in,
            .add_sign_in = add_codex_sign_in,
            .observe = observe_codex,
            .finds_expiry = true,
            .efforts = {"low", "medium", "high", "xhigh", "xhigh", "xhigh"},
            .session_folder = "sessions",
            .session_files = store::SessionKind::codex,
            .delete_session_data = delete_codex_threads,
            .needs_single_text = true,
            .generates_images = true,
            .leftover_folders = {".agents", ".aws", ".codex", ".git"},
            .needs_file_tools = true,
            .add_arguments = add_codex_arguments,
            .prepare_retry = prepare_codex_retry,
            .is_transient_failure = is_codex_sandbox_race,
            .read_event = read_codex_event,
            .convert_session_usage = convert_codex_usage,
            .steps_instructions =
                " For a request of several steps keep a short step list with the show_steps tool: send the "
                "whole list once at the start, then update it only when a step is done and only in the "
                "same step as another tool call, never as a step of its own; the chat shows it as a "
                "checklist. It is not the shared Tasks (update_todo) or the user's Plans.",
            .setup_note = missing_codex_setup_note,
            .choose_plugins = choose_codex_plugins,
            .one_shot_arguments = codex_one_shot_arguments,
            .parse_one_shot_answer = parse_codex_answer,
            .without_wrapper = without_wrapper,
            .is_inside_application = is_inside_application};
}

}  // namespace providers
