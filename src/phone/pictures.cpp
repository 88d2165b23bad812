#include "phone/pictures.h"

#include <algorithm>

#include "base/files.h"
#include "base/ids.h"
#include "base/text.h"
#include "phone/image_access.h"
#include "pictures/convert.h"
#include "store/records.h"

namespace phone {

namespace {

constexpr std::size_t max_image_bytes = 30 << 20;

net::ServerResponse picture_response(std::string_view type, std::string bytes) {
    net::ServerResponse answer = net::make_response(type, std::move(bytes));
    answer.headers.emplace_back("Cache-Control", "private, max-age=3600");
    return answer;
}

// Returns the image in a data: URL, nullopt for other addresses.
std::optional<net::ServerResponse> read_data_url_image(std::string_view url) {
    constexpr std::string_view scheme = "data:";
    constexpr std::string_view separator = ";base64,";
    const auto end = url.find(separator);
    if (!url.starts_with(scheme) || end == std::string_view::npos) return std::nullopt;
    const std::string_view type = url.substr(scheme.size(), end - scheme.size());
    // The type becomes a response header, so it must be printable.
    if (!std::ranges::all_of(type, [](char c) { return ' ' <= c && c <= '~'; })) return std::nullopt;
    auto bytes = base::decode_base64(url.substr(end + separator.size()));
    if (!bytes) return std::nullopt;
    return picture_response(type, std::move(*bytes));
}

net::ServerResponse record_picture_response(Computer& computer, store::Table table, const std::string& id,
                                            const char* member, const char* missing) {
    store::Record record;
    {
        const auto db = computer.profile.workspace.lock();
        record = store::load_record(*db, table, id);
    }
    auto found = record ? read_data_url_image(base::text(*record, member)) : std::nullopt;
    return found ? std::move(*found) : error_response(missing, 404);
}

std::string_view media_type_of(std::string_view path) {
    constexpr std::pair<std::string_view, std::string_view> types[] = {
        {".avif", "image/avif"}, {".webp", "image/webp"}, {".gif", "image/gif"},
        {".png", "image/png"},   {".heic", "image/heic"}, {".heif", "image/heic"}};
    const std::string lower = base::ascii_lower(path);
    for (const auto& [extension, type] : types)
        if (lower.ends_with(extension)) return type;
    return "image/jpeg";
}

net::ServerResponse load_phone_image(const std::filesystem::path& file) {
    if (auto jpeg = pictures::convert_to_jpeg(file)) return picture_response("image/jpeg", std::move(*jpeg));
    return picture_response(media_type_of(file.native()), base::read_file(file, max_image_bytes));
}

}  // namespace

net::ServerResponse agent_picture(Computer& computer, const Request& request) {
    return record_picture_response(computer, store::Table::agents, request.parameter("agent"), "avatar",
                                   "Avatar není k dispozici.");
}

net::ServerResponse project_icon(Computer& computer, const Request& request) {
    return record_picture_response(computer, store::Table::projects, request.parameter("project"), "icon",
                                   "Ikona není k dispozici.");
}

net::ServerResponse image(Computer& computer, const Request& request) {
    try {
        const auto file = find_image_for_phone(computer.profile.workspace, request.parameter("path"));
        if (file) return load_phone_image(*file);
    } catch (const std::exception&) {
        // Same response as for a missing image.
    }
    return error_response("Obrázek není k dispozici.", 404);
}

}  // namespace phone
