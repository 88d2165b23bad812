#include "phone/pictures.h"

#include <algorithm>

#include "base/files.h"
#include "base/ids.h"
#include "base/text.h"
#include "phone/shown_images.h"
#include "pictures/convert.h"
#include "store/records.h"

namespace phone {

namespace {

constexpr std::size_t largest_image = 30 << 20;

net::Answer picture(std::string_view type, std::string bytes) {
    net::Answer answer = net::answer(type, std::move(bytes));
    answer.headers.emplace_back("Cache-Control", "private, max-age=3600");
    return answer;
}

// Returns the image in a data: URL, nullopt for other addresses.
std::optional<net::Answer> read_data_url_image(std::string_view address) {
    constexpr std::string_view scheme = "data:";
    constexpr std::string_view mark = ";base64,";
    const auto end = address.find(mark);
    if (!address.starts_with(scheme) || end == std::string_view::npos) return std::nullopt;
    const std::string_view type = address.substr(scheme.size(), end - scheme.size());
    // The type becomes a response header, so it must be printable.
    if (!std::ranges::all_of(type, [](char c) { return ' ' <= c && c <= '~'; })) return std::nullopt;
    auto bytes = base::read_base64(address.substr(end + mark.size()));
    if (!bytes) return std::nullopt;
    return picture(type, std::move(*bytes));
}

net::Answer picture_of(Computer& computer, store::Table table, const std::string& id, const char* member,
                       const char* missing) {
    store::Record record;
    {
        const auto db = computer.profile.workspace.lock();
        record = store::load_record(*db, table, id);
    }
    auto found = record ? read_data_url_image(base::text(*record, member)) : std::nullopt;
    return found ? std::move(*found) : decline(missing, 404);
}

std::string_view type_of(std::string_view path) {
    constexpr std::pair<std::string_view, std::string_view> types[] = {
        {".avif", "image/avif"}, {".webp", "image/webp"}, {".gif", "image/gif"},
        {".png", "image/png"},   {".heic", "image/heic"}, {".heif", "image/heic"}};
    const std::string lower = base::ascii_lower(path);
    for (const auto& [ending, type] : types)
        if (lower.ends_with(ending)) return type;
    return "image/jpeg";
}

net::Answer load_phone_image(const std::filesystem::path& file) {
    if (auto jpeg = pictures::convert_to_jpeg(file)) return picture("image/jpeg", std::move(*jpeg));
    return picture(type_of(file.native()), base::read_file(file, largest_image));
}

}  // namespace

net::Answer agent_picture(Computer& computer, const Request& request) {
    return picture_of(computer, store::Table::agents, request.parameter("agent"), "avatar",
                      "Avatar není k dispozici.");
}

net::Answer project_icon(Computer& computer, const Request& request) {
    return picture_of(computer, store::Table::projects, request.parameter("project"), "icon",
                      "Ikona není k dispozici.");
}

net::Answer image(Computer& computer, const Request& request) {
    try {
        const auto file = find_image_for_phone(computer.profile.workspace, request.parameter("path"));
        if (file) return load_phone_image(*file);
    } catch (const std::exception&) {
        // Same response as for a missing image.
    }
    return decline("Obrázek není k dispozici.", 404);
}

}  // namespace phone
