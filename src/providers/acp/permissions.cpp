#include "providers/acp/permissions.h"

#include <algorithm>

#include "base/resolve.h"
#include "programs/autorun_paths.h"

namespace providers::acp {

namespace {

namespace fs = std::filesystem;

using Kinds = std::initializer_list<std::string_view>;

const Kinds change_kinds = {"edit", "move", "delete"};
const Kinds read_kinds = {"read", "search"};

bool is_one_of(std::string_view kind, const Kinds& kinds) {
    return std::ranges::find(kinds, kind) != kinds.end();
}

// Returns the kind of the call. A call with a command is always "execute", whatever the agent names it.
std::string_view kind_of(const Json& call) {
    const Json& command = base::member(base::member(call, "rawInput"), "command");
    if (command.is_string() || command.is_array()) return "execute";
    return base::text(call, "kind", "other");
}

// Whether the member contains text of the call, not a path.
bool is_content(std::string_view member) {
    return is_one_of(
        member, {"content", "old_string", "new_string", "oldText", "newText", "old_text", "new_text", "diff",
                 "description", "pattern", "query", "prompt", "instruction"});
}

bool is_named_as_path(std::string_view member) {
    return member.find("ath") != std::string_view::npos || member.find("file") != std::string_view::npos;
}

// Adds the paths in a member of the call's input. Several files are in a list, possibly with members of their
// own; of these, only members named as paths count.
void add_paths(std::vector<std::string>& paths, std::string_view name, const Json& value, bool is_inner) {
    if (is_content(name)) return;
    if (value.is_object()) {
        for (const auto& [inner, item] : value.items())
            add_paths(paths, inner, item, true);
    } else if (value.is_array()) {
        for (const Json& item : value)
            add_paths(paths, name, item, is_inner);
    } else if (value.is_string()) {
        const auto& text = value.get_ref<const std::string&>();
        const bool leads_elsewhere =
            text.starts_with('/') || text.starts_with('~') || text.find("..") != std::string::npos;
        if (is_named_as_path(name) || (leads_elsewhere && !is_inner)) paths.push_back(text);
    }
}

std::vector<std::string> paths_of(const Json& call) {
    std::vector<std::string> paths;
    for (const char* const list : {"locations", "content"})
        for (const Json& one : base::array(call, list))
            if (const auto path = base::optional_text(one, "path")) paths.push_back(*path);
    const Json& input = base::member(call, "rawInput");
    if (input.is_object()) {
        for (const auto& [name, value] : input.items())
            add_paths(paths, name, value, false);
    }
    return paths;
}

// Whether the path is inside the folder. The file need not exist yet.
bool is_inside(const fs::path& path, const fs::path& folder) {
    const fs::path real = base::resolve(path);
    return std::mismatch(folder.begin(), folder.end(), real.begin(), real.end()).first == folder.end();
}

// Whether all paths of the call are inside the folder after resolving symlinks. Without a path, an agent
// looks around in its working folder, which counts as inside unless `needs_path`.
bool stays_inside(const Json& call, const fs::path& folder, bool needs_path) {
    const std::vector<std::string> paths = paths_of(call);
    return !(needs_path && paths.empty()) && std::ranges::all_of(paths, [&](const std::string& path) {
        return !path.starts_with('~') && is_inside(folder / path, folder);
    });
}

// Whether the call changes files that other programs run automatically. An agent that may only change files
// must not start programs that way.
bool changes_autorun_files(const Json& call, const fs::path& folder) {
    return std::ranges::any_of(
        paths_of(call), [&](const std::string& path) { return programs::is_autorun_path(folder, path); });
}

bool is_among(const std::vector<std::string>& tools, const Tool& tool) {
    const std::string server = "mcp__" + tool.server;
    return std::ranges::any_of(tools, [&](const std::string& name) {
        return name == server + "__" + tool.name || (name == server && name.starts_with("mcp__user_"));
    });
}

bool is_disabled(const std::vector<std::string>& disabled_groups, std::string_view kind) {
    const char* const group = kind == "execute"               ? "shell"
                              : kind == "fetch"               ? "web"
                              : is_one_of(kind, change_kinds) ? "edit"
                                                              : "";
    return std::ranges::count(disabled_groups, group) > 0;
}

}  // namespace

Verdict check_permission(const Permissions& permissions, const Json& call, const std::optional<Tool>& tool) {
    if (tool && is_among(permissions.tools, *tool)) return Verdict::allow;
    const std::string_view kind = tool ? "other" : kind_of(call);
    if (is_disabled(permissions.disabled_groups, kind)) return Verdict::deny;
    const bool only_reads = is_one_of(kind, read_kinds) && stays_inside(call, permissions.folder, false);
    switch (permissions.rights) {
        case store::Rights::everything:
            return Verdict::allow;
        case store::Rights::asks: {
            const auto name = permission_name(call, tool, permissions.folder);
            const bool is_always_allowed = name && std::ranges::count(permissions.always_allowed, *name) > 0;
            return is_always_allowed ? Verdict::allow : Verdict::ask;
        }
        case store::Rights::files: {
            const bool is_change = is_one_of(kind, change_kinds) &&
                                   stays_inside(call, permissions.folder, true) &&
                                   !changes_autorun_files(call, permissions.folder);
            return kind == "think" || only_reads || is_change ? Verdict::allow : Verdict::ask;
        }
        case store::Rights::answers:
            return kind == "think" || only_reads ? Verdict::allow : Verdict::deny;
    }
    return Verdict::deny;
}

std::optional<std::string> permission_name(const Json& call, const std::optional<Tool>& tool,
                                           const fs::path& folder) {
    if (tool) return "mcp__" + tool->server + "__" + tool->name;
    const std::string_view kind = kind_of(call);
    if (is_one_of(kind, change_kinds) && changes_autorun_files(call, folder)) return std::nullopt;
    if (is_one_of(kind, change_kinds) || is_one_of(kind, read_kinds) || is_one_of(kind, {"execute", "fetch"}))
        return std::string{kind};
    return std::nullopt;
}

Json choose_option(const Json& options, bool allow) {
    for (const char* const kind :
         {allow ? "allow_once" : "reject_once", allow ? "allow_always" : "reject_always"}) {
        for (const Json& option : options) {
            if (!base::text_equals(option, "kind", kind)) continue;
            const auto id = base::optional_text(option, "optionId");
            if (!id) return {{"outcome", "cancelled"}};
            return {{"outcome", "selected"}, {"optionId", *id}};
        }
    }
    return {{"outcome", "cancelled"}};
}

}  // namespace providers::acp
