#include "restore_points/restore_points.h"

#include <algorithm>

#include "base/failure.h"
#include "base/files.h"
#include "base/numbers.h"
#include "base/text.h"
#include "restore_points/maintenance.h"
#include "restore_points/operations.h"
#include "restore_points/uncovered_files.h"

namespace restore_points {

namespace fs = std::filesystem;

namespace {

constexpr std::ptrdiff_t max_diff_paths = 200;
constexpr std::size_t max_read_diff_bytes = 16 << 20;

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
    const auto outcome = store.try_git(tree, arguments, {}, max_read_diff_bytes - diff.size());
    const bool is_complete_diff = outcome.end_reason != platform::Outcome::output_too_long;
    if (is_complete_diff && outcome.status != 0) fail_with(outcome);
    diff += outcome.output;
    return is_complete_diff;
}

// Sorts the files of a diff by length. Git sorts them by name, and a long generated file could leave no room
// for those that the user has to read.
std::string short_files_first(std::string_view diff, bool is_complete_diff) {
    std::vector<std::string_view> files;
    while (!diff.empty()) {
        const auto length = std::min(diff.size(), diff.find("\ndiff --git ")) + 1;
        files.push_back(diff.substr(0, length));
        diff.remove_prefix(std::min(diff.size(), length));
    }
    std::ranges::stable_sort(files.begin(), files.end() - (is_complete_diff ? 0 : 1), {},
                             &std::string_view::size);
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
    const std::string object_sizes = store.git(tree, {"cat-file", "--batch-check=%(objectsize)"}, objects);
    std::vector<std::uint64_t> sizes;
    const std::vector<std::string_view> lines = base::lines(object_sizes);
    const auto size = [&](std::size_t i) { return base::parse_number<std::uint64_t>(lines[i]).value_or(0); };
    for (std::size_t i = 0; i + 1 < lines.size(); i += 2)
        sizes.push_back(std::max(size(i), size(i + 1)));
    return sizes;
}

std::optional<RestoreResult> try_to_restore(const Store& store, const std::string& id,
                                            const Coverage& original, const SaveSafetyPoint& save,
                                            bool is_last_try) {
    auto current = stage(store, store.own_tree());
    auto changes = compare(store, store.own_tree(), id, current);
    changes = remove_differences(remove_differences(std::move(changes), uncovered_paths(original)),
                                 omitted_paths(current));

    FileReplacement replacement = plan_restore(store, id, changes);
    if (const auto blocker = replacement.find_blocker()) {
        if (blocker->is_link) throw Failure{"A restore path points outside the folder"};
        throw Failure{blocker->path +
                      " cannot be put back: a file that no restore point holds is in its place; "
                      "nothing was changed"};
    }
    const auto safety_point =
        create_safety_point(store, replacement, current, before_restoring, save, is_last_try);
    if (!safety_point) return {};
    base::or_fail("Cannot remove a file created by the run", [&] { replacement.remove(); });
    replacement.write();
    RestoreResult restored{changes.size(), *safety_point};
    for (Difference& change : changes)
        restored.paths.push_back(std::move(change.path));
    return restored;
}

}  // namespace

void verify(const Store& store, const std::string& id) {
    check_restore_point_id(id);
    // Runs in the store and needs none of the folder's files, since the folder may be missing.
    store.git({store.path(), {}}, {"cat-file", "-e", id + "^{tree}"});
}

FileReplacement plan_restore(const Store& store, const std::string& id,
                             const std::vector<Difference>& differences) {
    std::vector<std::string> removals;
    std::vector<std::string> writes;
    for (const auto& difference : differences) {
        (difference.status == 'A' ? removals : writes).push_back(difference.path);
    }
    const Tree target{store.folder(), store.path() / "restored.index"};
    store.git(target, {"read-tree", id});
    return {store, std::move(removals), std::move(writes), target.index};
}

