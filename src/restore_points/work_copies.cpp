#include "restore_points/work_copies.h"

#include <algorithm>
#include <array>
#include <fstream>
#include <thread>
#include <unordered_map>
#include <unordered_set>

#include "base/failure.h"
#include "base/files.h"
#include "base/text.h"
#include "restore_points/maintenance.h"
#include "restore_points/operations.h"
#include "restore_points/work_files.h"

namespace restore_points {

namespace fs = std::filesystem;

namespace {

// Never applied from a run, since these files control other programs on this computer.
constexpr std::array<std::string_view, 11> never_applied{
    ".git",    ".idea",   ".codex",    ".claude",     ".vscode",       ".cursor",
    ".agents", ".gemini", ".mcp.json", ".gitmodules", ".gitattributes"};

constexpr std::size_t most_named_conflicts = 8;

constexpr const char* list_of_copies = "work-copies";  // path of each copy on a line, including deleted ones

using Paths = std::vector<std::string>;

fs::path index_of(fs::path copy) {
    return copy.replace_extension("index");
}

bool is_applied(const std::string& path) {
    const auto first = base::ascii_lower(path.substr(0, path.find('/')));
    return std::ranges::find(never_applied, first) == never_applied.end();
}

bool is_plain(const std::string& path) {
    return std::ranges::all_of(base::split(path, '/'), [](std::string_view name) {
        return !name.empty() && name != "." && name != "..";
    });
}

bool is_link_to_outside(const fs::path& copy, const Difference& change) {
    if (change.mode != "120000") return false;
    std::error_code error;
    const auto target = fs::read_symlink(copy / change.path, error);
    if (error || target.is_absolute()) return true;
    const auto inside = fs::canonical(copy, error);
    const auto end = fs::weakly_canonical((copy / change.path).parent_path() / target, error);
    return error || std::mismatch(inside.begin(), inside.end(), end.begin(), end.end()).first != inside.end();
}

bool is_passed_over(std::string_view name) {
    return name.starts_with('.') || is_produced_folder(name);
}

// Returns files that the run has created although restore points exclude them, such as a database or a file
// in an ignored folder. The user may have asked for them, and a copy begins without any such files. Leaves
// out those whose name already exists in the folder.
Paths made_beside(const fs::path& folder, const fs::path& copy, const Coverage& coverage) {
    Paths files;
    std::error_code error;
    const auto take = [&](const fs::path& path) {
        const auto here = path.lexically_relative(copy);
        if (fs::symlink_status(path, error).type() == fs::file_type::regular &&
            fs::symlink_status(folder / here, error).type() == fs::file_type::not_found)
            files.push_back(here.string());
    };
    for (const auto& path : left_out_paths(coverage)) {
        if (std::ranges::any_of(base::split(path, '/'), is_passed_over)) continue;
        take(copy / path);
        if (fs::symlink_status(copy / path, error).type() != fs::file_type::directory) continue;
        fs::recursive_directory_iterator next{copy / path, error};
        for (; !error && next != fs::recursive_directory_iterator{}; next.increment(error)) {
            if (is_passed_over(next->path().filename().native()))
                next.disable_recursion_pending();
            else
                take(next->path());
        }
    }
    return files;
}

struct Staged {
    Coverage coverage;
    std::vector<Difference> changes;
    bool is_complete;
};

Staged stage_copy(const Store& store, const Tree& tree, const std::string& id) {
    // A missing copy must never look like one whose files were all deleted.
    std::error_code error;
    if (!fs::is_directory(tree.files, error))
        throw Failure{"The run's work copy is missing; nothing was changed"};
    verify(store, id);
    Staged staged;
    staged.coverage = stage(store, tree);
    const auto all =
        compare(store, tree, id, staged.coverage, made_beside(store.folder(), tree.files, staged.coverage));
    staged.changes = without(all, omitted_paths(staged.coverage));
    staged.is_complete = staged.changes.size() == all.size();
    return staged;
}

// Paths that were changed in the folder. They conflict with changes of the copy to the same path, or to a
// folder above or a file below it.
class ChangedPaths {
  public:
    void add(const std::string& path) {
        changed_.insert(path);
        for (auto slash = path.find('/'); slash != std::string::npos; slash = path.find('/', slash + 1)) {
            above_.insert(path.substr(0, slash));
        }
    }
    bool meets(const std::string& path) const {
        if (changed_.contains(path) || above_.contains(path)) return true;
        for (auto slash = path.find('/'); slash != std::string::npos; slash = path.find('/', slash + 1)) {
            if (changed_.contains(path.substr(0, slash))) return true;
        }
        return false;
    }

