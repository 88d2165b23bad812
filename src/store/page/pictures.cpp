#include "store/page/pictures.h"

#include <algorithm>
#include <fmt/format.h>

#include "base/ids.h"

namespace store {

namespace {

constexpr std::size_t worth_an_address = 2'000;
constexpr std::string_view data = "data:";
constexpr std::string_view encoding = ";base64,";
constexpr std::string_view types[] = {"image/png", "image/jpeg", "image/webp", "image/gif"};

// Returns the MIME type of a picture's data URL, an empty string for any other text.
std::string_view type_of(std::string_view text) {
    if (!text.starts_with(data)) return {};
    text.remove_prefix(data.size());
    for (const std::string_view type : types) {
        if (text.starts_with(type) && text.substr(type.size()).starts_with(encoding)) return type;
    }
    return {};
}

// Replaces each character of `from` by the one in the same place of `to`.
std::string swap(std::string text, std::string_view from, std::string_view to) {
    for (char& c : text) {
        if (const std::size_t place = from.find(c); place != std::string_view::npos) c = to[place];
    }
    return text;
}

std::string address_of(Table table, std::string_view id, std::string_view member, std::string_view text) {
    const std::string place = fmt::format("{}\n{}\n{}", name_of(table), member, id);
    return fmt::format("{}{}/{:x}", picture_address, swap(base::base64(place), "+/", "-_"),
                       base::quick_hash(text));
}

bool is_large_picture(const Json& value) {
    return value.is_string() && value.get_ref<const std::string&>().size() > worth_an_address &&
           is_picture(value.get_ref<const std::string&>());
}

// Removes the text up to `mark`, and the mark, from the front of `rest`. Returns the text.
std::string_view take(std::string_view& rest, char mark) {
    const std::size_t end = rest.find(mark);
    const std::string_view taken = rest.substr(0, end);
    rest.remove_prefix(end == std::string_view::npos ? rest.size() : end + 1);
    return taken;
}

}  // namespace

bool is_picture(std::string_view text) {
    return !type_of(text).empty();
}

Record with_addresses(Table table, const Record& record) {
    if (!record->is_object() || std::none_of(record->begin(), record->end(), is_large_picture)) return record;
    Json shown = Json::object();
    for (const auto& [name, value] : record->items()) {
        shown[name] = is_large_picture(value) ? Json(address_of(table, base::text(*record, "id"), name,
                                                                value.get_ref<const std::string&>()))
                                              : value;
    }
    return std::make_shared<const Json>(std::move(shown));
}

Json with_pictures(Connection& db, Json record) {
    if (!record.is_object()) return record;
    std::vector<std::string> gone;
    for (const auto& [name, value] : record.items()) {
        if (!value.is_string() || !value.get_ref<const std::string&>().starts_with(picture_address)) continue;
        if (auto picture = find_picture(db, value.get_ref<const std::string&>())) {
            value = std::move(*picture);
        } else {
            gone.push_back(name);
        }
    }
    for (const std::string& name : gone)
        record.erase(name);
    return record;
}

std::optional<std::string> find_picture(Connection& db, std::string_view address) {
    if (!address.starts_with(picture_address)) return std::nullopt;
    address.remove_prefix(picture_address.size());
    const auto place = base::read_base64(swap(std::string{take(address, '/')}, "-_", "+/"));
    if (!place) return std::nullopt;
    std::string_view id = *place;
    const std::string_view name = take(id, '\n');
    const std::string_view member = take(id, '\n');
    constexpr Table tables[] = {Table::agents, Table::projects};
    const Table* const table = std::ranges::find(tables, name, name_of);
    const Record record = table == std::end(tables) ? nullptr : load_record(db, *table, id);
    const std::string_view picture = record ? base::text(*record, member) : "";
    return is_picture(picture) ? std::optional{std::string{picture}} : std::nullopt;
}

std::optional<Picture> read_picture(std::string_view data_address) {
    const std::string_view type = type_of(data_address);
    if (type.empty()) return std::nullopt;
    auto bytes = base::read_base64(data_address.substr(data.size() + type.size() + encoding.size()));
    if (!bytes) return std::nullopt;
    return Picture{std::string{type}, std::move(*bytes)};
}

}  // namespace store
