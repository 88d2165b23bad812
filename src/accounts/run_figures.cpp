#include "accounts/run_figures.h"

#include <unordered_set>

#include "accounts/token_usage.h"
#include "base/guarded.h"
#include "store/purposes.h"
#include "store/task_members.h"

namespace accounts {

namespace {

using store::QuickRecord;

// Returns the interned text, which is never freed. Thousands of runs name the same few agents and models.
std::string_view intern(std::string_view text) {
    struct Hash : std::hash<std::string_view> {
        using is_transparent = void;
    };
    struct InternedTexts {
        std::mutex mutex;
        std::unordered_set<std::string, Hash, std::equal_to<>> texts GUARDED_BY(mutex);
    };
    static std::array<InternedTexts, 1024> shards;  // many, so that threads rarely wait for each other
    thread_local std::array<std::string_view, 512> latest;  // finds repeated texts without a lock
    if (text.empty()) return {};
    const std::size_t hash = Hash{}(text);
    std::string_view& known = latest[hash % latest.size()];
    if (known == text) return known;
    InternedTexts& shard = shards[hash % shards.size()];
    const std::lock_guard lock{shard.mutex};
    const auto found = shard.texts.find(text);
    known = found != shard.texts.end() ? *found : *shard.texts.emplace(text).first;
    return known;
}

std::string_view intern(const Json& object, const char* member) {
    return intern(base::text(object, member));
}

std::optional<std::uint64_t> count(const Json& value) {
    if (value.is_number_unsigned()) return value.get<std::uint64_t>();
    if (value.is_number_integer() && value >= 0) return value.get<std::uint64_t>();
    return std::nullopt;
}

std::optional<std::int64_t> time(const Json& value) {
    const auto seconds = count(value);
    return seconds ? std::optional{static_cast<std::int64_t>(std::min<std::uint64_t>(*seconds, INT64_MAX))}
                   : std::nullopt;
}

// Returns the reported total, otherwise input plus output, under the names of any program or service.
std::uint64_t all_tokens(const Json& usage) {
    if (const auto total = count(base::member(usage, "totalTokens"))) return *total;
    for (const auto& [in, out] : {std::pair{"inputTokens", "outputTokens"},
                                  {"input_tokens", "output_tokens"},
                                  {"promptTokens", "completionTokens"}}) {
        const auto input = count(base::member(usage, in));
        if (input) return *input + count(base::member(usage, out)).value_or(0);
    }
    return 0;
}

RunShare read_share(std::string_view account, std::string_view model, const Json& subscription,
                    const Json& usage) {
    constexpr std::array<const char*, token_kinds> names{"inputTokens",     "outputTokens",
                                                         "cacheReadTokens", "cacheWriteTokens",
                                                         "reasoningTokens", "totalTokens"};
    const Json& has_cache = base::member(usage, "cacheIncludedInInput");
    RunShare share{
        .account = intern(account),
        .model = intern(model),
        .answered_model = intern(usage, "actualModel"),
        .identity_group = intern(subscription, "identityGroup"),
        .plan = intern(subscription, "plan"),
        .plan_observed_at = time(base::member(subscription, "observedAt")),
        .is_measured = !usage.is_null(),
        .is_partial = base::text_equals(usage, "coverage", "partial"),
        .has_several_models = base::member(usage, "models").size() > 1,
        .has_cache_in_input = has_cache.is_boolean() ? std::optional{has_cache == true} : std::nullopt};
    for (std::size_t kind = 0; kind < token_kinds; ++kind)
        share.tokens[kind] = count(base::member(usage, names[kind])).value_or(not_reported);
    return share;
}

std::vector<RunShare> read_earlier(const Json& attempts) {
    std::vector<RunShare> shares;
    for (const Json& attempt : attempts) {
        const auto method = base::optional_text(base::member(attempt, store::task::account), "method");
        const Json& usage = base::member(attempt, "usage");
        const bool is_known = method || base::integer(usage, "schemaVersion") == 1;
        shares.push_back(read_share(base::text(attempt, "accountId"), base::text(attempt, "model"),
                                    base::member(attempt, "subscriptionSnapshot"),
                                    is_known ? read_usage(usage, method.value_or("")) : Json{}));
    }
    return shares;
}

std::shared_ptr<const RunFigures> read_run(std::int64_t row, const QuickRecord& task) {
    const Json usage = task.value("usage");
    RunFigures run{.row = row,
                   .purpose = &store::read_purpose(task),
                   .status = intern(task.text("status")),
                   .conversation = intern(task.text("conversationId")),
                   .agent = intern(task.text("agentId")),
                   .project = intern(task.text("projectId")),
                   .is_hidden = store::is_hidden_run(task),
                   .created = time(task.value("createdAt")),
                   .finished = time(task.value("finishedAt")),
                   .usage_source = intern(usage, "source"),
                   .tokens = all_tokens(usage),
                   .pictures = picture_hashes(task)};
    const auto share = [&](const Json& counted) {
        return read_share(task.text("accountId"), task.text("model"), task.value("subscriptionSnapshot"),
                          counted);
    };
    if (base::integer(usage, "schemaVersion") == 1) {
        run.share = share(usage);
    } else {
        const Json account = task.value(store::task::account);
        run.share = share(read_usage(usage, base::text(account, "method", "codex")));
    }
    if (task.has_items("attempts")) run.earlier = read_earlier(task.value("attempts"));
    return std::make_shared<const RunFigures>(std::move(run));
}

}  // namespace

AllRuns run_figures(store::Workspace& workspace) {
    return store::cached_list<RunFigures>(workspace, store::Table::tasks, read_run);
}

}  // namespace accounts