std::string save_restore_point(const Store& store, const Coverage& coverage, const std::string& message) {
    const auto tree = store.own_tree();
    Arguments commit{"commit-tree", first_line(store.git(tree, {"write-tree"}))};
    const auto last = store.try_git(tree, {"rev-parse", "-q", "--verify", "HEAD^{commit}"});
    if (last.status == 0) commit.insert(commit.end(), {"-p", first_line(last.output)});
    std::string id = first_line(store.git(tree, commit, message));
    // Saved before the restore point can be found: without this record it would seem to have left nothing
    // out.
    save_coverage(store.path(), id, coverage);
    store.git(tree, {"update-ref", "HEAD", id});
    return id;
}

std::optional<std::string> create_safety_point(const Store& store, FileReplacement& replacement,
                                               const Coverage& coverage, const std::string& message,
                                               const SaveSafetyPoint& save, bool is_last_try) {
    std::string safety_point = save_restore_point(store, coverage, message);
    store.sync();
    replacement.extract_new_files();
    if (!is_last_try && replacement.is_outdated()) return {};
    if (save) save(safety_point);
    return safety_point;
}

Changes describe_changes(const Store& store, const Tree& tree, const std::string& id,
                         const std::vector<Difference>& differences, bool is_complete) {
    Changes changes;
    std::vector<std::string> paths, long_files;
    const std::vector<std::uint64_t> sizes = sizes_of(store, tree, differences);
    for (std::size_t i = 0; i < differences.size(); ++i) {
        changes.files.push_back({std::string{differences[i].status}, differences[i].path});
        // The longest files come last, since even the beginning of one would leave no room for others.
        (sizes[i] < max_read_diff_bytes / 4 ? paths : long_files).push_back(differences[i].path);
    }
    bool is_complete_diff = true;
    if (is_complete && long_files.empty() && !paths.empty()) {
        is_complete_diff = add_diff(changes.diff, store, tree, id, {});
    } else {
        for (const auto& part : {paths, long_files}) {
            for (auto next = part.begin(); next != part.end() && is_complete_diff;) {
                const auto end = next + std::min(max_diff_paths, part.end() - next);
                is_complete_diff = add_diff(changes.diff, store, tree, id, {next, end});
                next = end;
            }
        }
    }
    if (changes.diff.size() > max_diff_bytes)
        changes.diff = short_files_first(changes.diff, is_complete_diff);
    changes.diff = base::valid_utf8(changes.diff);
    if (changes.diff.size() > max_diff_bytes) {
        changes.diff = std::string{base::first_bytes(changes.diff, max_diff_bytes)}.append(truncation_marker);
    }
    return changes;
}

std::string create_restore_point(const fs::path& profile, const fs::path& folder, const std::string& message,
                                 std::stop_token stop) {
    Store store{profile, folder, std::move(stop)};
    store.prepare();
    remove_temporary_files(store.folder());
    auto coverage = stage(store, store.own_tree());
    coverage.uncovered = record_uncovered_files(store.folder(), coverage);
    auto id = save_restore_point(store, coverage, message);
    maintain_later(store.path());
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
    const auto original = read_coverage(store.path(), id);
    auto current = stage(store, store.own_tree());
    const auto all = compare(store, store.own_tree(), id, current);
    const auto differences =
        remove_differences(remove_differences(all, uncovered_paths(original)), omitted_paths(current));
    Changes changes =
        describe_changes(store, store.own_tree(), id, differences, differences.size() == all.size());
    changes.lost = find_lost_files(store.folder(), original.uncovered);
    return changes;
}

RestoreResult restore_folder_to_restore_point(const fs::path& profile, const fs::path& folder,
                                              const std::string& id, const SaveSafetyPoint& save) {
    check_restore_point_id(id);
    Store store{profile, folder};
    verify(store, id);
    std::error_code error;
    fs::create_directories(store.folder(), error);  // the run may have deleted it
    store.prepare();

    const auto original = read_coverage(store.path(), id);
    std::optional<RestoreResult> restored;
    for (int tries = 1; !restored; ++tries)
        restored = try_to_restore(store, id, original, save, tries == max_tries);
    make_empty_folders(store.folder(), original.empty_folders);
    restrict_to_owner(store.folder(), original.owner_only);
    maintain_later(store.path());
    return *restored;
}

}  // namespace restore_points
