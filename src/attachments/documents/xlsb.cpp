#include <algorithm>
#include <deque>

#include "attachments/documents/byte_reader.h"
#include "attachments/documents/package.h"
#include "attachments/documents/sheet_text.h"
#include "attachments/documents/spreadsheet.h"
#include "base/utf16.h"

namespace attachments {

namespace {

// Reads the records of a part. Each has a type and a length, both in groups of seven bits, and its content.
class Records {
  public:
    Records(Member member, UnpackLimit& limit) : member_(std::move(member)), limit_(limit) {}

    bool next() {
        buffer_.erase(0, used_);
        used_ = 0;
        if (!fill(1)) return false;
        kind = number(2);
        const std::uint32_t length = number(4);
        if (!fill(used_ + length)) throw Failure{"Damaged record"};
        content = std::string_view{buffer_}.substr(used_, length);
        used_ += length;
        return true;
    }

    std::uint32_t kind = 0;
    std::string_view content;

  private:
    std::uint32_t number(int max_bytes) {
        std::uint32_t value = 0;
        for (int i = 0; i < max_bytes; ++i) {
            if (!fill(used_ + 1)) throw Failure{"Damaged record"};
            const auto byte = static_cast<unsigned char>(buffer_[used_++]);
            value |= std::uint32_t{byte & 0x7FU} << (7 * i);
            if ((byte & 0x80) == 0) break;
        }
        return value;
    }

    bool fill(std::size_t wanted) {
        constexpr std::size_t piece = 64 * 1024;
        while (buffer_.size() < wanted) {
            const std::size_t length = buffer_.size();
            buffer_.resize(length + piece);
            const std::size_t count = member_.read(buffer_.data() + length, piece);
            buffer_.resize(length + count);
            if (count == 0) return false;
            limit_.consume(count);
        }
        return true;
    }

    Member member_;
    UnpackLimit& limit_;
    std::string buffer_;
    std::size_t used_ = 0;
};

std::string wide_text(ByteReader& bytes) {
    const std::size_t length = bytes.long_word();
    return base::from_utf16(bytes.read(2 * length));
}

struct Workbook {
    std::vector<std::pair<std::string, std::string>> sheets;  // name and relation
    std::deque<std::string> strings;
    std::vector<bool> dates;  // by style
    bool from_1904 = false;
};

template <class Handler>
void read_records(const Archive& archive, const std::string& part, UnpackLimit& limit, Handler&& handler) {
    if (part.empty()) return;
    auto member = archive.find(part);
    if (!member) return;
    Records records{std::move(*member), limit};
    while (records.next())
        handler(records.kind, ByteReader{records.content});
}

void read_workbook(const Archive& archive, const std::string& part, UnpackLimit& limit, Workbook& workbook) {
    read_records(archive, part, limit, [&](std::uint32_t kind, ByteReader bytes) {
        if (kind == 153) workbook.from_1904 = (bytes.long_word() & 1) != 0;
        if (kind != 156) return;
        bytes.read(8);
        std::string relation = wide_text(bytes);
        append_limited(workbook.sheets, max_sheets, wide_text(bytes), std::move(relation));
    });
}

void read_styles(const Archive& archive, const std::string& part, UnpackLimit& limit, Workbook& workbook) {
    std::vector<unsigned> date_formats;
    bool in_cells = false;
    read_records(archive, part, limit, [&](std::uint32_t kind, ByteReader bytes) {
        if (kind == 617) in_cells = true;
        if (kind == 618) in_cells = false;
        if (kind == 44) {
            const unsigned id = bytes.word();
            if (is_date_format(wide_text(bytes))) append_limited(date_formats, max_formats, id);
        } else if (kind == 47 && in_cells) {
            bytes.read(2);
            const unsigned format = bytes.word();
            append_limited(workbook.dates, max_styles,
                           is_date_format(format) || std::ranges::count(date_formats, format) > 0);
        }
    });
}

std::string value_text(std::uint32_t kind, bool is_date, ByteReader& bytes, const Workbook& workbook) {
    const auto number = [&](double value) {
        return is_date ? date_text(value, workbook.from_1904) : number_text(value);
    };
    switch (kind) {
        case 2:
            return number(decode_rk_number(bytes.long_word()));
        case 3:
        case 11:
            return std::string{error_text(bytes.byte())};
        case 4:
        case 10:
            return bytes.byte() != 0 ? "true" : "false";
        case 5:
        case 9:
            return number(bytes.number<double>());
        case 6:
        case 8:
            return wide_text(bytes);
        case 62:
            bytes.byte();
            return wide_text(bytes);
        case 7: {
            const std::size_t index = bytes.long_word();
            return index < workbook.strings.size() ? workbook.strings[index] : "";
        }
        default:
            return "";
    }
}

void read_sheet(const Archive& archive, const std::string& part, UnpackLimit& limit, const Workbook& workbook,
                Sheet& sheet) {
    if (part.empty()) throw Failure{"Missing sheet"};
    std::uint32_t row = 0;
    std::uint32_t column = 0;
    read_records(archive, part, limit, [&](std::uint32_t kind, ByteReader bytes) {
        if (kind == 0) row = bytes.long_word();
        const bool follows = kind >= 12 && kind <= 18;  // follows the previous cell and has no column number
        if (!follows && kind != 62 && (kind < 1 || kind > 11)) return;
        column = follows ? column + 1 : bytes.long_word();
        const std::size_t style = bytes.long_word() & 0xFF'FFFF;
        const bool is_date = style < workbook.dates.size() && workbook.dates[style];
        sheet.add(row, column, value_text(follows ? kind - 11 : kind, is_date, bytes, workbook));
    });
}

}  // namespace

void read_xlsb(const Archive& archive, WorkbookText& text) {
    UnpackLimit limit;
    std::string main = Relations{archive, "", limit}.part_of_kind("officeDocument");
    if (main.empty()) main = "xl/workbook.bin";
    if (!main.ends_with(".bin") || !archive.find(main)) throw Failure{"No workbook"};
    const Relations relations{archive, main, limit};
    Workbook workbook;
    read_workbook(archive, main, limit, workbook);
    read_styles(archive, relations.part_of_kind("styles"), limit, workbook);
    read_records(archive, relations.part_of_kind("sharedStrings"), limit,
                 [&](std::uint32_t kind, ByteReader bytes) {
                     if (kind != 19) return;
                     bytes.byte();
                     append_limited(workbook.strings, max_strings, wide_text(bytes));
                 });
    for (const auto& [name, relation] : workbook.sheets)
        text.add_sheet(name, [&](Sheet& sheet) {
            read_sheet(archive, relations.part_with(relation), limit, workbook, sheet);
        });
}

}  // namespace attachments