  private:
    std::unordered_set<std::string> changed_;
    std::unordered_set<std::string> above_;
};

// Removes changes that both sides have made: they are no conflict, and nothing is left to do.
void drop_same_changes(std::vector<Difference>& ours, std::vector<Difference>& theirs) {
    std::unordered_map<std::string, const Difference*> by_path;
    for (const auto& change : theirs)
        by_path.emplace(change.path, &change);
    std::unordered_set<std::string> same;
    for (const auto& change : ours) {
        const auto other = by_path.find(change.path);
        if (other != by_path.end() && change.is_same_change(*other->second)) same.insert(change.path);
    }
    const auto is_same = [&](const Difference& change) { return same.contains(change.path); };
    std::erase_if(ours, is_same);
    std::erase_if(theirs, is_same);
}

void refuse_conflicts(const Paths& conflicts) {
    if (conflicts.empty()) return;
    const Paths named(conflicts.begin(),
                      conflicts.begin() + std::min(conflicts.size(), most_named_conflicts));
    throw Failure{"These files changed in the folder too since the run started: " + base::join(named, ", ") +
                  ". Review them, then discard the run or run it again."};
}

[[noreturn]] void refuse_link(const std::string& path) {
    throw Failure{path + " is a link or leads outside the folder; nothing was applied"};
}

// Returns the safety point; nullopt if the folder changed meanwhile and has to be compared again.
std::optional<std::string> try_to_apply(const Store& store, const std::string& id, const fs::path& copy_index,
                                        std::vector<Difference> changes, const KeepSafetyPoint& keep,
                                        bool is_last_try) {
    // A new file of the run must not replace one that no restore point contains, such as an ignored one.
    Paths added;
    for (const auto& change : changes) {
        if (change.status == 'A') added.push_back(change.path);
    }
    auto coverage = stage(store, store.own_tree());
    auto others = compare(store, store.own_tree(), id, coverage, std::move(added));
    drop_same_changes(changes, others);

    Paths removals;
    Paths writes;
    for (const auto& change : changes)
        (change.status == 'D' ? removals : writes).push_back(change.path);
    Placement placement{store, std::move(removals), std::move(writes), copy_index};
    const auto obstacle = placement.find_obstacle();
    if (obstacle && obstacle->is_link) refuse_link(obstacle->path);

    ChangedPaths changed;
    for (const auto& other : others)
        changed.add(other.path);
    Paths conflicts;
    for (const auto& change : changes) {
        if (changed.meets(change.path)) conflicts.push_back(change.path);
    }
    if (obstacle && conflicts.empty()) conflicts.push_back(obstacle->path);
    refuse_conflicts(conflicts);

    auto safety_point = secure(store, placement, coverage, before_applying, keep, is_last_try);
    if (!safety_point) return {};
    placement.remove();
    placement.write();
    return safety_point;
}

}  // namespace

void create_run_work_copy(const fs::path& profile, const fs::path& folder, const std::string& id,
                          const fs::path& copy, std::stop_token stop) {
    check_restore_point_id(id);
    const Store store{profile, folder, std::move(stop)};
    verify(store, id);
    fs::path unfinished = copy;
    unfinished += ".part";
    const Tree tree{fs::absolute(unfinished), fs::absolute(index_of(copy))};
    std::error_code ignored;
    try {
        base::or_say("Cannot create the work copy", [&] {
            if (fs::exists(copy) && !fs::is_empty(copy)) throw Failure{"The place is taken"};
            fs::remove_all(tree.files);
            fs::remove(tree.index);
            base::make_private_folder(tree.files);
        });
        store.git(tree, {"read-tree", "--reset", "-u", id});
        make_empty_folders(tree.files, read_coverage(store.place(), id).empty_folders);
        store.sync();  // otherwise a power failure could empty files, as if the agent had emptied them
        base::or_say("Cannot create the work copy", [&] {
            std::ofstream copies{store.place() / list_of_copies, std::ios::app};
            copies.exceptions(std::ios::failbit | std::ios::badbit);
            copies << fs::absolute(copy).string() << std::endl;
            fs::rename(tree.files, copy);
        });
    } catch (...) {
        fs::remove_all(tree.files, ignored);
        throw;
    }
}

Changes list_work_copy_changes(const fs::path& profile, const fs::path& folder, const std::string& id,
                               const fs::path& copy, std::stop_token stop) {
    check_restore_point_id(id);
    const Store store{profile, folder, std::move(stop)};
    const Tree tree{fs::absolute(copy), fs::absolute(index_of(copy))};
    const auto staged = stage_copy(store, tree, id);
    return describe(store, tree, id, staged.changes, staged.is_complete);
}

Restored apply_work_copy_changes(const fs::path& profile, const fs::path& folder, const std::string& id,
                                 const fs::path& copy, const KeepSafetyPoint& keep) {
    check_restore_point_id(id);
    Store store{profile, folder};
    const Tree tree{fs::absolute(copy), fs::absolute(index_of(copy))};
    auto changes = stage_copy(store, tree, id).changes;
    std::erase_if(changes, [](const auto& change) { return !is_applied(change.path); });
    for (const auto& change : changes) {
        if (!is_plain(change.path)) throw Failure{"A changed path points outside the folder"};
        if (is_link_to_outside(tree.files, change)) refuse_link(change.path);
    }

    store.prepare();
    std::optional<std::string> safety_point;
    for (int tries = 1; !safety_point; ++tries)
        safety_point = try_to_apply(store, id, tree.index, changes, keep, tries == most_tries);
    maintain_later(store.place());
    return {changes.size(), *safety_point};
}

void take_back_half_apply(const fs::path& profile, const fs::path& folder, const std::string& id,
                          const fs::path& copy, const std::string& before) {
    check_restore_point_id(before);
    Store store{profile, folder};
    const Tree tree{fs::absolute(copy), fs::absolute(index_of(copy))};
    auto wanted = stage_copy(store, tree, id).changes;
    std::unordered_set<std::string> applied;
    for (const auto& change : wanted)
        applied.insert(change.path);
    auto coverage = stage(store, store.own_tree());
    auto found = compare(store, store.own_tree(), id, coverage, {applied.begin(), applied.end()});
    drop_same_changes(wanted, found);
    for (const auto& change : wanted)
        applied.erase(change.path);

    auto changes = compare(store, store.own_tree(), before, coverage);
    std::erase_if(changes, [&](const auto& change) { return !applied.contains(change.path); });
    Placement placement = plan_return(store, before, changes);
    secure(store, placement, coverage, before_restoring, {}, true);
    placement.remove();
    placement.write();
}

void remove_run_work_copy(const fs::path& copy) {
    std::error_code ignored;
    fs::path aside = copy;
    aside += base::removed_ending;
    fs::remove_all(aside, ignored);  // left by an interrupted removal
    fs::rename(copy, aside, ignored);
    fs::remove(index_of(copy), ignored);
    std::thread{base::remove_whole, aside}.detach();  // thousands of files take seconds
}

bool has_work_copies(const fs::path& store) {
    std::ifstream copies{store / list_of_copies};
    std::error_code error;
    for (std::string copy; std::getline(copies, copy);) {
        if (fs::exists(copy, error)) return true;
    }
    return false;
}

}  // namespace restore_points
