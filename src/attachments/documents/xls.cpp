#include <algorithm>
#include <fmt/core.h>
#include <unicode/unistr.h>

#include "attachments/documents/byte_reader.h"
#include "attachments/documents/compound_file.h"
#include "attachments/documents/sheet_text.h"
#include "attachments/documents/spreadsheet.h"
#include "base/files.h"
#include "base/utf16.h"

namespace attachments {

namespace {

constexpr std::size_t max_file_bytes = 512 << 20;

enum Kind : std::uint16_t {
    formula = 0x06,
    end_of_substream = 0x0A,
    date_mode = 0x22,
    password = 0x2F,
    continuation = 0x3C,
    code_page = 0x42,
    sheet_entry = 0x85,
    rk_cells = 0xBD,
    rich_label = 0xD6,
    cell_format = 0xE0,
    shared_strings = 0xFC,
    shared_label = 0xFD,
    number_cell = 0x203,
    label = 0x204,
    boolean_or_error = 0x205,
    formula_text = 0x207,
    rk_cell = 0x27E,
    number_format = 0x41E,
    begin_of_substream = 0x809,
};

// A record with its continuation records.
struct Record {
    std::uint16_t kind = end_of_substream;
    std::vector<std::string_view> pieces;
    ByteReader bytes() const { return ByteReader{pieces.front()}; }
    std::size_t size() const {  // bytes in the stream, including headers
        std::size_t bytes = 0;
        for (const std::string_view piece : pieces)
            bytes += 4 + piece.size();
        return bytes;
    }
};

class Records {
  public:
    explicit Records(std::string_view stream) : rest_(stream) {}

    bool next(Record& record) {
        if (rest_.size() < 4) return false;
        record = {read_kind(), {read_content()}};
        while (rest_.size() >= 4 && ByteReader{rest_}.word() == continuation) {
            read_kind();
            record.pieces.push_back(read_content());
        }
        return true;
    }

  private:
    std::uint16_t read_kind() {
        const std::uint16_t kind = ByteReader{rest_}.word();
        rest_.remove_prefix(2);
        return kind;
    }
    std::string_view read_content() {
        ByteReader bytes{rest_};
        const std::size_t length = bytes.word();
        const std::string_view content = bytes.read(length);
        rest_ = bytes.rest();
        return content;
    }

    std::string_view rest_;
};

// Reads across the pieces of a record. If a text continues in the next piece, that begins with a new flag for
// the width of its characters.
class TextReader {
  public:
    explicit TextReader(const Record& record) : pieces_(record.pieces) { skip_to_content(); }

    bool at_end() const { return piece_ == pieces_.size(); }

    std::string text(std::size_t length) {
        const std::uint8_t flags = number<std::uint8_t>();
        const std::size_t runs = (flags & 8) != 0 ? number<std::uint16_t>() : 0;
        const std::size_t extension = (flags & 4) != 0 ? number<std::uint32_t>() : 0;
        std::string wide;
        bool is_wide = (flags & 1) != 0;
        while (length > 0) {
            if (at_end()) throw Failure{"Damaged text"};
            const std::string_view rest = pieces_[piece_].substr(offset_);
            const std::size_t size = is_wide ? 2 : 1;
            const std::size_t count = std::min(length, rest.size() / size);
            for (std::size_t i = 0; i < count; ++i) {
                wide += rest[i * size];
                wide += is_wide ? rest[i * size + 1] : '\0';
            }
            length -= count;
            offset_ += count * size;
            if (length == 0) break;
            ++piece_;
            offset_ = 0;
            is_wide = (number<std::uint8_t>() & 1) != 0;
        }
        skip(4 * runs + extension);
        return base::from_utf16(wide);
    }

    template <class Number>
    Number number() {
        skip_to_content();
        if (at_end()) throw Failure{"Damaged text"};
        const Number value = ByteReader{pieces_[piece_].substr(offset_)}.number<Number>();
        offset_ += sizeof value;
        return value;
    }

