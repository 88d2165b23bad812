#include "vision/pictures.h"

#include <algorithm>
#include <mutex>
#include <set>

#include "accounts/run_pictures.h"
#include "base/failure.h"
#include "base/files.h"
#include "base/guarded.h"
#include "base/ids.h"
#include "base/text.h"
#include "pictures/convert.h"
#include "pictures/palette.h"
#include "vision/boards.h"
#include "vision/rules.h"

namespace vision {

namespace {

namespace fs = std::filesystem;
using namespace std::string_view_literals;

constexpr const char* not_a_picture = "This is not a picture Tavrel can show";

constexpr int thumbnail_side = 2000;  // pixels on the longer side
constexpr int small_side = 480;

struct Format {
    std::string_view signature;  // "?" matches any byte
    const char* extension;       // null if the format is known but not supported
};
constexpr Format formats[] = {
    {"\x89PNG\r\n\x1A\n"sv, "png"},
    {"\xFF\xD8\xFF"sv, "jpg"},
    {"GIF89a"sv, "gif"},
    {"GIF87a"sv, "gif"},
    {"RIFF????WEBP"sv, "webp"},
    {"MM\0*"sv, nullptr},
    {"II*\0"sv, nullptr},
    {"DDS "sv, nullptr},
    {"BM"sv, nullptr},
    {"\0\0\1\0"sv, nullptr},
    {"#?RADIANCE"sv, nullptr},
    {"\0\0??ftypavif"sv, nullptr},
    {"v/1\x01"sv, nullptr},
    {"qoif"sv, nullptr},
    {"P1"sv, nullptr},
    {"P2"sv, nullptr},
    {"P3"sv, nullptr},
    {"P4"sv, nullptr},
    {"P5"sv, nullptr},
    {"P6"sv, nullptr},
    {"P7"sv, nullptr},
    {"farbfeld"sv, nullptr},
};

bool matches_signature(std::string_view bytes, std::string_view signature) {
    return bytes.size() >= signature.size() &&
           std::equal(signature.begin(), signature.end(), bytes.begin(),
                      [](char expected, char byte) { return expected == '?' || expected == byte; });
}

std::string detect_extension(std::string_view bytes) {
    const auto format = std::ranges::find_if(
        formats, [&](const Format& known) { return matches_signature(bytes, known.signature); });
    if (format == std::end(formats)) throw Failure{not_a_picture};
    if (!format->extension) throw Failure{"Use a JPEG, PNG, WebP or GIF picture"};
    return format->extension;
}

fs::path folder_of(const fs::path& profile) {
    return profile / "vision";
}

// Returns the folder for removed pictures. They stay there for a month (app/stale_files.cpp), so that a
// restored backup of the workspace still finds them.
fs::path removed_folder_of(const fs::path& profile) {
    return profile / "vision-removed";
}

// Names of the pictures removed since the app was started. Only a restored backup may bring removed pictures
// back. That requires a restart, so a card that still refers to one of these is merely outdated.
class RemovedPictures {
  public:
    void add(const std::string& name) {
        const std::lock_guard lock{mutex_};
        names_.insert(name);
    }
    bool contains(const std::string& name) {
        const std::lock_guard lock{mutex_};
        return names_.contains(name);
    }

