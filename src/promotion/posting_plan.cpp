#include "promotion/posting_plan.h"

#include <algorithm>
#include <charconv>
#include <fmt/format.h>

#include "base/failure.h"
#include "base/text.h"
#include "base/time.h"

namespace promotion {

namespace {

constexpr std::size_t max_slots = 21;
constexpr std::chrono::seconds noon = std::chrono::hours{12};

struct Slot {
    const char* day;
    const char* time;
    const char* type;
    const char* network;
    const char* note = "";
};

constexpr Slot minimal[] = {
    {"Tuesday", "18:00", "photo or collage", "instagram", "the best recent work"},
    {"Friday", "18:00", "short video", "instagram", "a Reel or making-of"},
};
constexpr Slot small_business[] = {
    {"Monday", "18:00", "tip or lesson", "instagram", "one useful thing, one photo"},
    {"Wednesday", "12:00", "before/after or collage", "instagram", "result of a job"},
    {"Wednesday", "12:30", "same post", "facebook", "reuse the picture, shorter text"},
    {"Friday", "18:00", "Reel / making-of video", "instagram", "process, 15-45 seconds"},
    {"Sunday", "19:00", "behind the scenes / story", "instagram", "personal and relaxed"},
};
constexpr Slot intense[] = {
    {"Monday", "11:00", "tip or lesson", "instagram"},
    {"Tuesday", "18:00", "photo or collage", "instagram"},
    {"Wednesday", "12:00", "carousel", "instagram", "3-6 slides"},
    {"Thursday", "18:00", "Reel", "instagram"},
    {"Friday", "12:00", "before/after", "facebook"},
    {"Saturday", "10:00", "customer reference", "instagram", "only with their consent"},
    {"Sunday", "19:00", "story", "instagram"},
};

struct Template {
    std::string_view name;
    std::span<const Slot> slots;
};
constexpr Template templates[] = {
    {"minimal", minimal}, {"small-business", small_business}, {"intense", intense}};

Json make_slot(std::string_view day, std::string_view time, std::string_view type, std::string_view network,
               std::string_view note) {
    return {{"day", day},
            {"time", time},
            {"type", base::first_characters(type, 60)},
            {"network", base::first_characters(network, 20)},
            {"note", base::first_characters(note, 120)}};
}

Json parse_slot(const Json& slot) {
    const std::string_view day = base::text(slot, "day");
    const std::string_view time = base::text(slot, "time");
    if (std::ranges::find(weekdays, day) == std::end(weekdays))
        throw Failure{"Each slot needs a weekday in English, like Tuesday"};
    if (!base::parse_clock_time(time) || time[2] != ':') throw Failure{"Each slot needs a time like 18:00"};
    return make_slot(day, time, base::text(slot, "type"), base::text(slot, "network"),
                     base::text(slot, "note"));
}

std::chrono::seconds time_of(const Json& slot) {
    const std::optional<int> minutes = base::parse_clock_time(base::text(slot, "time"));
    return minutes ? std::chrono::minutes{*minutes} : noon;
}

}  // namespace

int weekday_of(std::chrono::local_days day) {
    return static_cast<int>(std::chrono::weekday{day}.iso_encoding()) - 1;
}

Json template_slots(std::string_view name) {
    const Template* const chosen = std::ranges::find(templates, name, &Template::name);
    if (chosen == std::end(templates))
        throw Failure{"Choose the template minimal, small-business or intense, or give your own slots"};
    Json slots = Json::array();
    for (const Slot& slot : chosen->slots)
        slots.push_back(make_slot(slot.day, slot.time, slot.type, slot.network, slot.note));
    return slots;
}

Json parse_slots(const Json& slots) {
    if (!slots.is_array()) throw Failure{"Give a list of slots"};
    if (slots.empty() || slots.size() > max_slots) throw Failure{"Use 1-21 slots"};
    Json parsed = Json::array();
    for (const Json& slot : slots)
        parsed.push_back(parse_slot(slot));
    return parsed;
}

Json upcoming_posts(const Json& slots, std::chrono::local_seconds now) {
    const auto today = std::chrono::floor<std::chrono::days>(now);
    Json posts = Json::array();
    for (auto day = today; day < today + std::chrono::days{7}; day += std::chrono::days{1}) {
        const std::string date = base::utc_date(
            std::chrono::seconds{std::chrono::sys_days{day.time_since_epoch()}.time_since_epoch()}.count());
        const std::string_view name = weekdays[weekday_of(day)];
        for (const Json& slot : slots) {
            if (!base::text_equals(slot, "day", name) || day + time_of(slot) <= now) continue;
            posts.push_back({{"at", fmt::format("{} {}", date, base::text(slot, "time", "12:00"))},
                             {"day", name},
                             {"type", base::member(slot, "type")},
                             {"network", base::member(slot, "network")},
                             {"note", base::member(slot, "note")}});
        }
    }
    return posts;
}

}  // namespace promotion
