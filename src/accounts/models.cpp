#include "accounts/models.h"

#include <algorithm>

#include "accounts/methods.h"

namespace accounts {

namespace {

bool contains(const Names& names, const std::string& name) {
    return std::find(names.begin(), names.end(), name) != names.end();
}

Names members(const Json& entries, const char* name) {
    Names found;
    for (const Json& entry : entries)
        if (auto text = base::optional_text(entry, name)) found.push_back(std::move(*text));
    return found;
}

Names small_models(const Json& models) {
    Names small;
    for (const Json& model : models)
        for (const char* word : {"luna", "mini", "nano"})
            if (model.is_string() && model.get_ref<const std::string&>().find(word) != std::string::npos) {
                small.push_back(model);
                break;
            }
    return small;
}

}  // namespace

Names parse_model_list_answer(const Json& answer) {
    constexpr std::size_t max_models = 500;
    const Json& list = answer.is_array() ? answer : base::array(answer, "data");  // some send only the list
    Names ids = members(list, "id");
    ids.resize(std::min(ids.size(), max_models));
    for (std::string& id : ids)
        while (id.starts_with("models/"))
            id.erase(0, 7);
    return ids;
}

// Moves models that can't chat to the end. If the user chooses no model, the first one answers, and many
// services list others first.
void put_chat_models_first(Names& models) {
    constexpr std::string_view other_uses[] = {"embed", "image",   "dall-e", "whisper",
                                               "tts",   "transcr", "rerank", "moderation"};
    std::ranges::stable_partition(models, [&](const std::string& name) {
        return std::ranges::none_of(
            other_uses, [&](std::string_view use) { return name.find(use) != std::string::npos; });
    });
}

Names collect_name_members(const Json& entries) {
    return members(entries, "name");
}

Names order_models_by_saved_list(const Json& saved, const Names& fetched) {
    Names ordered;
    if (saved.is_array())
        for (const Json& name : saved)
            if (name.is_string() && contains(fetched, name)) ordered.push_back(name);
    for (const std::string& name : fetched)
        if (!contains(ordered, name)) ordered.push_back(name);
    return ordered;
}

std::optional<Names> builtin_model_list(std::string_view provider) {
    if (provider == "perplexity")
        return Names{"sonar", "sonar-pro", "sonar-reasoning-pro", "sonar-deep-research"};
    return std::nullopt;
}

Names list_account_models_for_phone(const Json& account) {
    Names models = method_of(account).names;
    if (models.empty()) return base::texts(account, "models");
    for (std::string& extra : members(base::array(account, "extraModels"), "id"))
        models.push_back(std::move(extra));
    return models;
}

std::vector<std::uint64_t> version_in(const std::string& name) {
    std::vector<std::uint64_t> numbers;
    for (std::size_t at = 0; (at = name.find_first_of("0123456789", at)) != std::string::npos;) {
        const std::size_t end = std::min(name.find_first_not_of("0123456789", at), name.size());
        if (end - at < 20) numbers.push_back(std::stoull(name.substr(at, end - at)));
        at = end;
    }
    return numbers;
}

std::string newest_small_model(const Json& models) {
    const Names small = small_models(models);
    return small.empty() ? "" : *std::ranges::max_element(small, {}, version_in);
}

}  // namespace accounts
