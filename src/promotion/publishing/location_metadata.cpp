#include "promotion/publishing/location_metadata.h"

#include <algorithm>
#include <boost/crc.hpp>
#include <functional>
#include <unistd.h>

#include "base/failure.h"

namespace publishing {

namespace {

using std::string_view_literals::operator""sv;

std::uint64_t read_number(std::string_view bytes, std::size_t position, std::size_t length,
                          bool big_endian = true) {
    std::uint64_t number = 0;
    for (std::size_t i = 0; i < length; ++i) {
        const std::size_t next = position + (big_endian ? i : length - 1 - i);
        number = number << 8 | (next < bytes.size() ? static_cast<unsigned char>(bytes[next]) : 0U);
    }
    return number;
}

void write_number(std::span<char> to, std::uint64_t number, bool big_endian = true) {
    for (std::size_t i = 0; i < to.size(); ++i, number >>= 8)
        to[big_endian ? to.size() - 1 - i : i] = static_cast<char>(number);
}

// Returns the given range, as far as it exists.
std::span<char> part(std::string& bytes, std::size_t from, std::uint64_t length) {
    from = std::min(from, bytes.size());
    return std::span{bytes}.subspan(from, std::min<std::uint64_t>(length, bytes.size() - from));
}

// Calls `edit` with each position of `marker`. Returns whether this has changed something.
bool edit_each_match(std::string& bytes, std::string_view marker,
                     const std::function<bool(std::size_t position)>& edit) {
    bool has_changed = false;
    for (std::size_t position = bytes.find(marker); position != std::string::npos;
         position = bytes.find(marker, position + marker.size()))
        has_changed = edit(position) || has_changed;
    return has_changed;
}

// EXIF metadata of cameras: directories of entries, one of which refers to the directory with the location.
class Exif {
  public:
    explicit Exif(std::span<char> block) : block_(block) {}

    bool remove_gps_directory() {
        const std::string_view begin = text().substr(0, 4);
        if (begin != "II*\0"sv && begin != "MM\0*"sv) return false;
        const std::uint64_t directory = number(4, 4);
        const std::uint64_t count = number(directory, 2);
        const std::uint64_t end = end_of(directory);
        for (std::uint64_t entry = directory + 2; end <= block_.size() && entry + 4 < end;
             entry += entry_size) {
            if (number(entry, 2) != gps_directory) continue;
            clear_directory(number(entry + 8, 4));
            std::ranges::copy(block_.subspan(entry + entry_size, end - entry - entry_size), &block_[entry]);
            std::ranges::fill(block_.subspan(end - entry_size, entry_size), '\0');
            write_number(block_.subspan(directory, 2), count - 1, is_big_endian());
            return true;
        }
        return false;
    }

  private:
    static constexpr std::uint64_t entry_size = 12;
    static constexpr std::uint64_t gps_directory = 0x8825;

    std::string_view text() const { return {block_.data(), block_.size()}; }
    bool is_big_endian() const { return block_[0] == 'M'; }
    std::uint64_t number(std::uint64_t position, std::size_t length) const {
        return read_number(text(), position, length, is_big_endian());
    }
    // The entries are followed by the offset of the next directory.
    std::uint64_t end_of(std::uint64_t directory) const {
        return directory + 2 + entry_size * number(directory, 2) + 4;
    }

    void clear_directory(std::uint64_t directory) {
        constexpr std::uint64_t sizes[] = {0, 1, 1, 2, 4, 8, 1, 1, 2, 4, 8, 4, 8};
        const std::uint64_t end = end_of(directory);
        if (end > block_.size()) return;
        for (std::uint64_t entry = directory + 2; entry + 4 < end; entry += entry_size) {
            const std::uint64_t type = number(entry + 2, 2);
            const std::uint64_t length = type < std::size(sizes) ? sizes[type] * number(entry + 4, 4) : 0;
            const std::uint64_t value = number(entry + 8, 4);  // offset, unless the value itself fits here
            if (length > 4 && value + length <= block_.size())
                std::ranges::fill(block_.subspan(value, length), '\0');
        }
        std::ranges::fill(block_.subspan(directory, end - directory), '\0');
    }

