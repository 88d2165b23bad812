#include "runs/notification.h"

#include <algorithm>
#include <fmt/core.h>

#include "base/failure.h"
#include "base/localize.h"
#include "base/text.h"
#include "runs/request_text.h"
#include "runs/title.h"
#include "runs/why_failed.h"
#include "store/purposes.h"
#include "store/records.h"
#include "store/settings.h"
#include "store/task_members.h"
#include "store/tasks.h"

namespace runs {

namespace {

using store::Table;

constexpr std::size_t most_body = 180;

std::function<bool()> is_locked = [] { return false; };

Json place_of(const Json& task) {
    return {{"conversationId", store::chat_of(task)}, {"agentId", base::member(task, "agentId")}};
}

std::string name_in(store::Connection& db, Table table, std::string_view id, std::string_view fallback) {
    const store::Record record = store::load_record(db, table, id);
    return std::string{record ? base::text(*record, "name", fallback) : fallback};
}

// Returns as many whole words as fit.
std::string beginning_of(std::string_view text) {
    std::string beginning;
    std::size_t length = 0;
    for (const std::string_view word : base::words(text)) {
        length += base::count_characters(word) + (beginning.empty() ? 0 : 1);
        if (length > most_body) break;
        if (!beginning.empty()) beginning += ' ';
        beginning += word;
    }
    return beginning;
}

std::string title_of(store::Connection& db, std::string_view language, const Json& task) {
    const std::string agent = name_in(db, Table::agents, base::text(task, "agentId"), "Tavrel");
    const std::string schedule = name_in(db, Table::settings, base::text(task, "scheduleId"), "");
    if (const char* const title = store::purpose_of(task).title)
        return base::localize_text(language, title, {agent});
    if (!base::is_text(task, "status", "completed")) return base::localize_text(language, "failed", {agent});
    if (!schedule.empty()) return base::localize_text(language, "plan-done", {schedule});
    return base::localize_text(language, "done", {agent});
}

std::string body_of(store::Connection& db, std::string_view language, const Json& task) {
    if (store::purpose_of(task).is_part) return short_title(name_of_run(db, task));
    constexpr std::size_t says_enough = 80;
    std::string_view answer = base::text(task, store::task::last_answer);
    if (base::count_characters(answer) < says_enough) answer = base::text(task, "output");
    const std::string body = base::is_text(task, "status", "completed")
                                 ? beginning_of(read_aloud(answer))
                                 : failure_text(language, base::text(task, "failureKind", "other"));
    return body.empty() ? short_title(name_of_run(db, task)) : body;
}

std::vector<std::string> asked_now(const ApprovalReminder::Questions& questions, std::string_view run) {
    try {
        return questions(run);
    } catch (const std::exception&) {
        return {};
    }
}

void remind(store::Profile& profile, const Json& place) {
    std::string agent = "Agent";
    std::string language = "en";
    try {
        const auto db = profile.workspace.lock();
        agent = name_in(*db, Table::agents, base::text(place, "agentId"), agent);
        language = store::interface_language(*db);
    } catch (const Failure&) {
        // Use the defaults above.
    }
    notify(profile, base::localize_text(language, "waits-your-approval", {agent}),
           base::localize_text(language, "waits-tool-body"), place);
}

}  // namespace

void notify(store::Profile& profile, const std::string& title, const std::string& body, Json target,
            bool is_end) {
    if (profile.desktop.is_in_use()) return;
    std::string language = "en";
    try {
        const auto db = profile.workspace.lock();
        const store::Record wish = store::load_record(*db, Table::settings, "run-notifications");
        if (wish && !base::flag(*wish, "enabled", true)) return;
        language = store::interface_language(*db);
    } catch (const Failure&) {
        // Without the setting, rather notify too often than not at all.
    }
    if (!is_locked()) return profile.desktop.notify(title, body, std::move(target));
    const char* const said = is_end ? "done" : "news-while-locked";
    profile.desktop.notify(base::localize_text(language, said, {"Tavrel"}), "", std::move(target));
}

void set_lock(std::function<bool()> now) {
    is_locked = std::move(now);
}

void announce_end(store::Profile& profile, const Json& task) {
    const std::string_view status = base::text(task, "status");
    if (!store::purpose_of(task).is_announced || (status != "failed" && status != "completed")) return;
    std::string title;
    std::string body;
    {
        const auto db = profile.workspace.lock();
        const std::string language = store::interface_language(*db);
        title = title_of(*db, language, task);
        body = body_of(*db, language, task);
    }
    notify(profile, title, body, place_of(task), status == "completed");
}

void announce_question(store::Profile& profile, const Json& task) {
    if (!store::purpose_of(task).is_announced) return;
    std::string title;
    std::string body;
    {
        const auto db = profile.workspace.lock();
        const std::string agent = name_in(*db, Table::agents, base::text(task, "agentId"), "Tavrel");
        const std::string name = name_in(*db, Table::settings, base::text(task, "scheduleId"), agent);
        title = base::localize_text(store::interface_language(*db), "waits-your-approval", {name});
        body = short_title(name_of_run(*db, task));
    }
    notify(profile, title, body, place_of(task));
}

void announce_need(store::Profile& profile, const Json& task, const char* why) {
    if (!store::purpose_of(task).is_announced) return;
    std::string title, language;
    {
        const auto db = profile.workspace.lock();
        language = store::interface_language(*db);
        title = base::localize_text(language, "needs-you",
                                    {name_in(*db, Table::agents, base::text(task, "agentId"), "Tavrel")});
    }
    notify(profile, title, base::localize_text(language, why), place_of(task));
}

std::string failure_text(std::string_view language, std::string_view kind) {
    return base::localize_text(language, fmt::format("fail-{}", kind));
}

std::string told_outside(std::string_view language, std::string_view failure) {
    return language == "en" ? std::string{failure} : failure_text(language, why_failed(failure).kind);
}

ApprovalReminder::ApprovalReminder(store::Profile& profile, const Json& task, Questions questions,
                                   std::chrono::milliseconds between_looks) {
    background_.every(between_looks, [&profile, run = std::string{base::text(task, "id")},
                                      place = place_of(task), questions = std::move(questions),
                                      told = std::vector<std::string>{}](const std::stop_token&) mutable {
        std::vector<std::string> asked = asked_now(questions, run);
        const auto is_told = [&](const std::string& id) { return std::ranges::count(told, id) > 0; };
        if (asked.empty() || std::ranges::any_of(asked, is_told)) return;
        remind(profile, place);
        told = std::move(asked);
    });
}

}  // namespace runs
