#include "statistics/usage.h"

#include <map>
#include <optional>

#include "accounts/run_figures.h"
#include "base/failure.h"
#include "base/time.h"
#include "platform/seal.h"

namespace statistics {

namespace {

using accounts::RunFigures;
using accounts::RunShare;

constexpr std::string_view unknown_model = "CLI default (model not reported)";
constexpr std::string_view several_models = "Multiple reported models (see run detail)";

std::uint64_t add_capped(std::uint64_t a, std::uint64_t b) {
    return a > accounts::not_reported - b ? accounts::not_reported : a + b;
}

Json or_null(std::string_view text) {
    return text.empty() ? Json{} : Json(text);
}

template <class Value>
Json or_null(const std::optional<Value>& value) {
    return value ? Json(*value) : Json{};
}

std::string_view model_of(const RunShare& share) {
    if (share.has_several_models) return several_models;
    if (!share.answered_model.empty()) return share.answered_model;
    return share.model.empty() ? unknown_model : share.model;
}

// Runs with equal keys are counted together.
struct Key {
    std::string_view account, agent, model, identity_group, plan;
    auto operator<=>(const Key&) const = default;
};

struct Row {
    explicit Row(const RunShare& share) : first(&share) {}

    void add(const RunShare& share) {
        ++runs;
        measured += share.is_measured;
        partial += share.is_partial;
        for (std::size_t kind = 0; kind < accounts::token_kinds; ++kind) {
            if (share.tokens[kind] == accounts::not_reported) continue;
            tokens[kind] = add_capped(tokens[kind].value_or(0), share.tokens[kind]);
        }
    }

    const RunShare* first;
    std::uint64_t runs = 0;
    std::uint64_t measured = 0;
    std::uint64_t partial = 0;
    std::array<std::optional<std::uint64_t>, accounts::token_kinds> tokens;
};

struct AutomaticWork {
    std::uint64_t runs = 0;
    std::uint64_t tokens = 0;
};

class Report {
  public:
    void add(const RunFigures& run, const RunShare& share) {
        if (const char* const kind = run.purpose->automatic_work_name) {
            AutomaticWork& work = automatic_[kind];
            ++work.runs;
            const std::uint64_t tokens = share.tokens[accounts::total];
            if (tokens != accounts::not_reported) work.tokens = add_capped(work.tokens, tokens);
        }
        const Key key{share.account, run.agent, model_of(share), share.identity_group, share.plan};
        rows_.try_emplace(key, share).first->second.add(share);
    }

    Json to_json() const {
        Json rows = Json::array();
        for (const auto& [key, row] : rows_)
            rows.push_back(to_json(key, row));
        Json automatic = Json::array();
        for (const auto& [kind, work] : automatic_)
            automatic.push_back({{"kind", kind}, {"runs", work.runs}, {"totalTokens", work.tokens}});
        return {{"rows", std::move(rows)}, {"automatic", std::move(automatic)}};
    }

  private:
    static Json to_json(const Key& key, const Row& row) {
        return {{"accountId", key.account},
                {"agentId", key.agent},
                {"model", key.model},
                {"identityGroup", key.identity_group},
                {"plan", or_null(key.plan)},
                {"planObservedAt", or_null(row.first->plan_observed_at)},
                {"cacheIncludedInInput", or_null(row.first->has_cache_in_input)},
                {"runs", row.runs},
                {"measuredRuns", row.measured},
                {"partialRuns", row.partial},
                {"unknownRuns", row.runs - row.measured},
                {"inputTokens", or_null(row.tokens[accounts::input])},
                {"outputTokens", or_null(row.tokens[accounts::output])},
                {"cacheReadTokens", or_null(row.tokens[accounts::cache_read])},
                {"cacheWriteTokens", or_null(row.tokens[accounts::cache_write])},
                {"reasoningTokens", or_null(row.tokens[accounts::reasoning])},
                {"totalTokens", or_null(row.tokens[accounts::total])}};
    }

    std::map<Key, Row> rows_;
    std::map<std::string_view, AutomaticWork> automatic_;
};

bool was_started(const RunFigures& run) {
    return run.status != "queued" && run.status != "rejected" && run.status != "waiting-approval";
}

}  // namespace

Json report_usage(store::Workspace& workspace, std::uint64_t since) {
    const accounts::AllRuns runs = accounts::run_figures(workspace);
    if (runs->is_incomplete) throw Failure{platform::sealing_failure};  // otherwise the sums are too small
    Report report;
    for (const auto& run : *runs) {
        if (static_cast<std::uint64_t>(run->created.value_or(0)) < since || !was_started(*run)) continue;
        for (const RunShare& share : run->earlier)
            report.add(*run, share);
        report.add(*run, run->share);
    }
    Json answer = report.to_json();
    answer["since"] = since;
    answer["generatedAt"] = base::now_seconds();
    answer["scope"] = "Tavrel recorded runs only; provider limits include activity outside Tavrel.";
    return answer;
}

}  // namespace statistics
