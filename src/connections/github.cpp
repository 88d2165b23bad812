#include "connections/github.h"

#include "accounts/record.h"
#include "base/failure.h"
#include "base/files.h"
#include "base/text.h"
#include "connections/request_checks.h"
#include "connections/scope.h"
#include "platform/child.h"
#include "platform/login_shell.h"

namespace connections {

namespace {

using Clock = std::chrono::steady_clock;

platform::Environment environment_without_tokens() {
    platform::Environment environment = platform::user_environment();
    for (const char* const name :
         {"GH_TOKEN", "GITHUB_TOKEN", "GH_ENTERPRISE_TOKEN", "GITHUB_ENTERPRISE_TOKEN", "GH_DEBUG"})
        environment.erase(name);
    environment["GH_PROMPT_DISABLED"] = "1";
    return environment;
}

// Returns the program's output. Its error messages are never shown, because they may contain credentials.
std::string require_output(const platform::Outcome& outcome) {
    switch (outcome.end_reason) {
        case platform::Outcome::output_too_long:
            throw Failure{"GitHub response exceeds 2 MiB limit"};
        case platform::Outcome::timed_out:
            throw Failure{"GitHub request timed out; no credentials were copied", no_response};
        case platform::Outcome::stopped:
            throw Failure{"GitHub process failed", no_response};
        case platform::Outcome::exited:
            break;
    }
    if (outcome.status != 0) {
        throw Failure{
            "GitHub GET failed. Check the active official gh login and repository access. No raw "
            "credential-bearing diagnostics are displayed."};
    }
    return outcome.output;
}

bool is_login(const Json& value) {
    const std::size_t length = value.is_string() ? value.get_ref<const std::string&>().size() : 0;
    return length > 0 && length < 100;
}

bool is_repository_name(std::string_view name) {
    try {
        normalize_repository_name(name);
        return true;
    } catch (const Failure&) {
        return false;
    }
}

Scope load_scope(store::Workspace& workspace, const Json& payload) {
    const auto db = workspace.lock();
    return check_connection_scope(*db, payload);
}

}  // namespace

GitHub::GitHub(const std::filesystem::path& profile, std::stop_token stop, std::chrono::milliseconds timeout)
    : folder_(profile / "connection-runs"), deadline_(Clock::now() + timeout), stop_(std::move(stop)) {}

Json GitHub::run_github_cli_get(std::string_view program, const std::string& path) const {
    base::or_fail("Cannot prepare connection client", [&] { base::make_private_folder(folder_); });
    const std::string found = resolve_github_cli_executable(program).string();
    const platform::Program request{.arguments = {found, "api", "--hostname", "github.com", "--method", "GET",
                                                  path, "--header", "Accept: application/vnd.github+json"},
                                    .folder = folder_,
                                    .environment = environment_without_tokens()};
    const auto remaining = std::chrono::duration_cast<std::chrono::milliseconds>(deadline_ - Clock::now());
    const auto outcome = base::or_fail("Cannot launch official GitHub CLI", [&] {
        return platform::run_program(
            request, {},
            {.timeout = std::max(remaining, std::chrono::milliseconds{0}), .output = 2 << 20, .stop = stop_});
    });
    auto answer = base::parse_json(require_output(outcome));
    if (!answer) throw Failure{"GitHub returned an unsupported response"};
    return std::move(*answer);
}

Json GitHub::check_github_identity(std::string_view program) const {
    const Json user = run_github_cli_get(program, "user");
    const Json& login = base::member(user, "login");
    const Json& id = base::member(user, "id");
    if (!is_login(login)) throw Failure{"GitHub did not report an identity"};
    if (!id.is_number_unsigned()) throw Failure{"GitHub did not report an identity id"};
    return {{"id", id}, {"login", login}};
}

Json list_repositories(const GitHub& github, std::string_view program) {
    const Json listed = github.run_github_cli_get(program, "user/repos?per_page=100&sort=updated");
    Json names = Json::array();
    if (!listed.is_array()) return names;
    for (const Json& repository : listed) {
        const std::string_view name = base::text(repository, "full_name");
        if (is_repository_name(name)) names.push_back(name);
    }
    return names;
}

Json build_github_connect_preview(store::Workspace& workspace, const GitHub& github, const Json& payload) {
    if (!base::flag(payload, "confirmed"))
        throw Failure{"Confirm the selected GitHub identity/repository check first"};
    const Scope scope = load_scope(workspace, payload);
    const auto chosen = base::optional_text(payload, "repository");
    if (!chosen) throw Failure{"Choose repository"};
    const std::string name = normalize_repository_name(*chosen);
    const std::string program = resolve_github_cli_executable(base::text(payload, "executable")).string();
    const Json identity = github.check_github_identity(program);
    const Json repository = github.run_github_cli_get(program, "repos/" + name);
    if (base::lower(base::text(repository, "full_name")) != name)
        throw Failure{"GitHub repository identity did not match the selected repository"};
    const Json& id = base::member(repository, "id");
    if (!id.is_number_unsigned()) throw Failure{"GitHub did not identify this repository"};

    Json preview{{"repository", name},
                 {"repositoryId", id},
                 {"executable", program},
                 {"githubIdentity", identity},
                 {"accountId", base::member(*scope.account, "id")},
                 {"identity", accounts::configuration_of(*scope.account)},
                 {"agentId", scope.agent},
                 {"projectId", scope.project},
                 {"private", base::member(repository, "private")},
                 {"permissions",
                  "GET only: repository summary, up to 20 open issues, or a selected text file. Existing gh "
                  "credentials may have broader scopes; Tavrel does not use writes."},
                 {"source", "Official GitHub CLI; existing login, no token import"}};
    preview["digest"] = digest_json_value(preview);
    return preview;
}

}  // namespace connections
