#include "knowledge/news/watched_pages.h"

#include <algorithm>
#include <fmt/format.h>
#include <unordered_set>

#include "base/text.h"
#include "base/time.h"
#include "knowledge/news/fetch.h"
#include "knowledge/news/page_text.h"
#include "net/online.h"
#include "store/records.h"

namespace news {

namespace {

constexpr std::size_t max_lines = 40;
constexpr std::size_t max_report_length = 6000;
constexpr std::string_view not_available = "[PAGE NOT AVAILABLE";

std::string copies_id(std::string_view schedule) {
    return "watch-pages:" + std::string{schedule};
}

// Returns the lines of `text` that `other` doesn't have, each after `prefix`.
std::string lines_only_in(std::string_view text, std::string_view other, std::string_view prefix) {
    const std::vector<std::string_view> others = base::split(other, '\n');
    const std::unordered_set<std::string_view> known{others.begin(), others.end()};
    std::string found;
    std::size_t count = 0;
    for (const std::string_view line : base::split(text, '\n')) {
        if (known.contains(line)) continue;
        found.append(prefix).append(line).append("\n");
        if (++count == max_lines) break;
    }
    return found;
}

std::string difference(std::string_view before, std::string_view now) {
    const std::string lines = lines_only_in(now, before, "+ ") + lines_only_in(before, now, "- ");
    return lines.empty() ? "The order of the text changed; no line was added or removed." : lines;
}

// Returns the last readable text of a page. While the page is unavailable, its copy keeps that text after the
// error, so that only new changes count once it is back.
std::string_view last_readable_text(std::string_view copy) {
    if (!copy.starts_with(not_available)) return copy;
    const std::size_t end = copy.find('\n');
    return end == std::string_view::npos ? std::string_view{} : copy.substr(end + 1);
}

std::string copy_of(const WatchedPage& page, std::string_view before) {
    const std::string_view last_text = last_readable_text(before);
    return page.is_readable() || last_text.empty() ? page.text : fmt::format("{}\n{}", page.text, last_text);
}

// Returns the copies that match what the user knows. Rejecting the task counts as well, since its request
// shows the changes.
Json reported_pages(store::Connection& db, const store::Record& copies) {
    if (!copies) return nullptr;
    const store::Record reporting_task =
        store::load_record(db, store::Table::tasks, base::text(*copies, "toldBy"));
    const bool is_reported = !reporting_task || base::text_equals(*reporting_task, "status", "completed") ||
                             base::text_equals(*reporting_task, "status", "rejected");
    return base::member(*copies, is_reported ? "pages" : "toldBefore");
}

store::Record load_copies(store::Connection& db, std::string_view schedule) {
    return store::load_record(db, store::Table::settings, copies_id(schedule));
}

std::string describe_first_check(const WatchedPage& page) {
    return fmt::format("\n{}: first check by the app (no earlier copy to compare).{}\n", page.url,
                       page.is_readable() ? "" : " " + page.text);
}

std::vector<FetchResult> fetch_pages(const std::vector<std::string>& urls, const std::stop_token& stop) {
    std::vector<FetchResult> pages;
    for (const std::string& address : urls)
        pages.push_back(fetch_page(address, stop));
    return pages;
}

}  // namespace

bool WatchedPage::is_readable() const {
    return !text.starts_with(not_available);
}

std::vector<WatchedPage> load_pages(const std::vector<std::string>& urls, const std::stop_token& stop) {
    std::vector<FetchResult> fetched = fetch_pages(urls, stop);
    if (!fetched.empty() && std::ranges::all_of(fetched, &FetchResult::may_be_offline) &&
        net::wait_for_network(stop))
        fetched = fetch_pages(urls, stop);
    std::vector<WatchedPage> pages;
    for (std::size_t i = 0; i < urls.size(); ++i) {
        const FetchResult& page = fetched[i];
        pages.push_back({urls[i], page.problem.empty()
                                      ? page_text(page.text)
                                      : fmt::format("{}: {}]", not_available, page.problem)});
    }
    return pages;
}

std::string compare_with_copies(store::Connection& db, std::string_view schedule,
                                const std::vector<WatchedPage>& pages) {
    const Json known = reported_pages(db, load_copies(db, schedule));
    std::string report;
    for (const WatchedPage& page : pages) {
        const auto before = base::optional_text(known, page.url);
        const std::string now = copy_of(page, before.value_or(""));
        if (!before) {
            report += describe_first_check(page);
        } else if (*before != now) {
            report +=
                fmt::format("\n{} changed since the last check:\n{}", page.url, difference(*before, now));
        }
    }
    return std::string{base::first_characters(report, max_report_length)};
}

void save_copies(store::Connection& db, std::string_view schedule, const std::vector<WatchedPage>& pages,
                 std::string_view task) {
    const store::Record before = load_copies(db, schedule);
    const Json known = reported_pages(db, before);
    const Json earlier_changes = before ? base::member(*before, "changes") : Json();
    const std::int64_t now = base::now_seconds();
    Json copies = Json::object();
    Json changes = Json::object();
    for (const WatchedPage& page : pages) {
        const auto known_text = base::optional_text(known, page.url);
        const std::string copy = copy_of(page, known_text.value_or(""));
        const bool is_reported = !task.empty() && known_text != copy;
        changes[page.url] =
            is_reported ? Json{{"taskId", task}, {"at", now}} : base::member(earlier_changes, page.url);
        copies[page.url] = copy;
    }
    Json record = {{"id", copies_id(schedule)},
                   {"kind", "watch-pages"},
                   {"pages", std::move(copies)},
                   {"changes", std::move(changes)},  // last change of each page and the task that reported it
                   {"at", now}};
    if (!task.empty()) record.update({{"toldBy", task}, {"toldBefore", known}});
    store::force_save_record(db, store::Table::settings, record);
}

void mark_changes_reported(store::Connection& db, std::string_view schedule, const Json& task) {
    const store::Record copies = load_copies(db, schedule);
    if (!copies) return;
    const store::Record reporting_task =
        store::load_record(db, store::Table::tasks, base::text(*copies, "toldBy"));
    if (!reporting_task || base::member(*reporting_task, "id") == base::member(task, "id") ||
        base::member(*reporting_task, "prompt") != base::member(task, "prompt"))
        return;
    Json record = *copies;
    record["toldBy"] = task["id"];
    store::force_save_record(db, store::Table::settings, record);
}

void delete_copies(store::Connection& db, std::string_view schedule) {
    store::force_delete_record(db, store::Table::settings, copies_id(schedule));
}

}  // namespace news
