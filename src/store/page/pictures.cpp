#include "store/page/pictures.h"

#include <algorithm>
#include <fmt/format.h>

#include "base/ids.h"

namespace store {

namespace {

constexpr std::size_t min_size_for_url = 2'000;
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

// Replaces each character of `from` by the one at the same position in `to`.
std::string replace_characters(std::string text, std::string_view from, std::string_view to) {
    for (char& c : text) {
        if (const std::size_t index = from.find(c); index != std::string_view::npos) c = to[index];
    }
    return text;
}

std::string url_of(Table table, std::string_view id, std::string_view member, std::string_view text) {
    const std::string source = fmt::format("{}\n{}\n{}", name_of(table), member, id);
    return fmt::format("{}{}/{:x}", picture_url_prefix, replace_characters(base::base64(source), "+/", "-_"),
                       base::quick_hash(text));
}

bool is_large_picture(const Json& value) {
    return value.is_string() && value.get_ref<const std::string&>().size() > min_size_for_url &&
           is_picture(value.get_ref<const std::string&>());
}

// Removes the text up to `separator`, and the separator, from the front of `rest`. Returns the text.
std::string_view consume_until(std::string_view& rest, char separator) {
    const std::size_t end = rest.find(separator);
    const std::string_view consumed = rest.substr(0, end);
    rest.remove_prefix(end == std::string_view::npos ? rest.size() : end + 1);
    return consumed;
}

}  // namespace

bool is_picture(std::string_view text) {
    return !type_of(text).empty();
}

Record with_picture_urls(Table table, const Record& record) {
    if (!record->is_object() || std::none_of(record->begin(), record->end(), is_large_picture)) return record;
    Json shown = Json::object();
    for (const auto& [name, value] : record->items()) {
        shown[name] =
            is_large_picture(value)
                ? Json(url_of(table, base::text(*record, "id"), name, value.get_ref<const std::string&>()))
                : value;
    }
    return std::make_shared<const Json>(std::move(shown));
}

Json with_picture_data(Connection& db, Json record) {
    if (!record.is_object()) return record;
    std::vector<std::string> missing;
    for (const auto& [name, value] : record.items()) {
        if (!value.is_string() || !value.get_ref<const std::string&>().starts_with(picture_url_prefix))
            continue;
        if (auto picture = find_picture(db, value.get_ref<const std::string&>())) {
            value = std::move(*picture);
        } else {
            missing.push_back(name);
        }
    }
    for (const std::string& name : missing)
        record.erase(name);
    return record;
}

std::optional<std::string> find_picture(Connection& db, std::string_view url) {
    if (!url.starts_with(picture_url_prefix)) return std::nullopt;
    url.remove_prefix(picture_url_prefix.size());
    const auto source =
        base::decode_base64(replace_characters(std::string{consume_until(url, '/')}, "-_", "+/"));
    if (!source) return std::nullopt;
    std::string_view rest = *source;
    const std::string_view name = consume_until(rest, '\n');
    const std::string_view member = consume_until(rest, '\n');
    constexpr Table tables[] = {Table::agents, Table::projects};
    const Table* const table = std::ranges::find(tables, name, name_of);
    const Record record = table == std::end(tables) ? nullptr : load_record(db, *table, rest);
    const std::string_view picture = record ? base::text(*record, member) : "";
    return is_picture(picture) ? std::optional{std::string{picture}} : std::nullopt;
}

std::optional<Picture> read_picture(std::string_view data_url) {
    const std::string_view type = type_of(data_url);
    if (type.empty()) return std::nullopt;
    auto bytes = base::decode_base64(data_url.substr(data.size() + type.size() + encoding.size()));
    if (!bytes) return std::nullopt;
    return Picture{std::string{type}, std::move(*bytes)};
}

}  // namespace store