  private:
    std::mutex mutex_;
    std::set<std::string> names_ GUARDED_BY(mutex_);
};
RemovedPictures removed_since_start;

void move_to_removed(const fs::path& profile, const std::string& name) {
    removed_since_start.add(name);
    std::error_code error;
    fs::create_directory(removed_folder_of(profile), error);
    fs::rename(folder_of(profile) / name, removed_folder_of(profile) / name, error);
    if (error) fs::remove(folder_of(profile) / name, error);
}

std::string copy_name(std::string_view picture, const char* extension) {
    return std::string{picture.substr(0, picture.find('.'))} + extension;
}

// Writes a smaller copy. Without it, a larger one is shown instead.
void write_copy(const fs::path& file, const std::string& jpeg) {
    try {
        base::write_file(file, jpeg);
    } catch (const std::exception&) {
        // Ignored: the disk may be full.
    }
}

std::optional<std::string> read(const fs::path& file) {
    constexpr std::size_t max_copy_bytes = 64 << 20;
    try {
        return base::read_file(file, max_copy_bytes, false);
    } catch (const std::exception&) {
        return std::nullopt;
    }
}

// Creates the small copy with this name. The name doesn't tell the picture's extension, so all are tried.
std::optional<std::string> make_small_copy(const fs::path& folder, std::string_view name) {
    if (!name.ends_with("s.jpg")) return std::nullopt;
    const std::string stem{name.substr(0, name.size() - 5)};
    for (const char* const extension : {"t.jpg", ".jpg", ".png", ".webp", ".gif"}) {
        auto small = pictures::convert_to_jpeg(folder / (stem + extension), small_side);
        if (!small) continue;
        write_copy(folder / name, *small);
        return small;
    }
    return std::nullopt;
}

}  // namespace

std::string store_board_picture(const fs::path& profile, std::string_view bytes) {
    if (bytes.empty() || bytes.size() > max_picture_bytes)
        throw Failure{"Each image must be 10 MB or smaller"};
    const std::string name = base::replace_all(base::new_uuid(), "-", "") + '.' + detect_extension(bytes);
    const fs::path file = folder_of(profile) / name;
    base::or_fail("Cannot store the picture", [&] {
        base::make_private_folder(file.parent_path());
        base::write_file(file, bytes);
    });
    const auto copies = pictures::convert_to_jpegs(file, {thumbnail_side, small_side});
    if (!copies) {
        std::error_code ignored;
        fs::remove(file, ignored);
        throw Failure{"This picture cannot be opened"};
    }
    write_copy(file.parent_path() / picture_thumbnail_name(name), copies->at(0));
    write_copy(file.parent_path() / small_picture_name(name), copies->at(1));
    return name;
}

std::string store_picture_file(const fs::path& profile, const fs::path& file) {
    std::error_code unreadable;
    if (fs::is_directory(file, unreadable)) throw Failure{not_a_picture};
    const auto size = fs::file_size(file, unreadable);
    if (unreadable) throw Failure{"This picture cannot be opened"};
    if (size > max_picture_bytes) {
        const auto smaller = pictures::convert_to_jpeg(file, thumbnail_side);
        if (!smaller) throw Failure{"Each image must be 10 MB or smaller"};
        return store_board_picture(profile, *smaller);
    }
    return store_board_picture(profile, base::or_fail("This picture cannot be opened", [&] {
                                   return base::read_file(file, max_picture_bytes);
                               }));
}

std::vector<std::string> expand_dropped_folders(const std::vector<std::string>& dropped) {
    std::vector<std::string> files;
    for (const std::string& path : dropped) {
        std::vector<fs::path> inside = base::entries_of(path);
        std::erase_if(inside, [&](const fs::path& file) {
            return file.filename().native().starts_with('.') || !accounts::is_image_file_name(file.native());
        });
        std::ranges::sort(inside);
        if (inside.empty()) files.push_back(path);
        files.insert(files.end(), inside.begin(), inside.end());
    }
    return files;
}

std::string picture_thumbnail_name(std::string_view picture) {
    return copy_name(picture, "t.jpg");
}

std::string small_picture_name(std::string_view picture) {
    return copy_name(picture, "s.jpg");
}

std::optional<std::string> read_board_picture(const fs::path& profile, std::string_view name) {
    if (!is_stored_picture_name(name)) return std::nullopt;
    const fs::path folder = folder_of(profile);
    auto found = read(folder / name);
    return found ? found : make_small_copy(folder, name);
}

Json build_image_card(const fs::path& profile, std::string_view picture, Json fields) {
    fields["kind"] = "image";
    fields["image"] = picture;
    fields["palette"] = pictures::picture_palette(folder_of(profile) / picture_thumbnail_name(picture));
    return fields;
}

Json card_with_picture_paths(Json card, const fs::path& profile) {
    const std::string name{base::text(card, "image")};
    if (!is_stored_picture_name(name)) return card;
    const fs::path picture = folder_of(profile) / name;
    const fs::path thumbnail = folder_of(profile) / picture_thumbnail_name(name);
    std::error_code ignored;
    const bool has_thumbnail = fs::exists(thumbnail, ignored);
    if (!has_thumbnail && !fs::exists(picture, ignored) && !removed_since_start.contains(name))
        fs::rename(removed_folder_of(profile) / name, picture, ignored);
    card["src"] = picture.string();
    card["thumb"] = has_thumbnail ? thumbnail.string() : picture.string();
    return card;
}

void release_orphan_pictures(store::Connection& db, const fs::path& profile,
                             const std::vector<std::string>& names) {
    if (names.empty()) return;
    std::set<std::string_view> used;
    const std::vector<store::Record> boards = read_board_rows(db);
    // An unreadable board may use any of them, so none is removed.
    if (boards.size() < store::find_ids(db, store::Table::settings, {.id_prefix = board_id_prefix}).size())
        return;
    for (const store::Record& board : boards) {
        for (const Json& card : base::array(*board, "cards"))
            used.insert(base::text(card, "image"));
    }
    for (const std::string& name : names) {
        if (!is_stored_picture_name(name) || used.contains(name)) continue;
        move_to_removed(profile, name);
        for (const std::string& copy : {picture_thumbnail_name(name), small_picture_name(name)}) {
            std::error_code ignored;
            fs::remove(folder_of(profile) / copy, ignored);
        }
    }
}

void release_leftover_pictures(store::Connection& db, const fs::path& profile) {
    constexpr std::size_t length = 32;  // length of a picture's name; copies have one letter more
    const auto yesterday = fs::file_time_type::clock::now() - std::chrono::days{1};
    std::vector<std::string> names;
    for (const fs::path& file : base::entries_of(folder_of(profile))) {
        std::error_code error;
        const bool is_old = fs::last_write_time(file, error) < yesterday;
        if (is_old && !error && file.stem().native().size() == length) names.push_back(file.filename());
    }
    release_orphan_pictures(db, profile, names);
}

}  // namespace vision
