#include "promotion/publishing/origin.h"

#include <algorithm>
#include <optional>
#include <unistd.h>

#include "base/failure.h"

namespace publishing {

namespace {

using namespace std::string_view_literals;

// A number of `size` bytes; 0 behind the end.
std::uint64_t number_at(std::string_view bytes, std::size_t place, std::size_t size, bool is_little = false) {
    std::uint64_t number = 0;
    if (place + size > bytes.size()) return 0;
    for (std::size_t i = 0; i < size; ++i)
        number = number << 8 | static_cast<unsigned char>(bytes[place + (is_little ? size - 1 - i : i)]);
    return number;
}

// How the photo has to be turned, as its notes say.
char orientation_in(std::string_view notes) {
    const bool is_little = notes.starts_with("II");
    const std::size_t list = number_at(notes, 4, 4, is_little);
    const std::size_t count = number_at(notes, list, 2, is_little);
    for (std::size_t i = 0; i < count && list + 14 + 12 * i <= notes.size(); ++i) {
        const std::size_t entry = list + 2 + 12 * i;
        if (number_at(notes, entry, 2, is_little) == 0x0112)
            return static_cast<char>(number_at(notes, entry + 8, 2, is_little));
    }
    return 1;
}

constexpr std::string_view exif = "Exif\0\0"sv;

std::string notes_with_orientation(char orientation) {
    std::string segment{"\xFF\xE1\x00\x22"sv};
    segment.append(exif).append("MM\0\x2A\0\0\0\x08\0\x01\x01\x12\0\x03\0\0\0\x01\0"sv);
    return segment.append(1, orientation).append(6, '\0');
}

bool is_needed(unsigned marker, std::string_view content) {
    const bool is_note = marker == 0xFE || (marker >= 0xE0 && marker <= 0xEF);
    return !is_note || marker == 0xE0 || marker == 0xEE || content.starts_with("ICC_PROFILE");
}

// Where the picture's own bytes end that begin there: at the next marker that is none of theirs.
std::size_t end_of_scan(std::string_view photo, std::size_t place) {
    for (; place + 1 < photo.size(); ++place) {
        const auto next = static_cast<unsigned char>(photo[place + 1]);
        if (photo[place] == '\xFF' && next != 0 && next != 0xFF && (next < 0xD0 || next > 0xD7)) return place;
    }
    return photo.size();
}

// What follows the picture, such as the film around the moment, goes too.
std::optional<std::string> clean_jpeg(std::string_view photo) {
    std::string clean{photo.substr(0, 2)};
    for (std::size_t place = 2; place + 4 <= photo.size();) {
        const auto marker = static_cast<unsigned char>(photo[place + 1]);
        if (photo[place] != '\xFF') return std::nullopt;
        if (marker == 0xFF) {  // filling
            ++place;
            continue;
        }
        if (marker == 0xD9) break;
        const std::size_t length = number_at(photo, place + 2, 2) + 2;
        const std::string_view segment = photo.substr(place, length);
        if (segment.size() < std::max<std::size_t>(length, 4)) return std::nullopt;
        const std::string_view content = segment.substr(4);
        if (marker == 0xE1 && content.starts_with(exif))
            clean += notes_with_orientation(orientation_in(content.substr(exif.size())));
        else if (is_needed(marker, content))
            clean += segment;
        place += length;
        if (marker != 0xDA) continue;
        const std::size_t end = end_of_scan(photo, place);
        clean += photo.substr(place, end - place);
        place = end;
    }
    return clean += "\xFF\xD9";
}

std::optional<std::string> clean_png(std::string_view photo) {
    constexpr std::string_view notes[] = {"eXIf", "tEXt", "iTXt", "zTXt", "tIME"};
    std::string clean{photo.substr(0, 8)};
    for (std::size_t place = 8; place < photo.size();) {
        const std::size_t length = number_at(photo, place, 4) + 12;
        const std::string_view chunk = photo.substr(place, length);
        if (chunk.size() < length) return std::nullopt;
        if (std::ranges::count(notes, chunk.substr(4, 4)) == 0) clean += chunk;
        place += length;
        if (chunk.substr(4, 4) == "IEND") break;
    }
    return clean;
}

std::optional<std::string> clean_webp(std::string_view photo) {
    std::string clean{photo.substr(0, 12)};
    for (std::size_t place = 12; place + 8 <= photo.size();) {
        const std::size_t length = (number_at(photo, place + 4, 4, true) + 9) / 2 * 2;
        const std::string_view chunk = photo.substr(place, length);
        const std::string_view kind = chunk.substr(0, 4);
        if (kind == "VP8X" && chunk.size() > 8) {
            clean += chunk;
            clean[clean.size() - chunk.size() + 8] &= ~0x0C;  // it has no notes any more
        } else if (kind != "EXIF" && kind != "XMP ") {
            clean += chunk;
        }
        place += length;
    }
    for (std::size_t i = 0; i < 4; ++i)
        clean[4 + i] = static_cast<char>((clean.size() - 8) >> (8 * i));
    return clean;
}

std::string read_at(int file, std::uint64_t place, std::size_t size) {
    std::string bytes(size, '\0');
    const ssize_t count = ::pread(file, bytes.data(), size, static_cast<off_t>(place));
    bytes.resize(count > 0 ? static_cast<std::size_t>(count) : 0);
    return bytes;
}

// Boxes hold boxes. One that is called "free" holds nothing that anybody reads, and all others stay where
// they are.
void forget_notes(int video, std::uint64_t place, std::uint64_t end, std::string_view outer = {}) {
    constexpr std::string_view notes[] = {"udta", "meta", "uuid"};
    while (place + 8 <= end) {
        const std::string head = read_at(video, place, 16);
        const std::string_view kind = std::string_view{head}.substr(std::min<std::size_t>(4, head.size()), 4);
        std::uint64_t length = number_at(head, 0, 4);
        const bool is_long = length == 1;
        if (is_long) length = number_at(head, 8, 8);
        if (length == 0) length = end - place;  // up to the end
        if (length < 8 || length > end - place) return;
        if (std::ranges::count(notes, kind) > 0) {
            if (::pwrite(video, "free", 4, static_cast<off_t>(place + 4)) != 4)
                throw Failure{"Cannot copy selected media"};
        } else if ((kind == "moov" && outer.empty()) || (kind == "trak" && outer == "moov")) {
            forget_notes(video, place + (is_long ? 16 : 8), place + length, kind);
        }
        place += length;
    }
}

}  // namespace

std::string without_origin(std::string_view photo) {
    std::optional<std::string> clean;
    if (photo.starts_with("\xFF\xD8\xFF")) clean = clean_jpeg(photo);
    if (photo.starts_with("\x89PNG\r\n\x1A\n")) clean = clean_png(photo);
    if (photo.size() > 12 && photo.starts_with("RIFF") && photo.substr(8, 4) == "WEBP")
        clean = clean_webp(photo);
    return clean ? std::move(*clean) : std::string{photo};
}

void remove_origin(int video, std::uint64_t size) {
    forget_notes(video, 0, size);
}

}  // namespace publishing
