#include "platform/spawn.h"

#include <cerrno>
#include <csignal>
#include <cstring>
#include <fcntl.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include "base/failure.h"
#include "base/files.h"
#include "platform/folders.h"

namespace platform {

namespace {

void check(int error) {
    if (error) throw Failure{std::strerror(error)};
}

std::vector<char*> pointers(const std::vector<std::string>& texts) {
    std::vector<char*> all;
    all.reserve(texts.size() + 1);
    for (const auto& text : texts)
        all.push_back(const_cast<char*>(text.c_str()));
    all.push_back(nullptr);
    return all;
}

std::vector<std::string> lines_of(const Environment& environment) {
    std::vector<std::string> lines;
    lines.reserve(environment.size());
    for (const auto& [name, value] : environment)
        lines.push_back(name + "=" + value);
    return lines;
}

class Actions {
  public:
    Actions() { check(::posix_spawn_file_actions_init(&actions_)); }
    ~Actions() { ::posix_spawn_file_actions_destroy(&actions_); }
    Actions(const Actions&) = delete;
    Actions& operator=(const Actions&) = delete;

    // First duplicates our descriptors to higher numbers, so that no step overwrites one needed later.
    void pass(const std::map<int, int>& descriptors) {
        const int first_free_number = descriptors.rbegin()->first + 1;
        for (const auto& [theirs, ours] : descriptors) {
            duplicates_.emplace_back(::fcntl(ours, F_DUPFD_CLOEXEC, first_free_number));
            if (!duplicates_.back()) check(errno);
            check(::posix_spawn_file_actions_adddup2(&actions_, duplicates_.back().get(), theirs));
        }
        for (int number = 0; number < first_free_number; ++number) {
            if (!descriptors.contains(number)) check(::posix_spawn_file_actions_addclose(&actions_, number));
        }
        check(::posix_spawn_file_actions_addclosefrom_np(&actions_, first_free_number));
    }
    void enter(const std::filesystem::path& folder) {
        if (!folder.empty()) check(::posix_spawn_file_actions_addchdir_np(&actions_, folder.c_str()));
    }
    const posix_spawn_file_actions_t* get() const { return &actions_; }

  private:
    posix_spawn_file_actions_t actions_;
    std::vector<base::Descriptor> duplicates_;
};

class Attributes {
  public:
    Attributes() {
        check(::posix_spawnattr_init(&attributes_));
        sigset_t none;
        sigset_t all;
        ::sigemptyset(&none);
        ::sigfillset(&all);
        ::posix_spawnattr_setsigmask(&attributes_, &none);
        ::posix_spawnattr_setsigdefault(&attributes_, &all);
        ::posix_spawnattr_setflags(&attributes_,
                                   POSIX_SPAWN_SETSIGMASK | POSIX_SPAWN_SETSIGDEF | POSIX_SPAWN_SETSID);
    }
    ~Attributes() { ::posix_spawnattr_destroy(&attributes_); }
    Attributes(const Attributes&) = delete;
    Attributes& operator=(const Attributes&) = delete;
    const posix_spawnattr_t* get() const { return &attributes_; }

  private:
    posix_spawnattr_t attributes_;
};

}  // namespace

pid_t spawn(const std::vector<std::string>& arguments, const std::map<int, int>& descriptors,
            const Program& program) {
    Actions actions;
    actions.pass(descriptors);
    actions.enter(program.folder);
    const Attributes attributes;
    const auto variables = program.environment ? lines_of(*program.environment) : std::vector<std::string>{};
    const auto variable_pointers = pointers(variables);
    char* const* const environment = program.environment ? variable_pointers.data() : ::environ;
    pid_t id = 0;
    check(::posix_spawn(&id, arguments.front().c_str(), actions.get(), attributes.get(),
                        pointers(arguments).data(), environment));
    return id;
}

std::vector<std::string> resolved_arguments(const Program& program) {
    auto arguments = program.arguments;
    if (arguments.empty() || arguments.front().empty()) check(ENOENT);
    if (arguments.front().find('/') != std::string::npos) return arguments;
    const auto found = find_program(arguments.front());
    if (!found) check(ENOENT);
    arguments.front() = found->string();
    return arguments;
}

int exit_code(int wait_status) {
    return WIFSIGNALED(wait_status) ? 128 + WTERMSIG(wait_status) : WEXITSTATUS(wait_status);
}

}  // namespace platform
