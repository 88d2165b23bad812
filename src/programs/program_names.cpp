#include "programs/program_names.h"

#include <algorithm>

#include "base/failure.h"
#include "base/text.h"

namespace programs {

namespace {

constexpr std::string_view blocked_programs[] = {
    "sh",   "nc",    "gh",     "rm",     "cmd",      "zsh",       "wsl",       "ssh",
    "scp",  "ftp",   "del",    "pwsh",   "bash",     "curl",      "wget",      "sftp",
    "ncat", "rsync", "telnet", "format", "certutil", "bitsadmin", "powershell"};

bool is_program_name(std::string_view name) {
    return !name.empty() && name.size() <= 40 && std::ranges::all_of(name, [](char c) {
        return (c >= 'a' && c <= 'z') || (c >= '0' && c <= '9') || c == '.' || c == '-' || c == '_';
    });
}

}  // namespace

std::vector<std::string> parse_program_names(const Json& names) {
    std::vector<std::string> programs;
    if (!names.is_array()) return programs;
    if (names.size() > 10) throw Failure{"Allow at most 10 programs"};
    for (const Json& item : names) {
        std::string name =
            item.is_string() ? base::lower(base::trim(item.get_ref<const std::string&>())) : "";
        if (name.ends_with(".exe")) name.resize(name.size() - 4);
        if (!is_program_name(name))
            throw Failure{"Program names may contain letters, digits, dot, dash and underscore only"};
        if (std::ranges::count(blocked_programs, name) > 0)
            throw Failure{name + " cannot be allowed: shells and network tools stay blocked"};
        programs.push_back(std::move(name));
    }
    return programs;
}

}  // namespace programs
