#include "runs/request_text.h"

#include <algorithm>

#include "base/text.h"
#include "store/purposes.h"
#include "store/rights.h"
#include "store/task_members.h"

namespace runs {

namespace {

constexpr std::string_view mark_begin = "[[tavrel:";
constexpr std::string_view citation_begin = ":codex-file-citation{";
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

// Removes a mark at the end of a line. A mark that is the text of a link is meant to be read and stays.
void cut_trailing_mark(std::string& line) {
    const std::size_t start = line.find(mark_begin);
    if (start == std::string::npos) return;
    const std::string_view tail = base::trim_end(std::string_view{line}.substr(start));
    if (!tail.ends_with("]]") || contains(tail, "](")) return;
    line = base::trim_end(std::string_view{line}.substr(0, start));
}

// Returns the line without its mark, nullopt if the whole line is a mark.
std::optional<std::string> without_mark(std::string_view line) {
    const std::string_view shown = base::trim(line);
    if (shown.starts_with(mark_begin) && shown.ends_with("]]")) return std::nullopt;
    std::string rest{line};
    cut_trailing_mark(rest);
    return rest;
}

void cut_citations(std::string& line) {
    while (true) {
        const std::size_t start = line.find(citation_begin);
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
std::string without_link_targets(std::string_view text) {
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
    const std::string_view request = base::trim(continuation::request);
    const std::size_t heading = prompt.find(request);
    if (!prompt.starts_with(continuation::beginning) || heading == std::string_view::npos)
        return std::string{prompt};
    const std::string_view rest = prompt.substr(heading + request.size());
    return std::string{base::trim(rest.substr(0, rest.find(base::trim(continuation::report))))};
}

std::string request_alone(const Json& task) {
    std::string request = original_request(task);
    const std::size_t heading = store::is_from_agent(task) ? request.find("\n\n") : std::string::npos;
    return heading == std::string::npos ? request : request.substr(heading + 2);
}

std::string given_with(const Json& task) {
    if (const auto kept = base::optional_text(task, store::task::given)) return *kept;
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

std::optional<FollowUp> read_follow_up(const Json& task) {
    return store::purpose_of(task).goes_on ? read_wish(task) : std::nullopt;
}

bool only_asks_for_tools(const Json& task) {
    const auto wish = read_wish(task);
    return wish && wish->kind != FollowUp::go_on;
}

std::optional<FollowUp> read_wish(const Json& task) {
    if (!base::is_text(task, "status", "completed")) return std::nullopt;
    const std::string_view output = base::text(task, "output");
    const std::string tail = last_lines(output, 3);
    // A model without tools that calls one anyway writes the call into its answer.
    if (base::flag(task, "quick") &&
        (contains(tail, "[[tavrel:tools]]") || contains(output, "<invoke name=") ||
         contains(output, "<function_calls>")))
        return FollowUp{FollowUp::tools, {}};
    if (contains(tail, "[[tavrel:continue]]")) return FollowUp{FollowUp::go_on, {}};
    if (contains(tail, "[[tavrel:browser]]") && base::flag(task, store::task::browser) &&
        !base::flag(task, "needsBrowser"))
        return FollowUp{FollowUp::browser, {}};

    if (base::flag(task, store::task::own_setup) || !store::may_leave_its_folder(store::rights_of_run(task)))
        return std::nullopt;
    constexpr std::string_view mark = "[[tavrel:plugin ";
    const std::size_t start = tail.find(mark);
    if (start == std::string::npos) return std::nullopt;
    const std::string_view rest = std::string_view{tail}.substr(start + mark.size());
    const std::string_view name = base::first_characters(base::trim(rest.substr(0, rest.find("]]"))), 120);
    if (name.empty()) return std::nullopt;
    return FollowUp{FollowUp::plugin, std::string{name}};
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

std::string behind_earlier_parts(const Json& task, std::string_view part, const FindTask& find) {
    std::string answer{part};
    const auto put_before = [&](std::string earlier) {
        if (!earlier.empty() && !answer.empty()) earlier += "\n\n";
        answer.insert(0, earlier);
    };
    store::Record before;
    for (const Json* run = &task; run; run = before.get()) {
        put_before(std::string{base::text(*run, store::task::earlier_parts)});
        const std::string_view id = base::text(*run, store::task::part_before);
        before = id.empty() ? nullptr : find(id);
        if (before) put_before(without_marks(base::text(*before, "output")));
    }
    return answer;
}

std::string spoken(std::string_view answer) {
    for (const auto& [kind, list, member] : {std::tuple{"tavrel-news", "", "summary"},
                                             std::tuple{"tavrel-suggestions", "suggestions", "title"}}) {
        const std::string opening = std::string{fence} + kind;
        const std::size_t start = answer.find(opening);
        if (start == std::string_view::npos) continue;
        const std::string_view rest = answer.substr(start + opening.size());
        const Json data = base::read_json(rest.substr(0, rest.find(fence))).value_or(Json());
        const Json& first = *list ? base::array(data, list) : data;
        const std::string_view said =
            base::text(first.is_array() && !first.empty() ? first[0] : first, member);
        if (!base::trim(said).empty()) return std::string{said};
    }
    return std::string{answer};
}

std::string without_marks(std::string_view answer) {
    std::string kept;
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
        if (shown.starts_with(citation_begin) && shown.find('}') == shown.size() - 1) continue;
        auto line = without_mark(original);
        if (!line) continue;
        cut_citations(*line);
        kept.append(*line).append("\n");
    }
    return std::string{base::trim_end(kept)};
}

std::string without_wishes(std::string_view answer) {
    std::string kept;
    for (const std::string_view line : base::lines(answer))
        if (const auto rest = without_mark(line)) kept.append(*rest).append("\n");
    return std::string{base::trim_end(kept)};
}

std::string read_aloud(std::string_view answer) {
    std::string text = without_link_targets(without_marks(spoken(answer)));
    std::erase_if(text, [](char c) { return c == '*' || c == '#' || c == '`'; });
    return text;
}

}  // namespace runs
