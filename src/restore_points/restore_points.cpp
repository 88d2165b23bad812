#include "restore_points/restore_points.h"

#include <algorithm>

#include "base/failure.h"
#include "base/files.h"
#include "base/numbers.h"
#include "base/text.h"
#include "restore_points/maintenance.h"
#include "restore_points/operations.h"
#include "restore_points/unheld.h"

namespace restore_points {

namespace fs = std::filesystem;

namespace {

constexpr std::ptrdiff_t paths_in_a_diff = 200;
constexpr std::size_t most_read_of_a_diff = 16 << 20;

std::string first_line(const std::string& output) {
    return std::string{base::trim(output)};
}

// Appends the diff of these files. Returns false if it is too long; its last file is then cut off.
bool add_diff(std::string& diff, const Store& store, const Tree& tree, const std::string& id,
              const std::vector<std::string>& paths) {
    Arguments arguments{"--literal-pathspecs", "diff",          "--cached",      "--no-renames",
                        "--no-color",          "--no-ext-diff", "--no-textconv", id};
    arguments.emplace_back("--");
    arguments.insert(arguments.end(), paths.begin(), paths.end());
    const auto outcome = store.try_git(tree, arguments, {}, most_read_of_a_diff - diff.size());
    const bool is_whole = outcome.ending != platform::Outcome::too_much;
    if (is_whole && outcome.status != 0) fail_with(outcome);
    diff += outcome.output;
    return is_whole;
}

// Sorts the files of a diff by length. Git sorts them by name, and a long generated file could leave no room
// for those that the user has to read.
std::string short_files_first(std::string_view diff, bool is_whole) {
    std::vector<std::string_view> files;
    while (!diff.empty()) {
        const auto length = std::min(diff.size(), diff.find("\ndiff --git ")) + 1;
        files.push_back(diff.substr(0, length));
        diff.remove_prefix(std::min(diff.size(), length));
    }
    std::ranges::stable_sort(files.begin(), files.end() - (is_whole ? 0 : 1), {}, &std::string_view::size);
    std::string sorted;
    for (const std::string_view file : files)
        sorted += file;
    return sorted;
}

// Returns for each file the size of the larger one of its two versions.
std::vector<std::uint64_t> sizes_of(const Store& store, const Tree& tree,
                                    const std::vector<Difference>& differences) {
    std::string objects;
    for (const Difference& difference : differences)
        objects += difference.before + '\n' + difference.object + '\n';
    const std::string told = store.git(tree, {"cat-file", "--batch-check=%(objectsize)"}, objects);
    std::vector<std::uint64_t> sizes;
    const std::vector<std::string_view> lines = base::lines(told);
    const auto size = [&](std::size_t i) { return base::read_number<std::uint64_t>(lines[i]).value_or(0); };
    for (std::size_t i = 0; i + 1 < lines.size(); i += 2)
        sizes.push_back(std::max(size(i), size(i + 1)));
    return sizes;
}

std::optional<Restored> try_to_restore(const Store& store, const std::string& id, const Coverage& then,
                                       const KeepSafetyPoint& keep, bool is_last_try) {
    auto now = stage(store, store.own_tree());
    auto changes = compare(store, store.own_tree(), id, now);
    changes = without(without(std::move(changes), left_out_paths(then)), omitted_paths(now));

    Placement placement = plan_return(store, id, changes);
    if (const auto obstacle = placement.find_obstacle()) {
        if (obstacle->is_link) throw Failure{"A restore path points outside the folder"};
        throw Failure{obstacle->path +
                      " cannot be put back: a file that no restore point holds is in its place; "
                      "nothing was changed"};
    }
    const auto safety_point = secure(store, placement, now, before_restoring, keep, is_last_try);
    if (!safety_point) return {};
    base::or_say("Cannot remove a file created by the run", [&] { placement.remove(); });
    placement.write();
    Restored restored{changes.size(), *safety_point};
    for (Difference& change : changes)
        restored.paths.push_back(std::move(change.path));
    return restored;
}

}  // namespace

void verify(const Store& store, const std::string& id) {
    check_restore_point_id(id);
    // Runs in the store and needs none of the folder's files, since the folder may be missing.
    store.git({store.place(), {}}, {"cat-file", "-e", id + "^{tree}"});
}

Placement plan_return(const Store& store, const std::string& id, const std::vector<Difference>& differences) {
    std::vector<std::string> removals;
    std::vector<std::string> writes;
    for (const auto& difference : differences) {
        (difference.status == 'A' ? removals : writes).push_back(difference.path);
    }
    const Tree wanted{store.folder(), store.place() / "restored.index"};
    store.git(wanted, {"read-tree", id});
    return {store, std::move(removals), std::move(writes), wanted.index};
}

std::string record(const Store& store, const Coverage& coverage, const std::string& message) {
    const auto tree = store.own_tree();
    Arguments commit{"commit-tree", first_line(store.git(tree, {"write-tree"}))};
    const auto last = store.try_git(tree, {"rev-parse", "-q", "--verify", "HEAD^{commit}"});
    if (last.status == 0) commit.insert(commit.end(), {"-p", first_line(last.output)});
    std::string id = first_line(store.git(tree, commit, message));
    // Saved before the restore point can be found: without this record it would seem to have left nothing
    // out.
    save_coverage(store.place(), id, coverage);
    store.git(tree, {"update-ref", "HEAD", id});
    return id;
}

std::optional<std::string> secure(const Store& store, Placement& placement, const Coverage& coverage,
                                  const std::string& message, const KeepSafetyPoint& keep, bool is_last_try) {
    std::string safety_point = record(store, coverage, message);
    store.sync();
    placement.fetch();
    if (!is_last_try && placement.is_outdated()) return {};
    if (keep) keep(safety_point);
    return safety_point;
}

Changes describe(const Store& store, const Tree& tree, const std::string& id,
                 const std::vector<Difference>& differences, bool is_complete) {
    Changes changes;
    std::vector<std::string> paths, longest;
    const std::vector<std::uint64_t> sizes = sizes_of(store, tree, differences);
    for (std::size_t i = 0; i < differences.size(); ++i) {
        changes.files.push_back({std::string{differences[i].status}, differences[i].path});
        // The longest files come last, since even the beginning of one would leave no room for others.
        (sizes[i] < most_read_of_a_diff / 4 ? paths : longest).push_back(differences[i].path);
    }
    bool is_whole = true;
    if (is_complete && longest.empty() && !paths.empty()) {
        is_whole = add_diff(changes.diff, store, tree, id, {});
    } else {
        for (const auto& part : {paths, longest}) {
            for (auto next = part.begin(); next != part.end() && is_whole;) {
                const auto end = next + std::min(paths_in_a_diff, part.end() - next);
                is_whole = add_diff(changes.diff, store, tree, id, {next, end});
                next = end;
            }
        }
    }
    if (changes.diff.size() > most_diff_bytes) changes.diff = short_files_first(changes.diff, is_whole);
    changes.diff = base::valid_utf8(changes.diff);
    if (changes.diff.size() > most_diff_bytes) {
        changes.diff =
            std::string{base::first_bytes(changes.diff, most_diff_bytes)}.append(truncation_marker);
    }
    return changes;
}

std::string create_restore_point(const fs::path& profile, const fs::path& folder, const std::string& message,
                                 std::stop_token stop) {
    Store store{profile, folder, std::move(stop)};
    store.prepare();
    remove_left_aside(store.folder());
    auto coverage = stage(store, store.own_tree());
    coverage.unheld = note_unheld(store.folder(), coverage);
    auto id = record(store, coverage, message);
    maintain_later(store.place());
    return id;
}

Json summarize_restore_point_coverage(const fs::path& profile, const fs::path& folder,
                                      const std::string& id) {
    return summarize(read_coverage(restore_point_store_path(profile, fs::weakly_canonical(folder)), id));
}

Changes list_restore_point_changes(const fs::path& profile, const fs::path& folder, const std::string& id,
                                   std::stop_token stop) {
    check_restore_point_id(id);
    const Store store{profile, folder, std::move(stop)};
    verify(store, id);
    const auto then = read_coverage(store.place(), id);
    auto now = stage(store, store.own_tree());
    const auto all = compare(store, store.own_tree(), id, now);
    const auto differences = without(without(all, left_out_paths(then)), omitted_paths(now));
    Changes changes = describe(store, store.own_tree(), id, differences, differences.size() == all.size());
    changes.lost = find_lost(store.folder(), then.unheld);
    return changes;
}

Restored restore_folder_to_restore_point(const fs::path& profile, const fs::path& folder,
                                         const std::string& id, const KeepSafetyPoint& keep) {
    check_restore_point_id(id);
    Store store{profile, folder};
    verify(store, id);
    std::error_code error;
    fs::create_directories(store.folder(), error);  // the run may have deleted it
    store.prepare();

    const auto then = read_coverage(store.place(), id);
    std::optional<Restored> restored;
    for (int tries = 1; !restored; ++tries)
        restored = try_to_restore(store, id, then, keep, tries == most_tries);
    make_empty_folders(store.folder(), then.empty_folders);
    keep_for_owner(store.folder(), then.owners_alone);
    maintain_later(store.place());
    return *restored;
}

}  // namespace restore_points
