#include "programs/git_settings.h"

#include <algorithm>

#include "base/failure.h"
#include "folders/git_settings.h"

namespace programs {

namespace {

// Settings of new and cloned repositories, as the section and the last part of the key. The name of a remote,
// branch or submodule may be between them.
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
    // A URL such as "ext::COMMAND" also names a program.
    return std::ranges::count(harmless, short_name) > 0 && value.find("::") == std::string::npos;
}

}  // namespace

bool are_harmless_settings(std::string_view text) {
    try {
        const auto settings = folders::parse_git_settings(text);
        return settings && std::ranges::all_of(*settings, [](const folders::GitSetting& setting) {
                   return is_harmless(setting.name, setting.value);
               });
    } catch (const Failure&) {
        return false;
    }
}

}  // namespace programs