    const std::span<char> block_;
};

// Each photo format has its own way to store the EXIF metadata and its length.
bool remove_from_exif(std::string& bytes) {
    const bool in_jpeg = edit_each_match(bytes, "Exif\0\0"sv, [&](std::size_t position) {
        const std::size_t length = position < 4 ? 0 : read_number(bytes, position - 2, 2);
        return length > 8 && bytes.compare(position - 4, 2, "\xFF\xE1") == 0 &&
               Exif{part(bytes, position + 6, length - 8)}.remove_gps_directory();
    });
    const bool in_png = edit_each_match(bytes, "eXIf", [&](std::size_t position) {
        return position >= 4 &&
               Exif{part(bytes, position + 4, read_number(bytes, position - 4, 4))}.remove_gps_directory();
    });
    const bool in_webp = edit_each_match(bytes, "EXIF", [&](std::size_t position) {
        std::span<char> block = part(bytes, position + 8, read_number(bytes, position + 4, 4, false));
        if (std::string_view{block.data(), block.size()}.starts_with("Exif\0\0"sv)) block = block.subspan(6);
        return Exif{block}.remove_gps_directory();
    });
    return in_jpeg || in_png || in_webp;
}

bool overwrite_text(std::span<char> text) {
    const std::string_view written{text.data(), text.size()};
    const bool is_blank = written.find_first_not_of(" \r\n\t") == std::string_view::npos;
    if (is_blank || written.find('\xFF') != std::string_view::npos) return false;  // not a text
    std::ranges::fill(text, ' ');
    return true;
}

// XMP contains locations as text: exif:GPSLatitude="50,5.1N" or <photoshop:City>Praha</photoshop:City>.
bool remove_from_xmp(std::string& bytes) {
    constexpr std::string_view names[] = {":GPS",   ":Gps",           ":Location", ":Sublocation", ":City",
                                          ":State", ":ProvinceState", ":Country",  ":WorldRegion"};
    return edit_each_match(bytes, "<rdf:RDF", [&](std::size_t begin) {
        std::string text = bytes.substr(begin, bytes.find("</rdf:RDF>", begin) - begin);
        bool has_changed = false;
        for (const std::string_view name : names) {
            has_changed |= edit_each_match(text, name, [&](std::size_t position) {
                position = text.find_first_of("=/> ", position);
                const bool is_attribute = position < text.size() && text[position] == '=';
                const std::size_t from = text.find_first_of(is_attribute ? "\"'" : ">", position);
                if (from >= text.size()) return false;
                const std::size_t end = text.find(is_attribute ? text[from] : '<', from + 1);
                return end < text.size() && overwrite_text(part(text, from + 1, end - from - 1));
            });
        }
        if (has_changed) std::ranges::copy(text, &bytes[begin]);
        return has_changed;
    });
}

// IPTC metadata of press photos: each entry consists of 1C 02, its type, its length and the text.
bool remove_from_iptc(std::string& bytes) {
    constexpr std::string_view location_types = "\x1A\x1B\x5A\x5C\x5F\x64\x65";
    return edit_each_match(bytes, "8BIM\x04\x04", [&](std::size_t position) {
        position += 6;
        position += (read_number(bytes, position, 1) + 2) / 2 * 2;  // skips the name
        const std::size_t end = std::min(position + 4 + read_number(bytes, position, 4), bytes.size());
        bool has_changed = false;
        for (position += 4; position + 5 <= end && bytes[position] == '\x1C';) {
            const std::size_t length = read_number(bytes, position + 3, 2);
            if (position + 5 + length > end) break;
            if (bytes[position + 1] == '\x02' &&
                location_types.find(bytes[position + 2]) != std::string_view::npos)
                has_changed |= overwrite_text(part(bytes, position + 5, length));
            position += 5 + length;
        }
        return has_changed;
    });
}

// A video consists of boxes that begin with their length and name, and one of them contains the location.
// This also applies to the short videos that phones append to photos.
bool remove_from_video(std::string& bytes) {
    constexpr std::size_t max_box_bytes = 1024;
    const auto box = [&](std::size_t name) {
        const std::size_t length = name < 4 ? 0 : read_number(bytes, name - 4, 4);
        return length > 8 && length <= max_box_bytes ? part(bytes, name + 4, length - 8) : std::span<char>{};
    };
    bool has_changed = false;
    for (const std::string_view name : {"\xA9xyz"sv, "loci"sv}) {
        has_changed |= edit_each_match(bytes, name, [&](std::size_t position) {
            const std::span<char> location_box = box(position);
            if (location_box.empty()) return false;
            std::ranges::fill(location_box, '\0');
            std::ranges::copy("free"sv, &bytes[position]);
            return true;
        });
    }
    // Locations as text: "+50.0755+014.4378+230.1/"
    return edit_each_match(bytes, "data\0\0\0\1"sv,
                           [&](std::size_t position) {
                               const std::span<char> value = box(position);
                               if (value.size() < 16) return false;
                               const std::string_view text{value.data() + 8, value.size() - 8};
                               const bool is_location =
                                   text.find_first_not_of("+-0123456789./CRSWG_") == std::string_view::npos &&
                                   text.find_first_of("+-") == 0 &&
                                   text.find_first_of("+-", 1) != std::string_view::npos;
                               return is_location && overwrite_text(value.subspan(8));
                           }) ||
           has_changed;
}

// Updates the checksums at the end of each part of a PNG.
void update_png_checksums(std::string& bytes) {
    std::uint64_t length = 0;
    for (std::size_t position = 8; position + 12 <= bytes.size(); position += 12 + length) {
        length = read_number(bytes, position, 4);
        if (length > bytes.size() - position - 12) return;
        boost::crc_32_type sum;
        sum.process_bytes(&bytes[position + 4], 4 + length);
        write_number(part(bytes, position + 8 + length, 4), sum.checksum());
    }
}

void remove_from_part(const MediaItem& item, std::uint64_t from, std::uint64_t length) {
    std::string bytes = item.bytes(from, length);
    if (!remove_location(bytes)) return;
    const ssize_t written = ::pwrite(item.file.get(), bytes.data(), bytes.size(), static_cast<off_t>(from));
    if (written != std::ssize(bytes)) throw Failure{"Cannot copy selected media"};
}

}  // namespace

bool remove_location(std::string& bytes) {
    bool has_changed = false;
    for (const auto remove_from_format :
         {remove_from_exif, remove_from_xmp, remove_from_iptc, remove_from_video})
        has_changed |= remove_from_format(bytes);
    if (has_changed && bytes.starts_with("\x89PNG")) update_png_checksums(bytes);
    return has_changed;
}

void remove_location(const MediaItem& item) {
    constexpr std::uint64_t max_metadata_bytes = 64 << 20;
    if (!item.is_video()) return remove_from_part(item, 0, item.size);
    for (std::uint64_t position = 0, length = 0; position + 16 <= item.size; position += length) {
        const std::string head = item.bytes(position, 16);
        length = read_number(head, 0, 4);
        if (length == 1) length = read_number(head, 8, 8);
        if (length < 8 || length > item.size - position) return;
        if (head.substr(4, 4) != "mdat" && length <= max_metadata_bytes)
            remove_from_part(item, position, length);
    }
}

}  // namespace publishing
