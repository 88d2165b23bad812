#include "runs/handoff.h"

#include <algorithm>
#include <fmt/format.h>

#include "base/text.h"
#include "providers/activity.h"
#include "runs/changes.h"
#include "store/task_members.h"

namespace runs {

namespace {

using restore_points::Change;

constexpr std::size_t max_files = 40;
constexpr std::size_t max_steps = 12;

void add_section(std::string& text, std::string_view heading, const std::vector<std::string>& lines) {
    if (!lines.empty()) text += fmt::format("\n\n{}\n{}", heading, base::join(lines, "\n"));
}

void add_plan(std::string& text, const Json& plan) {
    std::vector<std::string> done, remaining;
    for (const Json& step : plan) {
        auto& lines = base::text_equals(step, "status", "completed") ? done : remaining;
        lines.push_back(fmt::format("- {}", base::text(step, "text")));
    }
    add_section(text, "Already done:", done);
    add_section(text, "Still to do:", remaining);
}

std::vector<std::string> file_lines(const std::vector<Change>& changed) {
    std::vector<std::string> lines;
    for (const Change& change : changed) {
        if (lines.size() == max_files) {
            lines.push_back(fmt::format("- and {} more", changed.size() - max_files));
            break;
        }
        lines.push_back(fmt::format("- {} {}", change.status, base::valid_utf8(change.path)));
    }
    return lines;
}

// Returns the last steps of the account that worked last. Omits waits and retries, of which there are often
// many.
std::vector<std::string> last_steps(const Json& task) {
    constexpr std::string_view no_steps[] = {"say", "wait", "retry"};
    const Json activity = providers::stored_steps(task);
    std::vector<std::string> lines;
    for (auto entry = activity.rbegin(); entry != activity.rend() && lines.size() < max_steps; ++entry) {
        if (base::text_equals(*entry, "kind", "switch")) break;
        if (std::ranges::count(no_steps, base::text(*entry, "kind")) == 0)
            lines.push_back("- " + base::shorten(base::collapse_spaces(base::text(*entry, "text")), 200));
    }
    std::ranges::reverse(lines);
    return lines;
}

// Returns the texts of all accounts that worked on the task, since the last one may have written very little.
std::string answer_so_far(const Json& task) {
    std::string written;
    for (const Json& attempt : base::array(task, store::task::attempts))
        written.append(base::text(attempt, "said")).append("\n\n");
    written += base::text(task, store::task::partial_answer);
    return std::string{base::trim(written)};
}

std::string describe(const Json& task, const std::vector<Change>& changed) {
    std::string text =
        "Continue from where it stopped: do not redo finished work and do not undo its changes.";
    add_plan(text, base::array(task, "plan"));
    add_section(text, "Files it already changed:", file_lines(changed));
    add_section(text, "Its last steps:", last_steps(task));
    const std::string written = answer_so_far(task);
    if (!written.empty())
        text += fmt::format("\n\nIts last words:\n{}", base::last_characters(written, 1500));
    return text;
}

}  // namespace

std::vector<Change> changed_files(const std::filesystem::path& profile, const Json& task) {
    if (base::text(task, store::task::restore_point).empty() ||
        base::text(task, store::task::work_folder).empty())
        return {};
    try {
        return list_changes(profile, task).files;
    } catch (const std::exception&) {
        return {};
    }
}

std::string handoff_text(const Json& task, const std::vector<Change>& changed) {
    return "Another account started this request and hit its usage limit. " + describe(task, changed);
}

std::string progress_text(const Json& task, const std::vector<Change>& changed) {
    return "An earlier run worked on this request and ended before it was done. " + describe(task, changed);
}

std::string unfinished_answer(const Json& task) {
    constexpr std::string_view ends[] = {"cancelled", "failed", "interrupted"};
    const std::string written = answer_so_far(task);
    const std::vector<std::string> steps = last_steps(task);
    if (std::ranges::count(ends, base::text(task, "status")) == 0 || (written.empty() && steps.empty()))
        return {};
    std::string text = "(This answer ended before it was done.)";
    add_section(text, "Last steps:", steps);
    return written.empty() ? text : text + "\n\n" + written;
}

}  // namespace runs
