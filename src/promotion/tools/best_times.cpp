#include "promotion/tools/best_times.h"

#include <algorithm>
#include <cmath>
#include <compare>
#include <map>

#include "promotion/posting_plan.h"

namespace media_tools {

namespace {

constexpr std::size_t max_slots = 5;
constexpr std::size_t min_reliable_posts = 20;

struct Slot {
    int day = 0;  // 0: Monday
    std::int64_t hour = 0;
    auto operator<=>(const Slot&) const = default;
};

struct Reactions {
    double sum = 0;
    std::size_t posts = 0;
    double average() const { return sum / static_cast<double>(posts); }
};

std::optional<Slot> slot_of(const Json& post, int offset) {
    const Json& at = base::member(post, "at");
    if (!at.is_number_integer() || at <= 0 || at > INT64_MAX) return std::nullopt;
    std::int64_t local = 0;
    if (__builtin_add_overflow(at.get<std::int64_t>(), std::int64_t{offset} * 60, &local))
        return std::nullopt;
    const std::chrono::local_seconds time{std::chrono::seconds{local}};
    const auto day = std::chrono::floor<std::chrono::days>(time);
    return Slot{promotion::weekday_of(day), std::chrono::floor<std::chrono::hours>(time - day).count()};
}

double reactions_of(const Json& post) {
    return base::number(post, "likes") + 2 * base::number(post, "comments") +
           3 * base::number(post, "shares") + 3 * base::number(post, "saved");
}

}  // namespace

Json best_times(const Json& posts, int offset) {
    std::map<Slot, Reactions> slots;
    std::size_t counted = 0;
    for (const Json& post : posts) {
        const std::optional<Slot> slot = slot_of(post, offset);
        if (!slot) continue;
        Reactions& reactions = slots[*slot];
        reactions.sum += reactions_of(post);
        ++reactions.posts;
        ++counted;
    }
    std::vector<std::pair<Slot, Reactions>> ranked{slots.begin(), slots.end()};
    std::ranges::stable_sort(ranked, [](const auto& one, const auto& other) {
        return std::strong_order(one.second.average(), other.second.average()) > 0;
    });
    Json best = Json::array();
    for (const auto& [slot, reactions] : ranked) {
        if (best.size() == max_slots) break;
        best.push_back({{"day", promotion::weekdays[slot.day]},
                        {"hour", slot.hour},
                        {"averageScore", std::round(reactions.average() * 10) / 10},
                        {"posts", reactions.posts}});
    }
    return {{"posts", counted},
            {"top", std::move(best)},
            {"confidence", counted >= min_reliable_posts
                               ? "fair"
                               : "low: fewer than 20 posts, treat as a hint, keep testing other times"}};
}

}  // namespace media_tools
