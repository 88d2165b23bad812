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
    std::array<const char*, 2> required_members;  // members of which it needs at least one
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
    double minimum;
    double maximum;
};
constexpr Range position_ranges[] = {
    {"x", 0, 100}, {"y", 0, 100}, {"w", 0, 100}, {"rot", -8, 8}, {"boardWidth", 0, 100'000}};

const CardKind& kind_of(const Json& changes, const Json& card) {
    const std::string_view name = base::text(changes, "kind", base::text(card, "kind", "note"));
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
    if (!day.empty() && (day.size() != 10 || !base::parse_date_time(day + "T00:00:00Z")))
        throw Failure{"Use a date like 2027-05-10"};
    return day;
}

int clamp_progress(const Json& value) {
    return value.is_number() ? static_cast<int>(std::lround(std::clamp(value.get<double>(), 0.0, 100.0))) : 0;
}

std::string clean_tag(std::string_view text) {
    return clean_board_text(text, 30);
}

std::string parse_color(std::string_view text) {
    const std::string color = base::ascii_lower(base::trim(text));
    const bool is_valid = color.size() == 7 && color.starts_with('#') &&
                          color.find_first_not_of("0123456789abcdef", 1) == std::string::npos;
    return is_valid ? color : "";
}

// Returns the first `maximum` valid entries.
Json read_list(const Json& values, std::size_t maximum, std::string (*read)(std::string_view text)) {
    Json list = Json::array();
    if (!values.is_array()) return list;
    for (const Json& value : values) {
        if (list.size() == maximum) break;
        if (!value.is_string()) continue;
        if (std::string text = read(value.get_ref<const std::string&>()); !text.empty())
            list.push_back(std::move(text));
    }
    return list;
}

std::string valid_url_or_empty(std::string_view address) {
    try {
        return check_board_web_address(address);
    } catch (const Failure&) {
        return {};
    }
}

Json checked_credit(const Json& credit) {
    return {{"author", clean_board_text(base::text(credit, "author"), 120)},
            {"license", clean_board_text(base::text(credit, "license"), 40)},
            {"link", valid_url_or_empty(base::text(credit, "link"))}};
}

void apply_members(Json& card, const Json& changes) {
    for (const auto& [name, maximum] : texts)
        if (changes.contains(name)) card[name] = clean_board_text(base::text(changes, name), maximum);
    if (changes.contains("url")) card["url"] = check_board_web_address(base::text(changes, "url"));
    if (changes.contains("image")) card["image"] = checked_picture(base::text(changes, "image"));
    if (changes.contains("due")) card["due"] = checked_day(base::text(changes, "due"));
    if (changes.contains("progress")) card["progress"] = clamp_progress(changes["progress"]);
    if (changes.contains("tags")) card["tags"] = read_list(changes["tags"], 8, clean_tag);
    if (changes.contains("palette")) card["palette"] = read_list(changes["palette"], 5, parse_color);
    if (changes.contains("colors")) card["colors"] = read_list(changes["colors"], 8, parse_color);
    const Json& credit = base::member(changes, "credit");
    if (credit.is_object()) card["credit"] = checked_credit(credit);
    set_card_position(card, changes);
}

bool has_content(const Json& value) {
    return (value.is_string() && !base::trim(value.get_ref<const std::string&>()).empty()) ||
           (value.is_array() && !value.empty());
}

}  // namespace

std::string new_short_id() {
    return base::hex(base::random_bytes(6));
}

std::string check_board_web_address(std::string_view address) {
    constexpr std::size_t max_length = 2000;
    const std::string_view text = base::trim(address);
    if (text.empty()) return {};
    const auto url = text.size() <= max_length ? net::parse_url(text) : std::nullopt;
    if (!url || (url->scheme != "https" && url->scheme != "http"))
        throw Failure{"Use a web address starting with https://"};
    return url->fragment.empty() ? url->text() : url->text() + '#' + url->fragment;
}

bool is_stored_picture_name(std::string_view name) {
    constexpr std::string_view extensions[] = {"jpg", "png", "gif", "webp"};
    constexpr std::size_t max_length = 40;
    const std::size_t dot = name.find('.');
    if (dot == 0 || dot > max_length) return false;
    const bool is_plain =
        name.substr(0, dot).find_first_not_of(
            "0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz") == std::string_view::npos;
    return is_plain && std::ranges::count(extensions, name.substr(dot + 1)) > 0;
}

void set_card_position(Json& card, const Json& changes) {
    for (const auto& [name, minimum, maximum] : position_ranges) {
        const Json& value = base::member(changes, name);
        if (value.is_number()) card[name] = std::clamp(value.get<double>(), minimum, maximum);
    }
}

void clear_card_position(Json& card) {
    for (const Range& range : position_ranges)
        card.erase(range.name);
}

Json check_card(const Json& changes, const Json& existing) {
    Json card =
        existing.is_object() ? existing : Json{{"id", new_short_id()}, {"createdAt", base::now_seconds()}};
    const CardKind& kind = kind_of(changes, card);
    card["kind"] = kind.name;
    if (changes.is_object()) apply_members(card, changes);
    const auto shows = [&](const char* name) { return has_content(base::member(card, name)); };
    if (std::ranges::none_of(kind.required_members, shows)) throw Failure{"The card is empty"};
    return card;
}

bool is_daily_pick_kind(const Json& card) {
    constexpr std::string_view daily_kinds[] = {"goal", "word", "image", "quote"};
    return std::ranges::count(daily_kinds, base::text(card, "kind")) > 0;
}

}  // namespace vision
