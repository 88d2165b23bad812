#include "statistics/work.h"

#include <algorithm>
#include <map>
#include <set>
#include <unordered_map>

#include "accounts/run_figures.h"
#include "base/local_time.h"
#include "base/text.h"
#include "base/time.h"
#include "runs/request_text.h"
#include "statistics/savings.h"
#include "store/chats/conversations.h"
#include "store/page/run_lists.h"
#include "store/quick_record.h"
#include "store/records.h"
#include "store/tasks.h"

namespace statistics {

namespace {

using accounts::RunFigures;
using std::chrono::days;
using std::chrono::local_days;
using std::chrono::local_seconds;

struct Counts {
    std::uint64_t runs = 0;
    std::uint64_t failed = 0;
    std::uint64_t tokens = 0;

    void add(const Counts& more) {
        runs += more.runs;
        failed += more.failed;
        tokens += more.tokens;
    }
};

// Hashes and compares texts by address. Equal texts in run figures have the same one.
struct ByAddress {
    std::size_t operator()(std::string_view text) const { return std::hash<const char*>{}(text.data()); }
    bool operator()(std::string_view a, std::string_view b) const { return a.data() == b.data(); }
};
template <class Value>
using StringMap = std::unordered_map<std::string_view, Value, ByAddress, ByAddress>;

// Names by id, and the list of conversations. Deleted items are missing.
struct Names {
    std::unordered_map<std::string, std::string> agents, projects, accounts;
    std::shared_ptr<const store::RowList<store::Conversation>> conversations;
};

std::string find_name(const std::unordered_map<std::string, std::string>& names, std::string_view id) {
    const auto found = names.find(std::string{id});
    return found == names.end() ? "" : found->second;
}

std::unordered_map<std::string, std::string> read_names(store::Connection& db, store::Table table,
                                                        const char* member) {
    std::unordered_map<std::string, std::string> names;
    for (const store::Record& record : load_records(db, table))
        names[std::string{base::text(*record, "id")}] = base::text(*record, member);
    return names;
}

Names read_names(store::Connection& db) {
    return {.agents = read_names(db, store::Table::agents, "name"),
            .projects = read_names(db, store::Table::projects, "name"),
            .accounts = read_names(db, store::Table::accounts, "alias"),
            .conversations = readable_conversations(db).conversations};
}

Json to_json(const Counts& counts) {
    return {{"runs", counts.runs}, {"failed", counts.failed}, {"tokens", counts.tokens}};
}

// Returns the names with the most runs. Ids with the same name are added up, those without one are omitted.
template <class NameOf>
Json rank_by_runs(const StringMap<Counts>& by_id, std::size_t max_count, NameOf&& name_of) {
    std::map<std::string, Counts> by_name;
    for (const auto& [id, counts] : by_id)
        by_name[std::string{name_of(id)}].add(counts);
    by_name.erase("");
    std::vector<std::pair<std::string, Counts>> names{by_name.begin(), by_name.end()};
    std::ranges::stable_sort(names, [](const auto& a, const auto& b) {
        return std::pair{a.second.runs, a.second.tokens} > std::pair{b.second.runs, b.second.tokens};
    });
    if (names.size() > max_count) names.resize(max_count);
    Json list = Json::array();
    for (const auto& [name, counts] : names) {
        list.push_back(to_json(counts));
        list.back()["name"] = name;
    }
    return list;
}

class Summary {
  public:
    Summary(const store::RowList<RunFigures>& runs, std::int64_t day_count)
        : days_(static_cast<std::size_t>(day_count)),
          today_(day_of(base::now_seconds())),
          first_day_(today_ - days{day_count - 1}),
          first_day_before_(first_day_ - days{day_count}) {
        for (const auto& run : runs)
            record_first_run(*run);
        for (const auto& run : runs)
            add(*run);
    }

    // Returns the longest runs with their duration in seconds, longest first. Of equally long ones, the
    // latest comes first.
    std::vector<std::pair<std::int64_t, const RunFigures*>> longest() {
        constexpr std::size_t max_count = 5;
        const std::size_t count = std::min(max_count, durations_.size());
        std::partial_sort(durations_.begin(), durations_.begin() + static_cast<std::ptrdiff_t>(count),
                          durations_.end(), [](const auto& a, const auto& b) {
                              return std::pair{a.first, a.second->row} > std::pair{b.first, b.second->row};
                          });
        durations_.resize(count);
        return durations_;
    }

