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

constexpr std::size_t max_named_conflicts = 8;

// Contains the path of each copy on a line, including deleted ones.
constexpr const char* copies_file_name = "work-copies";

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

bool is_skipped(std::string_view name) {
    return name.starts_with('.') || is_generated_folder(name);
}

// Returns files that the run has created although restore points exclude them, such as a database or a file
// in an ignored folder. The user may have asked for them, and a copy begins without any such files. Leaves
// out those whose name already exists in the folder.
Paths find_new_excluded_files(const fs::path& folder, const fs::path& copy, const Coverage& coverage) {
    Paths files;
    std::error_code error;
    const auto add_if_new = [&](const fs::path& path) {
        const auto relative_path = path.lexically_relative(copy);
        if (fs::symlink_status(path, error).type() == fs::file_type::regular &&
            fs::symlink_status(folder / relative_path, error).type() == fs::file_type::not_found)
            files.push_back(relative_path.string());
    };
    for (const auto& path : uncovered_paths(coverage)) {
        if (std::ranges::any_of(base::split(path, '/'), is_skipped)) continue;
        add_if_new(copy / path);
        if (fs::symlink_status(copy / path, error).type() != fs::file_type::directory) continue;
        fs::recursive_directory_iterator next{copy / path, error};
        for (; !error && next != fs::recursive_directory_iterator{}; next.increment(error)) {
            if (is_skipped(next->path().filename().native()))
                next.disable_recursion_pending();
            else
                add_if_new(next->path());
        }
    }
    return files;
}

struct StagedCopy {
    Coverage coverage;
    std::vector<Difference> changes;
    bool is_complete;
};

StagedCopy stage_copy(const Store& store, const Tree& tree, const std::string& id) {
    // A missing copy must never look like one whose files were all deleted.
    std::error_code error;
    if (!fs::is_directory(tree.files, error))
        throw Failure{"The run's work copy is missing; nothing was changed"};
    verify(store, id);
    StagedCopy staged;
    staged.coverage = stage(store, tree);
    const auto all = compare(store, tree, id, staged.coverage,
                             find_new_excluded_files(store.folder(), tree.files, staged.coverage));
    staged.changes = remove_differences(all, omitted_paths(staged.coverage));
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
            parents_.insert(path.substr(0, slash));
        }
    }
    bool conflicts_with(const std::string& path) const {
        if (changed_.contains(path) || parents_.contains(path)) return true;
        for (auto slash = path.find('/'); slash != std::string::npos; slash = path.find('/', slash + 1)) {
            if (changed_.contains(path.substr(0, slash))) return true;
        }
        return false;
    }

  private:
    std::unordered_set<std::string> changed_;
    std::unordered_set<std::string> parents_;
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
    const Paths named(conflicts.begin(), conflicts.begin() + std::min(conflicts.size(), max_named_conflicts));
    throw Failure{"These files changed in the folder too since the run started: " + base::join(named, ", ") +
                  ". Review them, then discard the run or run it again."};
}

[[noreturn]] void refuse_link(const std::string& path) {
    throw Failure{path + " is a link or leads outside the folder; nothing was applied"};
}

// Returns the safety point; nullopt if the folder changed meanwhile and has to be compared again.
std::optional<std::string> try_to_apply(const Store& store, const std::string& id, const fs::path& copy_index,
                                        std::vector<Difference> changes, const SaveSafetyPoint& save,
                                        bool is_last_try) {
    // A new file of the run must not replace one that no restore point contains, such as an ignored one.
    Paths added;
    for (const auto& change : changes) {
        if (change.status == 'A') added.push_back(change.path);
    }
    auto coverage = stage(store, store.own_tree());
    auto folder_changes = compare(store, store.own_tree(), id, coverage, std::move(added));
    drop_same_changes(changes, folder_changes);

    Paths removals;
    Paths writes;
    for (const auto& change : changes)
        (change.status == 'D' ? removals : writes).push_back(change.path);
    FileReplacement replacement{store, std::move(removals), std::move(writes), copy_index};
    const auto blocker = replacement.find_blocker();
    if (blocker && blocker->is_link) refuse_link(blocker->path);

    ChangedPaths changed;
    for (const auto& change : folder_changes)
        changed.add(change.path);
    Paths conflicts;
    for (const auto& change : changes) {
        if (changed.conflicts_with(change.path)) conflicts.push_back(change.path);
    }
    if (blocker && conflicts.empty()) conflicts.push_back(blocker->path);
    refuse_conflicts(conflicts);

    auto safety_point = create_safety_point(store, replacement, coverage, before_applying, save, is_last_try);
    if (!safety_point) return {};
    replacement.remove();
    replacement.write();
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
        base::or_fail("Cannot create the work copy", [&] {
            if (fs::exists(copy) && !fs::is_empty(copy)) throw Failure{"The place is taken"};
            fs::remove_all(tree.files);
            fs::remove(tree.index);
            base::make_private_folder(tree.files);
        });
        store.git(tree, {"read-tree", "--reset", "-u", id});
        make_empty_folders(tree.files, read_coverage(store.path(), id).empty_folders);
        store.sync();  // otherwise a power failure could empty files, as if the agent had emptied them
        base::or_fail("Cannot create the work copy", [&] {
            std::ofstream copies{store.path() / copies_file_name, std::ios::app};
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
    return describe_changes(store, tree, id, staged.changes, staged.is_complete);
}

RestoreResult apply_work_copy_changes(const fs::path& profile, const fs::path& folder, const std::string& id,
                                      const fs::path& copy, const SaveSafetyPoint& save) {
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
        safety_point = try_to_apply(store, id, tree.index, changes, save, tries == max_tries);
    maintain_later(store.path());
    return {changes.size(), *safety_point};
}

void revert_interrupted_apply(const fs::path& profile, const fs::path& folder, const std::string& id,
                              const fs::path& copy, const std::string& before) {
    check_restore_point_id(before);
    Store store{profile, folder};
    const Tree tree{fs::absolute(copy), fs::absolute(index_of(copy))};
    auto planned = stage_copy(store, tree, id).changes;
    std::unordered_set<std::string> applied;
    for (const auto& change : planned)
        applied.insert(change.path);
    auto coverage = stage(store, store.own_tree());
    auto found = compare(store, store.own_tree(), id, coverage, {applied.begin(), applied.end()});
    drop_same_changes(planned, found);
    for (const auto& change : planned)
        applied.erase(change.path);

    auto changes = compare(store, store.own_tree(), before, coverage);
    std::erase_if(changes, [&](const auto& change) { return !applied.contains(change.path); });
    FileReplacement replacement = plan_restore(store, before, changes);
    create_safety_point(store, replacement, coverage, before_restoring, {}, true);
    replacement.remove();
    replacement.write();
}

void remove_run_work_copy(const fs::path& copy) {
    std::error_code ignored;
    fs::path removed_path = copy;
    removed_path += base::removed_extension;
    fs::remove_all(removed_path, ignored);  // left by an interrupted removal
    fs::rename(copy, removed_path, ignored);
    fs::remove(index_of(copy), ignored);
    std::thread{base::remove_recursively, removed_path}.detach();  // thousands of files take seconds
}

bool has_work_copies(const fs::path& store) {
    std::ifstream copies{store / copies_file_name};
    std::error_code error;
    for (std::string copy; std::getline(copies, copy);) {
        if (fs::exists(copy, error)) return true;
    }
    return false;
}

}  // namespace restore_points
