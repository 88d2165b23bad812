#include "vision/rules.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "base/failure.h"
#include "base/ids.h"
#include "base/text.h"
#include "base/time.h"
#include "net/url.h"

namespace vision {

namespace {

struct CardKind {
    std::string_view name;
    std::array<const char*, 2> shown;  // members of which it needs at least one
};
constexpr CardKind kinds[] = {
    {"image", {"image", "image"}}, {"video", {"url", "title"}},      {"quote", {"title", "note"}},
    {"link", {"url", "title"}},    {"goal", {"title", "note"}},      {"word", {"title", "note"}},
    {"note", {"title", "note"}},   {"colors", {"colors", "colors"}},
};

constexpr std::pair<const char*, std::size_t> texts[] = {
    {"title", 200}, {"note", 2000}, {"area", 60}, {"next", 300}, {"source", 120}};

struct Range {
    const char* name;
    double least;
    double most;
};
constexpr Range places[] = {
    {"x", 0, 100}, {"y", 0, 100}, {"w", 0, 100}, {"rot", -8, 8}, {"boardWidth", 0, 100'000}};

const CardKind& kind_of(const Json& given, const Json& card) {
    const std::string_view name = base::text(given, "kind", base::text(card, "kind", "note"));
    const auto kind = std::ranges::find(kinds, name, &CardKind::name);
    if (kind == std::end(kinds)) throw Failure{"Unknown kind of card"};
    return *kind;
}

std::string checked_picture(std::string_view name) {
    if (!name.empty() && !is_stored_picture_name(name)) throw Failure{"Unknown image"};
    return std::string{name};
}

std::string checked_day(std::string_view text) {
    const std::string day{base::trim(text)};
    if (!day.empty() && (day.size() != 10 || !base::read_date_time(day + "T00:00:00Z")))
        throw Failure{"Use a date like 2027-05-10"};
    return day;
}

int whole_progress(const Json& value) {
    return value.is_number() ? static_cast<int>(std::lround(std::clamp(value.get<double>(), 0.0, 100.0))) : 0;
}

std::string as_tag(std::string_view text) {
    return clean_board_text(text, 30);
}

std::string as_colour(std::string_view text) {
    const std::string colour = base::ascii_lower(base::trim(text));
    const bool fits = colour.size() == 7 && colour.starts_with('#') &&
                      colour.find_first_not_of("0123456789abcdef", 1) == std::string::npos;
    return fits ? colour : "";
}

// Returns the first `most` valid entries.
Json taken(const Json& values, std::size_t most, std::string (*read)(std::string_view text)) {
    Json list = Json::array();
    if (!values.is_array()) return list;
    for (const Json& value : values) {
        if (list.size() == most) break;
        if (!value.is_string()) continue;
        if (std::string text = read(value.get_ref<const std::string&>()); !text.empty())
            list.push_back(std::move(text));
    }
    return list;
}

std::string address_or_none(std::string_view address) {
    try {
        return check_board_web_address(address);
    } catch (const Failure&) {
        return {};
    }
}

Json checked_credit(const Json& credit) {
    return {{"author", clean_board_text(base::text(credit, "author"), 120)},
            {"license", clean_board_text(base::text(credit, "license"), 40)},
            {"link", address_or_none(base::text(credit, "link"))}};
}

void take_members(Json& card, const Json& given) {
    for (const auto& [name, most] : texts)
        if (given.contains(name)) card[name] = clean_board_text(base::text(given, name), most);
    if (given.contains("url")) card["url"] = check_board_web_address(base::text(given, "url"));
    if (given.contains("image")) card["image"] = checked_picture(base::text(given, "image"));
    if (given.contains("due")) card["due"] = checked_day(base::text(given, "due"));
    if (given.contains("progress")) card["progress"] = whole_progress(given["progress"]);
    if (given.contains("tags")) card["tags"] = taken(given["tags"], 8, as_tag);
    if (given.contains("palette")) card["palette"] = taken(given["palette"], 5, as_colour);
    if (given.contains("colors")) card["colors"] = taken(given["colors"], 8, as_colour);
    const Json& credit = base::member(given, "credit");
    if (credit.is_object()) card["credit"] = checked_credit(credit);
    place_card(card, given);
}

bool is_shown(const Json& value) {
    return (value.is_string() && !base::trim(value.get_ref<const std::string&>()).empty()) ||
           (value.is_array() && !value.empty());
}

}  // namespace

std::string new_short_id() {
    return base::hex(base::random_bytes(6));
}

std::string check_board_web_address(std::string_view address) {
    constexpr std::size_t longest = 2000;
    const std::string_view given = base::trim(address);
    if (given.empty()) return {};
    const auto url = given.size() <= longest ? net::read_url(given) : std::nullopt;
    if (!url || (url->scheme != "https" && url->scheme != "http"))
        throw Failure{"Use a web address starting with https://"};
    return url->fragment.empty() ? url->text() : url->text() + '#' + url->fragment;
}

bool is_stored_picture_name(std::string_view name) {
    constexpr std::string_view endings[] = {"jpg", "png", "gif", "webp"};
    constexpr std::size_t longest = 40;
    const std::size_t dot = name.find('.');
    if (dot == 0 || dot > longest) return false;
    const bool is_plain =
        name.substr(0, dot).find_first_not_of(
            "0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz") == std::string_view::npos;
    return is_plain && std::ranges::count(endings, name.substr(dot + 1)) > 0;
}

void place_card(Json& card, const Json& given) {
    for (const auto& [name, least, most] : places) {
        const Json& value = base::member(given, name);
        if (value.is_number()) card[name] = std::clamp(value.get<double>(), least, most);
    }
}

void forget_place(Json& card) {
    for (const Range& place : places)
        card.erase(place.name);
}

Json check_card(const Json& given, const Json& existing) {
    Json card =
        existing.is_object() ? existing : Json{{"id", new_short_id()}, {"createdAt", base::now_seconds()}};
    const CardKind& kind = kind_of(given, card);
    card["kind"] = kind.name;
    if (given.is_object()) take_members(card, given);
    const auto shows = [&](const char* name) { return is_shown(base::member(card, name)); };
    if (std::ranges::none_of(kind.shown, shows)) throw Failure{"The card is empty"};
    return card;
}

bool is_daily_pick_kind(const Json& card) {
    constexpr std::string_view picked[] = {"goal", "word", "image", "quote"};
    return std::ranges::count(picked, base::text(card, "kind")) > 0;
}

}  // namespace vision