    void skip(std::size_t count) {
        while (count > 0 && !at_end()) {
            const std::size_t skipped = std::min(count, pieces_[piece_].size() - offset_);
            offset_ += skipped;
            count -= skipped;
            skip_to_content();
        }
        skip_to_content();
    }

  private:
    void skip_to_content() {
        while (!at_end() && offset_ == pieces_[piece_].size()) {
            ++piece_;
            offset_ = 0;
        }
    }

    const std::vector<std::string_view>& pieces_;
    std::size_t piece_ = 0;
    std::size_t offset_ = 0;
};

class Workbook {
  public:
    explicit Workbook(std::string_view stream) : stream_(stream) {
        Records records{stream};
        Record record;
        if (!records.next(record) || record.kind != begin_of_substream) throw Failure{"No workbook"};
        const std::uint16_t version = record.bytes().word();
        if (version != 0x600 && version != 0x500) throw Failure{"Unknown version"};
        is_unicode_ = version == 0x600;
        while (records.next(record) && record.kind != end_of_substream)
            handle_record(record);
    }

    void write(WorkbookText& text) const {
        std::size_t remaining = stream_.size();  // thousands of sheets could refer to the same place
        for (const auto& [name, offset] : sheets_)
            text.add_sheet(name, [&](Sheet& sheet) { read_sheet(offset, sheet, remaining); });
    }

  private:
    struct CellPosition {
        std::uint32_t row = 0;
        std::uint32_t column = 0;
    };

    void handle_record(const Record& record) {
        ByteReader bytes = record.bytes();
        switch (record.kind) {
            case password:
                throw Failure{"Encrypted workbook"};
            case date_mode:
                from_1904_ = bytes.word() != 0;
                break;
            case code_page:
                code_page_ = fmt::format("windows-{}", bytes.word());
                break;
            case sheet_entry: {
                const std::uint32_t offset = bytes.long_word();
                bytes.read(2);
                append_limited(sheets_, max_sheets, short_text(bytes), offset);
                break;
            }
            case number_format: {
                const unsigned id = bytes.word();
                const std::string format = is_unicode_ ? long_text(record, 2) : short_text(bytes);
                if (is_date_format(format)) append_limited(date_formats_, max_formats, id);
                break;
            }
            case cell_format: {
                bytes.read(2);
                const unsigned format = bytes.word();
                append_limited(dates_, max_styles,
                               is_date_format(format) || std::ranges::count(date_formats_, format) > 0);
                break;
            }
            case shared_strings:
                read_shared_strings(record);
                break;
            default:
                break;
        }
    }

    static Record tail(const Record& record, std::size_t from) {
        Record rest = record;
        rest.pieces.front().remove_prefix(std::min(from, rest.pieces.front().size()));
        return rest;
    }

    std::string code_page_text(std::string_view bytes) const {
        std::string text;
        icu::UnicodeString{bytes.data(), static_cast<std::int32_t>(bytes.size()), code_page_.c_str()}
            .toUTF8String(text);
        return text;
    }

    std::string short_text(ByteReader& bytes) const {
        const std::size_t length = bytes.byte();
        if (!is_unicode_) return code_page_text(bytes.read(length));
        const Record rest{sheet_entry, {bytes.rest()}};
        return TextReader{rest}.text(length);
    }

    std::string long_text(const Record& record, std::size_t from) const {
        const Record rest = tail(record, from);
        if (!is_unicode_) {
            ByteReader bytes = rest.bytes();
            const std::size_t length = bytes.word();
            return code_page_text(bytes.read(length));
        }
        TextReader reader{rest};
        const std::size_t length = reader.number<std::uint16_t>();
        return length == 0 ? "" : reader.text(length);
    }

    void read_shared_strings(const Record& record) {
        TextReader reader{record};
        reader.skip(8);
        while (!reader.at_end()) {
            const std::size_t length = reader.number<std::uint16_t>();
            append_limited(strings_, max_strings, reader.text(length));
        }
    }

