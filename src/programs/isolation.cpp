#include "programs/isolation.h"

#include <algorithm>
#include <arpa/inet.h>
#include <mutex>
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include "base/failure.h"
#include "base/ids.h"
#include "platform/confined.h"
#include "platform/folders.h"
#include "platform/program_home.h"
#include "programs/find.h"
#include "programs/run.h"

namespace programs {

namespace {

namespace fs = std::filesystem;
using Clock = std::chrono::steady_clock;

constexpr const char* unavailable =
    "Folder programs need the official Codex CLI with working native Windows isolation. Update or install it "
    "in "
    "Connections; no Codex sign-in or model request is needed.";
constexpr std::chrono::seconds result_lifetime{60};
constexpr std::chrono::seconds probe_timeout{15};

// A local server like the user's own services, which confined programs must not reach.
class Listener {
  public:
    Listener() : socket_(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)) {
        sockaddr_in address{};
        address.sin_family = AF_INET;
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        socklen_t size = sizeof address;
        auto* const generic = reinterpret_cast<sockaddr*>(&address);
        if (::bind(socket_.get(), generic, size) != 0 || ::listen(socket_.get(), 1) != 0 ||
            ::getsockname(socket_.get(), generic, &size) != 0)
            throw Failure{"Cannot prepare isolation check"};
        port_ = ntohs(address.sin_port);
    }
    int port() const { return port_; }

  private:
    base::Descriptor socket_;
    int port_ = 0;
};

void probe(const fs::path& profile, const fs::path& bubblewrap) {
    const fs::path folder = profile / "program-probes" / base::new_uuid();
    struct Remove {
        const fs::path& folder;
        ~Remove() {
            std::error_code ignored;
            fs::remove_all(folder, ignored);
        }
    } const remove{folder};
    const fs::path secret = folder / "secret";
    base::or_fail("Cannot prepare isolation check", [&] {
        base::make_private_folder(folder / "work");
        base::make_private_folder(folder / "profile");
        base::write_file(secret, "not for the program");
    });
    const Listener listener;
    const fs::path prober = platform::executable_path().parent_path() / "tavrel-confined-probe";
    Runner confined{
        {real_path(folder / "work"), real_path(folder / "profile"), bubblewrap, {{"probe", {prober, {}}}}}};
    const auto outcome = confined
                             .run({prober.string(), secret.string(), std::to_string(listener.port()),
                                   std::to_string(::getpid())},
                                  {.timeout = probe_timeout})
                             .outcome;
    if (outcome.end_reason != platform::Outcome::exited)
        throw Failure{std::string{unavailable} + " The local isolation check failed or timed out."};
    if (outcome.status != 0) throw Failure{unavailable};
}

// Programs that a project's check command may begin with even if the agent's settings don't list them.
constexpr std::string_view common_programs[] = {"npm", "npx", "git", "node", "python", "python3", "blender"};

struct CheckResult {
    fs::path bubblewrap;
    std::uintmax_t size = 0;
    fs::file_time_type changed;
    Clock::time_point at;
    std::string failure;  // empty if confinement works

    bool has_same_program(const CheckResult& other) const {
        return bubblewrap == other.bubblewrap && size == other.size && changed == other.changed;
    }
};

// Returns the sign-in files of agent programs that are in the work folder, or would be created there. That is
// the case if the user works in their home folder.
std::vector<std::string> sign_ins_in(const fs::path& work_folder) {
    std::vector<std::string> found;
    for (const platform::ProgramHome& home : platform::program_homes) {
        std::error_code error;
        const fs::path file = fs::weakly_canonical(home.folder() / home.sign_in_file, error);
        // Neither the file nor its folder has to exist yet.
        if (!error && file.native().starts_with(work_folder.native() + '/')) found.push_back(file);
    }
    return found;
}

}  // namespace

fs::path check_isolation(const fs::path& profile) {
    static std::mutex mutex;
    static std::optional<CheckResult> last;

    const auto found = platform::find_program("bwrap");
    if (!found) throw Failure{unavailable};
    CheckResult now{.bubblewrap = real_path(*found)};
    base::or_fail(unavailable, [&] {
        now.size = fs::file_size(now.bubblewrap);
        now.changed = fs::last_write_time(now.bubblewrap);
    });
    const std::lock_guard lock{mutex};  // concurrent callers wait for this result
    if (!last || !last->has_same_program(now) || Clock::now() - last->at > result_lifetime) {
        try {
            probe(profile, now.bubblewrap);
        } catch (const Failure& failure) {
            now.failure = failure.what();
        }
        now.at = Clock::now();
        last = now;
    }
    if (!last->failure.empty()) throw Failure{last->failure};
    return last->bubblewrap;
}

Json isolation_status(const fs::path& profile) {
    try {
        check_isolation(profile);
        return {{"available", true}};
    } catch (const Failure& failure) {
        return {
            {"available", false}, {"error", failure.what()}, {"obstacle", platform::confinement_problem()}};
    }
}

PreparedPolicy prepare_policy(const fs::path& profile, const fs::path& work_folder,
                              const std::vector<std::string>& names) {
    const fs::path bubblewrap = check_isolation(profile);
    PolicyFolder folder = PolicyFolder::create(profile / "work-programs");
    Policy policy{real_path(work_folder), folder.path(), bubblewrap, {}};
    if (base::is_inside(policy.home, policy.root))
        throw Failure{"The work folder must not contain Tavrel's private data"};
    for (const std::string& name : names)
        policy.programs.emplace(name, find_approved(name));
    policy.sign_ins = sign_ins_in(policy.root);
    check_program_locations(policy);
    base::or_fail("Cannot save sandbox policy",
                  [&] { base::write_file(policy.home / policy_file, serialize_policy(policy)); });
    return {std::move(policy), std::move(folder)};
}

Json tool_server_entry(const PreparedPolicy& prepared) {
    return {{"command", platform::executable_path().string()},
            {"args", {"--work-programs-mcp", (prepared.folder.path() / policy_file).string()}}};
}

platform::Outcome run_command(const fs::path& profile, std::vector<std::string> names,
                              const platform::Program& command, const platform::Limits& limits) {
    const std::string& text = command.arguments.back();
    const std::string first = text.substr(0, text.find_first_of(" \t\n"));
    if (std::ranges::count(common_programs, first) > 0) names.push_back(first);
    const PreparedPolicy prepared = prepare_policy(profile, command.folder, names);
    return Runner{prepared.policy}.run(command.arguments, limits).outcome;
}

}  // namespace programs
