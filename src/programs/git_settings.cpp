#include "programs/git_settings.h"

#include <algorithm>

#include "base/text.h"
#include "platform/child.h"
#include "platform/folders.h"

namespace programs {

namespace {

// What lies between the first and the last part names a remote, a branch or a submodule.
constexpr std::string_view harmless[] = {"core.repositoryformatversion",
                                         "core.filemode",
                                         "core.bare",
                                         "core.logallrefupdates",
                                         "core.ignorecase",
                                         "core.precomposeunicode",
                                         "core.symlinks",
                                         "core.autocrlf",
                                         "extensions.objectformat",
                                         "extensions.partialclone",
                                         "remote.url",
                                         "remote.fetch",
                                         "remote.tagopt",
                                         "remote.promisor",
                                         "remote.partialclonefilter",
                                         "branch.remote",
                                         "branch.merge",
                                         "branch.rebase",
                                         "submodule.url",
                                         "submodule.active",
                                         "user.name",
                                         "user.email"};

bool is_harmless(const std::string& name, const std::string& value) {
    const std::string short_name = name.substr(0, name.find('.')) + name.substr(name.rfind('.'));
    // An address such as "ext::COMMAND" is one more way to name a program.
    return std::ranges::count(harmless, short_name) > 0 && value.find("::") == std::string::npos;
}

}  // namespace

std::optional<GitSettings> read_git_settings(std::string_view text) {
    if (!platform::find_program("git")) return std::nullopt;
    const auto outcome = platform::run_program(
        {.arguments = {"git", "config", "--no-includes", "--file", "-", "--null", "--list"}, .folder = "/"},
        text);
    if (outcome.status != 0 || outcome.ending != platform::Outcome::ended) return std::nullopt;
    GitSettings settings;
    for (const std::string_view setting : base::split(outcome.output, '\0')) {
        const std::size_t end = setting.find('\n');
        if (!setting.empty())
            settings.emplace_back(setting.substr(0, end), end == setting.npos ? "" : setting.substr(end + 1));
    }
    return settings;
}

bool are_harmless_settings(std::string_view text) {
    const auto settings = read_git_settings(text);
    return settings && std::ranges::all_of(*settings, [](const auto& setting) {
               return is_harmless(setting.first, setting.second);
           });
}

}  // namespace programs
