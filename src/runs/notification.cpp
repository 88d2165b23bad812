#include "runs/notification.h"

#include <algorithm>
#include <fmt/core.h>

#include "base/failure.h"
#include "base/localize.h"
#include "base/text.h"
#include "runs/failure_cause.h"
#include "runs/request_text.h"
#include "runs/title.h"
#include "store/purposes.h"
#include "store/records.h"
#include "store/settings.h"
#include "store/task_members.h"
#include "store/tasks.h"

namespace runs {

namespace {

using store::Table;

constexpr std::size_t max_body_length = 180;

std::function<bool()> is_locked = [] { return false; };

Json notification_target(const Json& task) {
    return {{"conversationId", store::chat_of(task)}, {"agentId", base::member(task, "agentId")}};
}

std::string load_name(store::Connection& db, Table table, std::string_view id, std::string_view fallback) {
    const store::Record record = store::load_record(db, table, id);
    return std::string{record ? base::text(*record, "name", fallback) : fallback};
}

// Returns as many whole words as fit.
std::string shorten_to_words(std::string_view text) {
    std::string beginning;
    std::size_t length = 0;
    for (const std::string_view word : base::words(text)) {
        length += base::count_characters(word) + (beginning.empty() ? 0 : 1);
        if (length > max_body_length) break;
        if (!beginning.empty()) beginning += ' ';
        beginning += word;
    }
    return beginning;
}

std::string title_of(store::Connection& db, std::string_view language, const Json& task) {
    const std::string agent = load_name(db, Table::agents, base::text(task, "agentId"), "Tavrel");
    const std::string schedule = load_name(db, Table::settings, base::text(task, "scheduleId"), "");
    if (const char* const title = store::purpose_of(task).title)
        return base::localize_text(language, title, {agent});
    if (!base::text_equals(task, "status", "completed"))
        return base::localize_text(language, "failed", {agent});
    if (!schedule.empty()) return base::localize_text(language, "plan-done", {schedule});
    return base::localize_text(language, "done", {agent});
}

std::string body_of(store::Connection& db, std::string_view language, const Json& task) {
    if (store::purpose_of(task).is_part) return short_title(name_of_run(db, task));
    constexpr std::size_t min_answer_length = 80;
    std::string_view answer = base::text(task, store::task::last_answer);
    if (base::count_characters(answer) < min_answer_length) answer = base::text(task, "output");
    const std::string body = base::text_equals(task, "status", "completed")
                                 ? shorten_to_words(to_plain_text(answer))
                                 : failure_text(language, base::text(task, "failureKind", "other"));
    return body.empty() ? short_title(name_of_run(db, task)) : body;
}

std::vector<std::string> load_open_approvals(const ApprovalReminder::OpenApprovals& open_approvals,
                                             std::string_view run) {
    try {
        return open_approvals(run);
    } catch (const std::exception&) {
        return {};
    }
}

void send_reminder(store::Profile& profile, const Json& target) {
    std::string agent = "Agent";
    std::string language = "en";
    try {
        const auto db = profile.workspace.lock();
        agent = load_name(*db, Table::agents, base::text(target, "agentId"), agent);
        language = store::interface_language(*db);
    } catch (const Failure&) {
        // Use the defaults above.
    }
    notify(profile, base::localize_text(language, "waits-your-approval", {agent}),
           base::localize_text(language, "waits-tool-body"), target);
}

}  // namespace

void notify(store::Profile& profile, const std::string& title, const std::string& body, Json target,
            bool is_end) {
    if (profile.desktop.is_app_focused()) return;
    std::string language = "en";
    try {
        const auto db = profile.workspace.lock();
        const store::Record setting = store::load_record(*db, Table::settings, "run-notifications");
        if (setting && !base::flag(*setting, "enabled", true)) return;
        language = store::interface_language(*db);
    } catch (const Failure&) {
        // Without the setting, rather notify too often than not at all.
    }
    if (!is_locked()) return profile.desktop.notify(title, body, std::move(target));
    const char* const title_key = is_end ? "done" : "news-while-locked";
    profile.desktop.notify(base::localize_text(language, title_key, {"Tavrel"}), "", std::move(target));
}

void set_lock_check(std::function<bool()> check) {
    is_locked = std::move(check);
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
    notify(profile, title, body, notification_target(task), status == "completed");
}

void announce_approval_request(store::Profile& profile, const Json& task) {
    if (!store::purpose_of(task).is_announced) return;
    std::string title;
    std::string body;
    {
        const auto db = profile.workspace.lock();
        const std::string agent = load_name(*db, Table::agents, base::text(task, "agentId"), "Tavrel");
        const std::string name = load_name(*db, Table::settings, base::text(task, "scheduleId"), agent);
        title = base::localize_text(store::interface_language(*db), "waits-your-approval", {name});
        body = short_title(name_of_run(*db, task));
    }
    notify(profile, title, body, notification_target(task));
}

void announce_user_needed(store::Profile& profile, const Json& task, const char* why) {
    if (!store::purpose_of(task).is_announced) return;
    std::string title, language;
    {
        const auto db = profile.workspace.lock();
        language = store::interface_language(*db);
        title = base::localize_text(language, "needs-you",
                                    {load_name(*db, Table::agents, base::text(task, "agentId"), "Tavrel")});
    }
    notify(profile, title, base::localize_text(language, why), notification_target(task));
}

std::string failure_text(std::string_view language, std::string_view kind) {
    return base::localize_text(language, fmt::format("fail-{}", kind));
}

std::string localized_failure(std::string_view language, std::string_view failure) {
    return language == "en" ? std::string{failure} : failure_text(language, classify_failure(failure).kind);
}

ApprovalReminder::ApprovalReminder(store::Profile& profile, const Json& task, OpenApprovals open_approvals,
                                   std::chrono::milliseconds interval) {
    background_.every(interval, [&profile, run = std::string{base::text(task, "id")},
                                 target = notification_target(task), approvals = std::move(open_approvals),
                                 notified_ids = std::vector<std::string>{}](const std::stop_token&) mutable {
        std::vector<std::string> open_ids = load_open_approvals(approvals, run);
        const auto was_notified = [&](const std::string& id) {
            return std::ranges::count(notified_ids, id) > 0;
        };
        if (open_ids.empty() || std::ranges::any_of(open_ids, was_notified)) return;
        send_reminder(profile, target);
        notified_ids = std::move(open_ids);
    });
}

}  // namespace runs