    std::string number(double value, std::uint16_t style) const {
        const bool is_date = style < dates_.size() && dates_[style];
        return is_date ? date_text(value, from_1904_) : number_text(value);
    }

    void read_sheet(std::uint32_t offset, Sheet& sheet, std::size_t& remaining) const {
        if (offset >= stream_.size()) throw Failure{"Missing sheet"};
        Records records{stream_.substr(offset)};
        Record record;
        CellPosition formula_cell;
        int depth = 0;  // charts are nested in the sheets that show them
        while (records.next(record)) {
            const std::size_t size = record.size();
            if (size > remaining) throw TooLarge{};
            remaining -= size;
            if (record.kind == begin_of_substream) ++depth;
            if (record.kind == end_of_substream && --depth <= 0) return;
            if (depth == 1) read_cell(record, sheet, formula_cell);
        }
    }

    void read_cell(const Record& record, Sheet& sheet, CellPosition& last) const {
        constexpr std::uint16_t cells[] = {formula,     rk_cells, rich_label,       shared_label,
                                           number_cell, label,    boolean_or_error, rk_cell};
        if (record.kind == formula_text) return sheet.add(last.row, last.column, long_text(record, 0));
        if (std::ranges::count(cells, record.kind) == 0) return;
        ByteReader bytes = record.bytes();
        const std::uint32_t row = bytes.word();
        std::uint32_t column = bytes.word();
        if (record.kind == rk_cells) {
            for (; bytes.rest().size() >= 8; ++column) {
                const std::uint16_t style = bytes.word();
                sheet.add(row, column, number(decode_rk_number(bytes.long_word()), style));
            }
            return;
        }
        last = {row, column};
        sheet.add(row, column, value(record, bytes));
    }

    std::string value(const Record& record, ByteReader& bytes) const {
        const std::uint16_t style = bytes.word();
        switch (record.kind) {
            case number_cell:
                return number(bytes.number<double>(), style);
            case rk_cell:
                return number(decode_rk_number(bytes.long_word()), style);
            case boolean_or_error: {
                const std::uint8_t value = bytes.byte();
                return boolean_or_error_text(bytes.byte() != 0, value);
            }
            case shared_label: {
                const std::size_t index = bytes.long_word();
                return index < strings_.size() ? strings_[index] : "";
            }
            case formula:
                return result(bytes, style);
            default:
                return long_text(record, 6);
        }
    }

    // Returns a formula's stored result: a number, a boolean or an error. Empty for a text, which follows in
    // the next record.
    std::string result(ByteReader& bytes, std::uint16_t style) const {
        const std::string_view stored = bytes.read(8);
        if (!stored.ends_with("\xFF\xFF")) return number(ByteReader{stored}.number<double>(), style);
        if (stored[0] != 1 && stored[0] != 2) return "";
        return boolean_or_error_text(stored[0] == 2, static_cast<std::uint8_t>(stored[2]));
    }

    static std::string boolean_or_error_text(bool is_error, std::uint8_t value) {
        if (is_error) return std::string{error_text(value)};
        return value != 0 ? "true" : "false";
    }

    std::string_view stream_;
    bool is_unicode_ = true;
    bool from_1904_ = false;
    std::string code_page_ = "windows-1252";
    std::vector<std::pair<std::string, std::uint32_t>> sheets_;  // name and offset in the stream
    std::vector<unsigned> date_formats_;
    std::vector<bool> dates_;  // by style
    std::vector<std::string> strings_;
};

}  // namespace

void read_xls(const std::filesystem::path& path, WorkbookText& text) {
    const std::string file = base::read_file(path, max_file_bytes);
    std::string stream = read_stream(file, "Workbook");
    if (stream.empty()) stream = read_stream(file, "Book");
    Workbook{stream}.write(text);
}

}  // namespace attachments
