#include "accounts/token_usage.h"

#include <algorithm>
#include <limits>

#include "accounts/methods.h"

namespace accounts {

namespace {

constexpr std::array<const char*, 3> message_counts{"inputTokens", "cacheReadTokens", "cacheWriteTokens"};
constexpr std::size_t max_models = 32;

std::string counts_of(std::string_view method) {
    const Method* const known = find_method(method);
    return known ? known->counts : "";
}

std::optional<std::uint64_t> count(const Json& object, const char* key) {
    const Json& value = base::member(object, key);
    if (value.is_number_unsigned()) return value.get<std::uint64_t>();
    if (value.is_number_integer() && value.get<std::int64_t>() >= 0) return value.get<std::uint64_t>();
    return std::nullopt;
}

Json or_null(std::optional<std::uint64_t> value) {
    return value ? Json(*value) : Json(nullptr);
}

Json total(std::initializer_list<std::optional<std::uint64_t>> parts) {
    std::uint64_t sum = 0;
    for (const auto& part : parts) {
        if (!part || __builtin_add_overflow(sum, *part, &sum)) return nullptr;
    }
    return sum;
}

void add_counts(Json& counts, const Json& earlier) {
    for (auto& [name, value] : counts.items()) {
        const auto before = count(earlier, name.c_str());
        if (before) value = total({before, count(counts, name.c_str())});
    }
}

Json models_of(const Json& usage_by_model) {
    Json models = Json::object();
    if (!usage_by_model.is_object()) return models;
    for (const auto& [name, usage] : usage_by_model.items()) {
        if (models.size() == max_models) break;
        models[name] = {{"inputTokens", or_null(count(usage, "inputTokens"))},
                        {"outputTokens", or_null(count(usage, "outputTokens"))},
                        {"cacheReadTokens", or_null(count(usage, "cacheReadInputTokens"))},
                        {"cacheWriteTokens", or_null(count(usage, "cacheCreationInputTokens"))}};
    }
    return models;
}

}  // namespace

Json token_counts(std::string_view method, const Json& usage) {
    const bool has_cache = counts_of(method) == "turns";  // included in the input count
    const auto input = count(usage, "input_tokens");
    const auto output = count(usage, "output_tokens");
    const auto cache_read = count(usage, has_cache ? "cached_input_tokens" : "cache_read_input_tokens");
    const auto cache_write = has_cache ? std::nullopt : count(usage, "cache_creation_input_tokens");
    return {
        {"inputTokens", or_null(input)},
        {"outputTokens", or_null(output)},
        {"cacheReadTokens", or_null(cache_read)},
        {"cacheWriteTokens", or_null(cache_write)},
        {"reasoningTokens", or_null(count(usage, "reasoning_output_tokens"))},
        {"totalTokens", has_cache ? total({input, output}) : total({input, output, cache_read, cache_write})},
        {"cacheIncludedInInput", has_cache}};
}

Json reported_counts(const Json& reported) {
    Json counts = {{"cacheIncludedInInput", true}};
    for (const char* const name : {"inputTokens", "outputTokens", "cacheReadTokens", "cacheWriteTokens",
                                   "reasoningTokens", "totalTokens"})
        counts[name] = or_null(count(reported, name));
    return counts;
}

Json read_usage(const Json& usage, std::string_view method) {
    if (base::integer(usage, "schemaVersion") == 1) return usage;
    if (base::member(usage, "promptTokens").is_number()) {
        const auto input = count(usage, "promptTokens");
        const auto output = count(usage, "completionTokens");
        RunUsage answered{"service"};
        answered.set_total(reported_counts({{"inputTokens", or_null(input)},
                                            {"outputTokens", or_null(output)},
                                            {"totalTokens", total({input, output})}}));
        return answered.record();
    }
    if (!base::member(usage, "input_tokens").is_number() || counts_of(method).empty()) return nullptr;
    RunUsage earlier{method};
    earlier.set_total(token_counts(method, usage));
    return earlier.record();
}

RunUsage::RunUsage(std::string_view method, bool resumes_session)
    : method_(method), counts_(counts_of(method)), resumes_session_(resumes_session) {}

bool RunUsage::add(const Json& event) {
    const std::string_view type = base::text(event, "type");
    const bool has_usage = base::member(event, "usage").is_object();
    if (counts_ == "turns" && type == "turn.completed" && has_usage) {
        total_ = token_counts(method_, event["usage"]);
        return true;
    }
    if (counts_ != "messages") return false;
    if (type == "assistant") return add_to_messages(event);
    if (type == "result" && has_usage) {
        add_total(event);
        return true;
    }
    if (type == "system" && base::text_equals(event, "subtype", "init")) {
        const Json& model = base::member(event, "model");
        actual_model_ = model.is_string() ? model : Json(nullptr);
    }
    return false;
}

void RunUsage::add_total(const Json& event) {
    Json counts = token_counts(method_, event["usage"]);
    // Each answer of a stream reports only its own part.
    if (base::integer(event, "result_index") > 0) add_counts(counts, total_);
    total_ = std::move(counts);
    models_ = models_of(base::member(event, "modelUsage"));
}

bool RunUsage::add_to_messages(const Json& event) {
    const Json& message = base::member(event, "message");
    const auto id = base::optional_text(message, "id");
    if (!id || !base::member(message, "usage").is_object()) return false;
    add_message(*id, message["usage"]);
    return true;
}

// Replaces the earlier counts of the message. A message comes in several events, each with its usage so far.
void RunUsage::add_message(const std::string& id, const Json& usage) {
    const Json counts = token_counts(method_, usage);
    MessageCounts& known = messages_[id];
    for (std::size_t i = 0; i < message_counts.size(); ++i) {
        if (known[i]) {
            sums_[i].value -= *known[i];
            --sums_[i].parts;
        }
        known[i] = count(counts, message_counts[i]);
        if (known[i]) {
            sums_[i].value += *known[i];
            ++sums_[i].parts;
        }
    }
}

// Returns the usage by model. In a resumed session, the program reports totals since the session began: with
// a single model the counts of this run replace them, with several they are unknown.
Json RunUsage::models() const {
    Json models = models_;
    if (!resumes_session_ || !models.is_object()) return models;
    const bool is_single = models.size() == 1;
    for (Json& counts : models) {
        for (const auto& [name, count] : counts.items())
            count = is_single ? base::member(total_, name) : Json{};
    }
    return models;
}

Json RunUsage::record() const {
    Json record = total_;
    if (record.is_null()) {
        if (messages_.empty()) return nullptr;
        record = token_counts(method_, nullptr);
        constexpr std::uint64_t max_count = std::numeric_limits<std::uint64_t>::max();
        for (std::size_t i = 0; i < message_counts.size(); ++i) {
            if (sums_[i].parts == 0) continue;
            record[message_counts[i]] =
                static_cast<std::uint64_t>(std::min<unsigned __int128>(sums_[i].value, max_count));
        }
    }
    record["schemaVersion"] = 1;
    record["source"] = method_ + " official CLI";
    record["coverage"] = total_.is_null() ? "partial" : "complete";
    record["actualModel"] = actual_model_;
    record["models"] = models();
    return record;
}

}  // namespace accounts