    Json to_json(const Names& names) const {
        Json summary{
            {"days", days_to_json()},
            {"agents", rank_by_runs(agents_, 10, [&](auto id) { return find_name(names.agents, id); })},
            {"projects", projects_to_json(names)},
            {"models", rank_by_runs(models_, 8, [](auto model) { return model; })},
            {"actualModels", rank_by_runs(actual_models_, 8, [](auto model) { return model; })},
            {"accounts", rank_by_runs(accounts_, 8, [&](auto id) { return find_name(names.accounts, id); })},
            {"hours", hours_},
            {"weekdays", weekdays_},
            {"totals", statistics::to_json(totals_)},
            {"previous", statistics::to_json(previous_totals_)},
            {"savings", savings_to_json()}};
        summary["totals"]["activeDays"] =
            std::ranges::count_if(days_, [](const Day& day) { return day.counts.runs > 0; });
        summary["totals"]["avgSeconds"] = duration_count_ ? total_seconds_ / duration_count_ : 0;
        return summary;
    }

  private:
    struct Day {
        Counts counts;
        std::uint64_t saved = 0;
    };
    struct SavedTokens {
        std::uint64_t runs = 0, used = 0, saved = 0;
    };

    local_days day_of(std::int64_t seconds) const { return std::chrono::floor<days>(zone_.local(seconds)); }

    void record_first_run(const RunFigures& run) {
        if (!run.created || run.conversation.empty()) return;
        const auto [found, is_new] = first_runs_.try_emplace(run.conversation, *run.created);
        if (!is_new) found->second = std::min(found->second, *run.created);
    }

    void add(const RunFigures& run) {
        const bool has_failed = run.status == "failed";
        if (!has_failed && run.status != "completed") return;
        if (!run.purpose->is_work) return;
        const auto ended = run.finished ? run.finished : run.created;
        if (!ended) return;
        const local_seconds time = zone_.local(*ended);
        const local_days day = std::chrono::floor<days>(time);
        if (day < first_day_before_ || day > today_) return;

        const Counts counts{1, has_failed, run.tokens};
        if (day < first_day_) return previous_totals_.add(counts);
        Day& counted_day = days_[static_cast<std::size_t>((day - first_day_).count())];
        for (Counts* const sum :
             {&totals_, &counted_day.counts, &agents_[run.agent], &conversations_[run.conversation],
              &models_[run.share.model], &actual_models_[answered_model(run)], &accounts_[run.share.account]})
            sum->add(counts);
        ++hours_[static_cast<std::size_t>((time - day) / std::chrono::hours{1})];
        ++weekdays_[std::chrono::weekday{day}.iso_encoding() - 1];
        add_duration(run);
        add_saving(run, counted_day);
    }

    void add_duration(const RunFigures& run) {
        if (!run.created || !run.finished) return;
        const std::int64_t seconds = *run.finished - *run.created;
        if (seconds < 0 || seconds >= 86400) return;
        durations_.emplace_back(seconds, &run);
        total_seconds_ += seconds;
        ++duration_count_;
    }

    void add_saving(const RunFigures& run, Day& day) {
        if (run.status != "completed" || run.tokens == 0) return;
        const Saving* const saving = saving_of(run);
        if (!saving) {
            ++runs_without_saving_;
            return;
        }
        const auto first = first_runs_.find(run.conversation);
        const bool is_later_message =
            run.created && first != first_runs_.end() && *run.created > first->second;
        const std::uint64_t tokens = saved_tokens(*saving, run.tokens, is_later_message);
        SavedTokens& saved = savings_[saving->label];
        ++saved.runs;
        saved.used += run.tokens;
        saved.saved += tokens;
        day.saved += tokens;
    }

    // Returns the model that answered, even if the user left the choice to the account.
    static std::string_view answered_model(const RunFigures& run) {
        return run.share.answered_model.empty() ? run.share.model : run.share.answered_model;
    }

