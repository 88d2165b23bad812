#include "phone/views/work.h"

#include <algorithm>
#include <array>
#include <ranges>

#include "base/text.h"

namespace phone {

namespace {

constexpr std::size_t max_activity = 40;
constexpr std::size_t max_results = 6;

std::int64_t start_time(const RunCache::Run* run) {
    constexpr std::int64_t milliseconds = 1'000'000'000'000;
    const std::int64_t stored = run ? (*run)->created.value_or(0) : 0;
    return stored > milliseconds ? stored / 1000 : stored;
}

std::string_view shown_status(std::string_view status) {
    constexpr std::pair<std::string_view, std::string_view> words[] = {
        {"queued", "running"}, {"running", "running"}, {"waiting-approval", "waiting"},
        {"completed", "done"}, {"failed", "failed"},   {"error", "failed"},
        {"blocked", "failed"}};
    for (const auto& [stored, shown] : words)
        if (status == stored) return shown;
    return {};
}

std::string_view shorten(std::string_view text, std::size_t max_length) {
    return base::first_characters(text, max_length);
}

}  // namespace

WorkOverview::WorkOverview(store::Workspace& workspace, RunCache& run_cache,
                           const store::CachedList<ShownAgent>& agents)
    : workspace_(workspace), run_cache_(run_cache), agents_(agents), all_(accounts::run_figures(workspace)) {
    for (const RunCache::Run& one : *all_ | std::views::reverse) {
        const Run run = &one;
        if (one->is_hidden || !one->purpose->is_work) continue;
        runs_.push_back(run);
        AgentRuns& agent = by_agent_[one->agent];
        // Many runs have the same second. The newest record comes first and counts as the latest.
        if (!agent.latest || start_time(run) > start_time(agent.latest)) agent.latest = run;
        if (one->status == "waiting-approval" && !agent.waiting) agent.waiting = run;
        if (one->status == "running" && !agent.running) agent.running = run;
        agent.has_queued |= one->status == "queued";
        std::int64_t& latest = latest_of_project_[one->project];
        latest = std::max(latest, start_time(run));
    }
    by_time_ = runs_;
    std::ranges::stable_sort(by_time_, std::ranges::greater{}, start_time);
}

WorkOverview::AgentRuns WorkOverview::runs_of(std::string_view agent) const {
    const auto found = by_agent_.find(agent);
    return found == by_agent_.end() ? AgentRuns{} : found->second;
}

std::string_view WorkOverview::status_of(const ShownAgent& agent) const {
    const AgentRuns work = runs_of(agent.id);
    if (work.waiting) return "waiting";
    if (work.running) return "busy";
    if (work.has_queued) return "queued";
    return work.latest && shown_status((*work.latest)->status) == "failed" ? "failed" : "free";
}

Json WorkOverview::chats() const {
    constexpr std::size_t max_preview_length = 90;
    std::vector<std::pair<std::int64_t, Json>> chats;
    for (const auto& agent : agents_) {
        const AgentRuns work = runs_of(agent->id);
        if (!work.latest) continue;
        const ShownRun& latest = load_run(work.latest);
        Json live;
        const std::string preview{
            shorten(latest.answer.empty() ? latest.name : latest.answer, max_preview_length)};
        if (work.running && !load_run(work.running).step.is_null())
            live = shorten(base::text(load_run(work.running).step, "text"), max_preview_length);
        const std::int64_t at = start_time(work.latest);
        // With null, the phone opens the agent's own chat. A message must not become part of a report or of
        // an answer to a colleague.
        const auto chat = (*work.latest)->purpose->chat;
        const bool is_internal_chat = chat == store::Purpose::reports || chat == store::Purpose::colleagues;
        chats.emplace_back(at, Json{{"agentId", agent->id},
                                    {"conversationId", is_internal_chat ? Json() : latest.conversation},
                                    {"at", at},
                                    {"preview", preview},
                                    {"live", live}});
    }
    std::ranges::stable_sort(chats, std::ranges::greater{}, &std::pair<std::int64_t, Json>::first);
    Json list = Json::array();
    for (auto& chat : chats)
        list.push_back(std::move(chat.second));
    return list;
}

template <class Show>
Json WorkOverview::list(std::string_view status, std::string_view or_status, Show&& show) const {
    Json list = Json::array();
    for (const Run run : runs_)
        if ((*run)->status == status || (*run)->status == or_status)
            list.push_back(show(**run, load_run(run)));
    return list;
}

Json WorkOverview::approvals() const {
    const std::string_view status = "waiting-approval";
    return list(status, status, [](const accounts::RunFigures& run, const ShownRun& shown) {
        return Json{{"id", shown.id},
                    {"agentId", run.agent},
                    {"conversationId", shown.conversation},
                    {"prompt", shown.name},
                    {"need", "Potřebuje tvoje schválení"},
                    {"approval", shown.approval}};
    });
}

Json WorkOverview::running() const {
    return list("running", "queued", [](const accounts::RunFigures& run, const ShownRun& shown) {
        return Json{{"id", shown.id},
                    {"agentId", run.agent},
                    {"conversationId", shown.conversation},
                    {"status", run.status},
                    {"prompt", shorten(shown.name, 160)},
                    {"last", base::text(shown.step, "text")},
                    {"step", shown.step}};
    });
}

Json WorkOverview::activity() const {
    Json list = Json::array();
    for (const Run run : by_time_) {
        if (list.size() == max_activity) break;
        const std::string_view status = shown_status((*run)->status);
        if (status.empty()) continue;
        const ShownRun& shown = load_run(run);
        list.push_back({{"id", shown.id},
                        {"agentId", (*run)->agent},
                        {"status", status},
                        {"text", shorten(shown.name, 70)},
                        {"at", start_time(run)}});
    }
    return list;
}

Json WorkOverview::results(std::int64_t since) const {
    Json list = Json::array();
    for (const Run run : by_time_) {
        if (list.size() == max_results || start_time(run) <= since) break;
        if ((*run)->status != "completed") continue;
        const ShownRun& shown = load_run(run);
        if (shown.answer.empty()) continue;
        list.push_back({{"id", shown.id},
                        {"agentId", (*run)->agent},
                        {"conversationId", shown.conversation},
                        {"title", shorten(shown.name, 34)},
                        {"summary", shown.answer},
                        {"image", shown.image},
                        {"at", start_time(run)}});
    }
    return list;
}

Json WorkOverview::project_activity(const ShownProject& project) const {
    Json members = Json::array();
    Run waiting = nullptr;
    Run running = nullptr;
    const auto known = latest_of_project_.find(project.id);
    std::int64_t latest = known == latest_of_project_.end() ? 0 : known->second;
    for (const auto& agent : agents_) {
        if (std::ranges::count(agent->projects, project.id) == 0) continue;
        members.push_back(agent->id);
        const AgentRuns work = runs_of(agent->id);
        latest = std::max(latest, start_time(work.latest));
        waiting = std::max(waiting, work.waiting, std::less{});  // the newer one, as both point into `all_`
        running = std::max(running, work.running, std::less{});
    }
    std::string last;
    if (const Run run = waiting ? waiting : running) {
        const auto agent = std::ranges::find(agents_, (*run)->agent,
                                             [](const auto& one) { return std::string_view{one->id}; });
        last = std::string{base::text((*agent)->card, "name", "Agent")} +
               (waiting ? " čeká na vás" : " pracuje");
    }
    return {{"agents", std::move(members)}, {"last", last}, {"lastAt", latest}};
}

}  // namespace phone
