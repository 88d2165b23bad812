#include "attachments/documents/compound_file.h"

#include <algorithm>
#include <vector>

#include "attachments/documents/byte_reader.h"
#include "base/text.h"
#include "base/utf16.h"

namespace attachments {

namespace {

constexpr std::uint32_t last_sector = 0xFFFF'FFFA;  // this and higher numbers are special values

class CompoundFile {
  public:
    explicit CompoundFile(std::string_view file) : file_(file) {
        if (!file.starts_with("\xD0\xCF\x11\xE0\xA1\xB1\x1A\xE1") || file.size() < 512)
            throw Failure{"No compound file"};
        const unsigned shift = at<std::uint16_t>(30);
        if (shift != 9 && shift != 12) throw Failure{"Damaged compound file"};
        sector_size_ = std::size_t{1} << shift;
        read_table();
        directory_ = chain(at<std::uint32_t>(48));
    }

    std::string stream(std::string_view name) const {
        constexpr std::size_t entry_size = 128;
        for (std::size_t i = 0; i + entry_size <= directory_.size(); i += entry_size) {
            const std::string_view entry = std::string_view{directory_}.substr(i, entry_size);
            const std::size_t name_bytes = read<std::uint16_t>(entry, 64);
            if (entry[66] != 2 || name_bytes < 2 || name_bytes > 64) continue;
            const std::string entry_name = base::from_utf16(entry.substr(0, name_bytes - 2));
            if (base::ascii_lower(entry_name) != base::ascii_lower(name)) continue;
            return content(read<std::uint32_t>(entry, 116), read<std::uint32_t>(entry, 120));
        }
        return "";
    }

  private:
    template <class Number>
    static Number read(std::string_view bytes, std::size_t offset) {
        if (offset > bytes.size()) throw Failure{"Damaged compound file"};
        return ByteReader{bytes.substr(offset)}.number<Number>();
    }
    template <class Number>
    Number at(std::size_t offset) const {
        return read<Number>(file_, offset);
    }

    std::string_view sector(std::uint32_t number) const {
        const std::size_t begin = (std::size_t{number} + 1) * sector_size_;
        if (begin >= file_.size()) throw Failure{"Damaged compound file"};
        return file_.substr(begin, sector_size_);
    }

    // Reads the table that maps each sector to the next one. The header lists the table's own sectors; for
    // large files, a chain of further lists continues it.
    void read_table() {
        const std::size_t sectors = file_.size() / sector_size_;
        const auto add = [&](std::uint32_t number) {
            if (number >= last_sector || next_.size() > sectors) return;
            const std::string_view part = sector(number);
            for (std::size_t i = 0; i + 4 <= part.size(); i += 4)
                next_.push_back(read<std::uint32_t>(part, i));
        };
        for (std::size_t i = 0; i < 109; ++i)
            add(at<std::uint32_t>(76 + 4 * i));
        std::uint32_t list = at<std::uint32_t>(68);
        for (std::size_t passed = 0; list < last_sector && passed < sectors; ++passed) {
            const std::string_view part = sector(list);
            for (std::size_t i = 0; i + 8 <= part.size(); i += 4)
                add(read<std::uint32_t>(part, i));
            list = read<std::uint32_t>(part, sector_size_ - 4);
        }
    }

    std::string chain(std::uint32_t number) const {
        std::string bytes;
        while (number < last_sector) {
            bytes += sector(number);
            if (number >= next_.size() || bytes.size() > file_.size()) throw Failure{"Damaged compound file"};
            number = next_[number];
        }
        return bytes;
    }

    // Returns the content of a stream. Short ones are stored in pieces of 64 bytes inside the stream of the
    // directory's first entry.
    std::string content(std::uint32_t first, std::size_t length) const {
        if (length >= at<std::uint32_t>(56)) return chain(first).substr(0, length);
        constexpr std::size_t piece = 64;
        const std::string pieces = chain(read<std::uint32_t>(directory_, 116));
        const std::string next = chain(at<std::uint32_t>(60));
        std::string bytes;
        for (std::uint32_t number = first; bytes.size() < length && number < last_sector;
             number = read<std::uint32_t>(next, std::size_t{number} * 4)) {
            // In a damaged file, the pieces may form a cycle.
            if (std::size_t{number} * piece >= pieces.size() || bytes.size() > pieces.size())
                throw Failure{"Damaged compound file"};
            bytes += pieces.substr(std::size_t{number} * piece, piece);
        }
        return bytes.substr(0, length);
    }

    std::string_view file_;
    std::size_t sector_size_ = 512;
    std::vector<std::uint32_t> next_;
    std::string directory_;
};

}  // namespace

std::string read_stream(std::string_view file, std::string_view name) {
    return CompoundFile{file}.stream(name);
}

}  // namespace attachments