    const Saving* saving_of(const RunFigures& run) {
        const std::string_view model = answered_model(run);
        const auto [known, is_new] =
            known_savings_.try_emplace(std::pair{run.usage_source.data(), model.data()}, nullptr);
        if (is_new) known->second = find_saving(run.usage_source, model);
        return known->second;
    }

    Json days_to_json() const {
        Json list = Json::array();
        for (std::size_t i = 0; i < days_.size(); ++i) {
            const auto& [counts, saved] = days_[i];
            const auto since = (first_day_ + days{i}).time_since_epoch();
            list.push_back({{"day", base::utc_date(std::chrono::seconds{since}.count())},
                            {"done", counts.runs - counts.failed},
                            {"failed", counts.failed},
                            {"tokens", counts.tokens},
                            {"saved", saved}});
        }
        return list;
    }

    Json projects_to_json(const Names& names) const {
        std::unordered_map<std::string_view, std::string_view> projects;
        for (const auto& conversation : *names.conversations)
            projects[conversation->id] = base::text(*conversation->organization, "projectId");
        return rank_by_runs(conversations_, 10, [&](std::string_view id) {
            const auto found = projects.find(id);
            return found == projects.end() ? "" : find_name(names.projects, found->second);
        });
    }

    Json savings_to_json() const {
        std::vector<std::pair<std::string_view, SavedTokens>> labels{savings_.begin(), savings_.end()};
        std::ranges::stable_sort(labels, std::greater{}, [](const auto& one) { return one.second.saved; });
        SavedTokens all;
        Json models = Json::array();
        for (const auto& [label, saved] : labels) {
            all.runs += saved.runs;
            all.used += saved.used;
            all.saved += saved.saved;
            models.push_back(
                {{"name", label}, {"runs", saved.runs}, {"used", saved.used}, {"saved", saved.saved}});
        }
        return {{"tokens", all.saved},
                {"runs", all.runs},
                {"used", all.used},
                {"uncounted", runs_without_saving_},
                {"models", std::move(models)}};
    }

    const base::TimeZone zone_;
    std::vector<Day> days_;
    local_days today_, first_day_, first_day_before_;
    Counts totals_, previous_totals_;
    StringMap<Counts> agents_, conversations_, models_, actual_models_, accounts_;
    std::array<std::uint64_t, 24> hours_{};
    std::array<std::uint64_t, 7> weekdays_{};
    StringMap<std::int64_t> first_runs_;  // time of each conversation's first run
    std::vector<std::pair<std::int64_t, const RunFigures*>> durations_;
    std::int64_t total_seconds_ = 0;
    std::int64_t duration_count_ = 0;
    std::map<std::pair<const char*, const char*>, const Saving*> known_savings_;
    std::map<std::string_view, SavedTokens> savings_;
    std::uint64_t runs_without_saving_ = 0;
};

std::string title_of(const store::StoredRun& run) {
    constexpr std::size_t longest = 90;
    return base::collapse_spaces(
        runs::request_without_sender(store::read_heading(store::QuickRecord{run.sealed})), longest);
}

}  // namespace

Json summarize_work(store::Workspace& workspace, std::uint64_t day_count) {
    const accounts::AllRuns runs = accounts::run_figures(workspace);
    Summary summary{*runs, static_cast<std::int64_t>(std::clamp<std::uint64_t>(day_count, 1, 365))};
    const auto longest = summary.longest();
    std::set<std::int64_t> rows;
    for (const auto& [seconds, run] : longest)
        rows.insert(run->row);
    Names names;
    std::vector<store::StoredRun> stored;
    {
        const auto db = workspace.lock();
        names = read_names(*db);
        stored = load_runs(*db, rows);
    }
    std::map<std::int64_t, std::string> titles;
    for (const store::StoredRun& run : stored)
        titles[run.row] = title_of(run);

    Json answer = summary.to_json(names);
    answer["longest"] = Json::array();
    for (const auto& [seconds, run] : longest) {
        answer["longest"].push_back({{"seconds", seconds},
                                     {"title", titles[run->row]},
                                     {"agent", find_name(names.agents, run->agent)}});
    }
    return answer;
}

}  // namespace statistics
