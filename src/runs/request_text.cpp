#include "runs/request_text.h"

#include <algorithm>

#include "base/text.h"
#include "store/purposes.h"
#include "store/rights.h"
#include "store/task_members.h"

namespace runs {

namespace {

constexpr std::string_view marker_prefix = "[[tavrel:";
constexpr std::string_view citation_prefix = ":codex-file-citation{";
constexpr std::string_view fence = "```";

bool contains(std::string_view text, std::string_view part) {
    return text.find(part) != std::string_view::npos;
}

std::string last_lines(std::string_view text, std::size_t count) {
    const std::vector<std::string_view> lines = base::lines(base::trim(text));
    std::string tail;
    for (std::size_t i = lines.size() - std::min(count, lines.size()); i < lines.size(); ++i)
        tail.append(lines[i]).append("\n");
    return tail;
}

// Removes a marker at the end of a line. A marker that is the text of a link is meant to be read and stays.
void remove_trailing_marker(std::string& line) {
    const std::size_t start = line.find(marker_prefix);
    if (start == std::string::npos) return;
    const std::string_view tail = base::trim_end(std::string_view{line}.substr(start));
    if (!tail.ends_with("]]") || contains(tail, "](")) return;
    line = base::trim_end(std::string_view{line}.substr(0, start));
}

// Returns the line without its marker, nullopt if the whole line is a marker.
std::optional<std::string> remove_marker(std::string_view line) {
    const std::string_view shown = base::trim(line);
    if (shown.starts_with(marker_prefix) && shown.ends_with("]]")) return std::nullopt;
    std::string rest{line};
    remove_trailing_marker(rest);
    return rest;
}

void remove_citations(std::string& line) {
    while (true) {
        const std::size_t start = line.find(citation_prefix);
        const std::size_t end = line.find('}', start);
        if (start == std::string::npos || end == std::string::npos) return;
        const std::string_view before = base::trim_end(std::string_view{line}.substr(0, start));
        const std::string_view after = base::trim_start(std::string_view{line}.substr(end + 1));
        std::string joined{before};
        if (!before.empty() && !after.empty()) joined += ' ';
        line = joined.append(after);
    }
}

// Replaces links such as "[text](target)" by their text.
std::string remove_link_targets(std::string_view text) {
    std::string plain;
    while (true) {
        const std::size_t start = text.find('[');
        const std::size_t middle = text.find("](", start);
        const std::size_t end = text.find(')', middle);
        if (start == std::string_view::npos || middle == std::string_view::npos ||
            end == std::string_view::npos)
            return plain.append(text);
        const std::size_t last_start = text.rfind('[', middle);
        plain.append(text.substr(0, last_start));
        plain.append(text.substr(last_start + 1, middle - last_start - 1));
        text.remove_prefix(end + 1);
    }
}

}  // namespace

std::string original_request(const Json& task) {
    const std::string_view written = base::text(task, "chatPrompt");
    if (!base::trim(written).empty()) return std::string{written};
    const std::string_view prompt = base::text(task, "prompt");
    const std::string_view request = base::trim(continuation::request_heading);
    const std::size_t heading = prompt.find(request);
    if (!prompt.starts_with(continuation::prefix) || heading == std::string_view::npos)
        return std::string{prompt};
    const std::string_view rest = prompt.substr(heading + request.size());
    return std::string{base::trim(rest.substr(0, rest.find(base::trim(continuation::report_heading))))};
}

std::string request_without_sender(const Json& task) {
    std::string request = original_request(task);
    const std::size_t heading = store::is_from_agent(task) ? request.find("\n\n") : std::string::npos;
    return heading == std::string::npos ? request : request.substr(heading + 2);
}

std::string received_context(const Json& task) {
    if (const auto result = base::optional_text(task, store::task::received_context)) return *result;
    const std::string_view written = base::text(task, "chatPrompt");
    const std::string_view prompt = base::text(task, "prompt");
    if (base::trim(written).empty() || store::purpose_of(task).is_part ||
        base::flag(task, store::task::continued) || !base::member(task, "continuedFrom").is_null())
        return {};
    if (prompt.starts_with(written)) return std::string{prompt.substr(written.size())};
    return "\n\n" + std::string{prompt};
}

std::string language_text(const Json& task) {
    if (const auto text = base::optional_text(task, "languageText")) return *text;
    return original_request(task);
}

bool needs_browser(const Json& task) {
    static constexpr std::string_view words[] = {
        "prohlíž",        "prohliz",    "browser",   "přihlas",    "prihlas",
        "klikn",          "vyplň",      "vypln",     "formulář",   "formular",
        "registr",        "log in",     "login",     "sign in",    "sign up",
        "click",          "fill in",    "web form",  "screenshot", "snímek obrazovky",
        "navegador",      "navigateur", "navigator", "przeglądar", "browse",
        "anmeld",         "einlogg",    "klick",     "formulier",  "inloggen",
        "iniciar sesión", "connexion",  "accedi",    "zaloguj"};
    if (base::flag(task, store::task::continued) || base::flag(task, "needsBrowser")) return true;
    const std::string prompt = base::lower(base::text(task, "prompt"));
    return std::ranges::any_of(words, [&](std::string_view word) { return contains(prompt, word); });
}

std::optional<Continuation> read_continuation(const Json& task) {
    return store::purpose_of(task).may_continue ? read_any_continuation(task) : std::nullopt;
}

bool only_asks_for_tools(const Json& task) {
    const auto requested = read_any_continuation(task);
    return requested && requested->kind != Continuation::next_part;
}

std::optional<Continuation> read_any_continuation(const Json& task) {
    if (!base::text_equals(task, "status", "completed")) return std::nullopt;
    const std::string_view output = base::text(task, "output");
    const std::string tail = last_lines(output, 3);
    // A model without tools that calls one anyway writes the call into its answer.
    if (base::flag(task, "quick") &&
        (contains(tail, "[[tavrel:tools]]") || contains(output, "<invoke name=") ||
         contains(output, "<function_calls>")))
        return Continuation{Continuation::tools, {}};
    if (contains(tail, "[[tavrel:continue]]")) return Continuation{Continuation::next_part, {}};
    if (contains(tail, "[[tavrel:browser]]") && base::flag(task, store::task::browser) &&
        !base::flag(task, "needsBrowser"))
        return Continuation{Continuation::browser, {}};

    if (base::flag(task, store::task::personal_setup) ||
        !store::may_leave_its_folder(store::rights_of_run(task)))
        return std::nullopt;
    constexpr std::string_view plugin_marker = "[[tavrel:plugin ";
    const std::size_t start = tail.find(plugin_marker);
    if (start == std::string::npos) return std::nullopt;
    const std::string_view rest = std::string_view{tail}.substr(start + plugin_marker.size());
    const std::string_view name = base::first_characters(base::trim(rest.substr(0, rest.find("]]"))), 120);
    if (name.empty()) return std::nullopt;
    return Continuation{Continuation::plugin, std::string{name}};
}

Answer split_answer(const Json& task) {
    const std::string_view output = base::text(task, "output");
    const std::string_view last = base::trim(base::text(task, store::task::last_answer));
    const std::string_view whole = base::trim_end(output);
    // If the user sent messages during the run, the last text may only answer one of them.
    if (last.empty() || !whole.ends_with(last) || !base::array(task, store::task::follow_ups).empty())
        return {output, {}};
    const std::string_view before = base::trim_end(whole.substr(0, whole.size() - last.size()));
    if (before.empty()) return {output, {}};
    const std::size_t length = base::count_characters(last);
    if (length < 200 && 3 * length < base::count_characters(whole)) return {output, {}};
    return {last, before};
}

std::string prepend_earlier_parts(const Json& task, std::string_view part, const FindTask& find) {
    std::string answer{part};
    const auto prepend = [&](std::string earlier) {
        if (!earlier.empty() && !answer.empty()) earlier += "\n\n";
        answer.insert(0, earlier);
    };
    store::Record before;
    for (const Json* run = &task; run; run = before.get()) {
        prepend(std::string{base::text(*run, store::task::earlier_parts)});
        const std::string_view id = base::text(*run, store::task::previous_part);
        before = id.empty() ? nullptr : find(id);
        if (before) prepend(remove_markers(base::text(*before, "output")));
    }
    return answer;
}

std::string readable_text(std::string_view answer) {
    for (const auto& [kind, list, member] : {std::tuple{"tavrel-news", "", "summary"},
                                             std::tuple{"tavrel-suggestions", "suggestions", "title"}}) {
        const std::string opening = std::string{fence} + kind;
        const std::size_t start = answer.find(opening);
        if (start == std::string_view::npos) continue;
        const std::string_view rest = answer.substr(start + opening.size());
        const Json data = base::parse_json(rest.substr(0, rest.find(fence))).value_or(Json());
        const Json& first = *list ? base::array(data, list) : data;
        const std::string_view first_text =
            base::text(first.is_array() && !first.empty() ? first[0] : first, member);
        if (!base::trim(first_text).empty()) return std::string{first_text};
    }
    return std::string{answer};
}

std::string remove_markers(std::string_view answer) {
    std::string result;
    bool in_posts = false;
    for (const std::string_view original : base::lines(answer)) {
        const std::string_view shown = base::trim(original);
        if (in_posts) {
            in_posts = !shown.starts_with(fence);
            continue;
        }
        if (shown.starts_with("```tavrel-posts")) {
            in_posts = !contains(shown.substr(fence.size()), fence);
            continue;
        }
        if (shown.starts_with(citation_prefix) && shown.find('}') == shown.size() - 1) continue;
        auto line = remove_marker(original);
        if (!line) continue;
        remove_citations(*line);
        result.append(*line).append("\n");
    }
    return std::string{base::trim_end(result)};
}

std::string remove_continuation_markers(std::string_view answer) {
    std::string result;
    for (const std::string_view line : base::lines(answer))
        if (const auto rest = remove_marker(line)) result.append(*rest).append("\n");
    return std::string{base::trim_end(result)};
}

std::string to_plain_text(std::string_view answer) {
    std::string text = remove_link_targets(remove_markers(readable_text(answer)));
    std::erase_if(text, [](char c) { return c == '*' || c == '#' || c == '`'; });
    return text;
}

}  // namespace runs
