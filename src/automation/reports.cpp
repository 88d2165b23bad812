#include "automation/reports.h"

#include <algorithm>
#include <fmt/format.h>
#include <set>

#include "automation/due.h"
#include "automation/schedule.h"
#include "base/localize.h"
#include "base/text.h"
#include "base/time.h"
#include "knowledge/news/watched_pages.h"
#include "runs/continuation.h"
#include "runs/title.h"
#include "store/agent_record.h"
#include "store/chats/conversations.h"
#include "store/chats/listing.h"
#include "store/chats/messages.h"
#include "store/chats/organization.h"
#include "store/records.h"
#include "store/settings.h"
#include "store/task_members.h"
#include "store/task_states.h"

namespace automation {

namespace {

using store::Connection;
using store::Purpose;
using store::Record;
using store::Table;

bool can_reuse_chat(Connection& db, const accounts::AllRuns& runs, const std::string& chat, const Json& agent,
                    const std::string& account) {
    const Record header = store::load_agent_chat_header(db, chat, base::text(agent, "id"));
    return header && base::text_equals(*header, "accountId", account) &&
           base::text(*store::load_organization(db, chat), "projectId") == store::first_project(agent) &&
           std::ranges::none_of(*runs, [&](const auto& run) {
               return run->conversation == chat && run->purpose->chat == Purpose::user;
           });
}

// Whether the answer is the one that regular checks are asked to give if there is nothing new.
bool says_nothing_new(std::string_view answer) {
    answer = base::trim(answer);
    const std::size_t start = std::min(answer.find_first_not_of(".\""), answer.size());
    answer = answer.substr(start, answer.find_last_not_of(".\"") + 1 - start);
    return base::ascii_lower(answer) == base::ascii_lower("NIC NOVÉHO");
}

// Posts a message in the agent's own chat that refers to the report.
void announce_report(store::Workspace& workspace, const Json& task, const Json& schedule) {
    const std::string_view report = base::text(task, "conversationId");
    const std::string chat = report.empty() ? "" : find_user_chat(workspace, base::text(task, "agentId"));
    if (chat.empty() || chat == report) return;
    const std::string_view name = base::text(schedule, "name");
    const int minute = moment_at(base::now_seconds()).minute;
    const auto db = workspace.lock();
    store::append_message(*db, chat, "assistant",
                          base::localize_text(store::interface_language(*db), "plan-ready-in-chat",
                                              {std::string{base::trim(name).empty() ? "Tavrel" : name},
                                               fmt::format("{:02}:{:02}", minute / 60, minute % 60)}),
                          {{"reportConversation", report}, {"scheduleId", base::member(schedule, "id")}});
}

}  // namespace

std::string report_chat(Connection& db, const accounts::AllRuns& runs, const Json& schedule,
                        const Json& agent, const std::string& account) {
    const std::string last{base::text(schedule, "conversationId")};
    return can_reuse_chat(db, runs, last, agent, account) ? last
                                                          : new_report_chat(db, schedule, agent, account);
}

std::string new_report_chat(Connection& db, const Json& schedule, const Json& agent,
                            const std::string& account) {
    const std::string chat =
        store::create_conversation(db, account, store::first_project(agent), base::text(agent, "id"));
    runs::title_conversation(db, chat, base::text(schedule, "name"));
    return chat;
}

std::vector<std::string> report_chats(store::Workspace& workspace) {
    const accounts::AllRuns runs = accounts::run_figures(workspace);
    std::set<std::string, std::less<>> chats;
    for (const auto& run : *runs) {
        if (run->purpose->chat == Purpose::reports) chats.emplace(run->conversation);
    }
    {
        const auto db = workspace.lock();
        for (const Record& schedule :
             store::find_records(*db, Table::settings, {.id_prefix = schedule_prefix}))
            chats.emplace(base::text(*schedule, "conversationId"));
    }
    chats.erase("");
    for (const auto& run : *runs) {
        if (run->purpose->chat != Purpose::user) continue;
        if (const auto chat = chats.find(run->conversation); chat != chats.end()) chats.erase(chat);
    }
    return {chats.begin(), chats.end()};
}

std::string find_user_chat(store::Workspace& workspace, std::string_view agent) {
    const std::vector<std::string> reports = report_chats(workspace);
    const accounts::AllRuns runs = accounts::run_figures(workspace);
    const auto is_reserved = [&](const std::string& chat) {
        return std::ranges::count(reports, chat) > 0 || std::ranges::any_of(*runs, [&](const auto& run) {
                   return run->conversation == chat && run->purpose->chat == Purpose::colleagues;
               });
    };
    const store::Search search{.agent = std::string{agent}, .kind = "native"};
    const store::SearchResults found = store::find_conversations(*workspace.lock(), search);
    const Json list = store::list_conversations(found, search);
    for (const Json& item : base::array(list, "items")) {
        const std::string id{base::text(item, "id")};
        if (!id.empty() && !is_reserved(id)) return id;
    }
    return {};
}

bool was_reported_today(store::Profile& profile, std::string_view id, std::string_view failure) {
    const auto db = profile.workspace.lock();
    const Record stored = store::load_record(*db, Table::settings, id);
    const Json reported{{"failure", failure}, {"date", moment_at(base::now_seconds()).date}};
    if (!stored || base::member(*stored, reported_failure) == reported) return stored != nullptr;
    if (profile.desktop.is_app_focused()) return false;  // no notification appears then
    Json schedule = *stored;
    schedule[reported_failure] = reported;
    store::save_record(*db, Table::settings, schedule);
    return false;
}

void record_report(runs::FinishedRun& finished) {
    Json& task = finished.task;
    const std::string_view id = base::text(task, "scheduleId");
    if (id.empty()) return;
    if (base::text_equals(task, "status", "failed"))
        finished.is_user_notified = was_reported_today(finished.profile, id, base::text(task, "failureKind"));
    if (!base::text_equals(task, "status", "completed")) return;
    news::mark_changes_reported(*finished.profile.workspace.lock(), id, task);
    if (runs::next_request(task)) return;  // the report is not complete yet
    Json schedule;
    {
        const auto db = finished.profile.workspace.lock();
        const Record stored = store::load_record(*db, Table::settings, id);
        if (!stored) return;
        schedule = *stored;
        // The output of some agents also contains intermediate messages, so the final answer is checked too.
        task["quiet"] =
            base::flag(schedule, "watch") && (says_nothing_new(base::text(task, "output")) ||
                                              says_nothing_new(base::text(task, store::task::last_answer)));
        store::save_record(*db, Table::tasks, task);
        // The task may be an older one that the user has retried. An unfinished newer task stays the last
        // one.
        const Record last = store::load_record(*db, Table::tasks, base::text(schedule, "lastTaskId"));
        if (!last || std::ranges::count(store::ended_task_states, base::text(*last, "status")) > 0)
            schedule["lastTaskId"] = task["id"];
        schedule["lastResult"] = base::flag(task, "quiet") ? "quiet" : "reported";
        schedule["lastFinishedAt"] = base::now_seconds();
        schedule[reported_failure] = nullptr;
        store::save_record(*db, Table::settings, schedule);
    }
    if (!base::flag(task, "quiet")) announce_report(finished.profile.workspace, task, schedule);
}

}  // namespace automation
