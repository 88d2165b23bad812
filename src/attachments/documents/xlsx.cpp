#include <algorithm>
#include <charconv>
#include <deque>

#include "attachments/documents/package.h"
#include "attachments/documents/sheet_text.h"
#include "attachments/documents/spreadsheet.h"
#include "attachments/documents/xml.h"

namespace attachments {

namespace {

template <class Number>
Number number_in(std::string_view text, Number fallback) {
    Number number = fallback;
    std::from_chars(text.data(), text.data() + text.size(), number);
    return number;
}

bool is_true(std::string_view text) {
    return text == "1" || text == "true";
}

struct WorkbookPart : XmlHandler {
    void start(std::string_view name, Attributes attributes) override {
        name = without_prefix(name);
        if (name == "sheet") {
            append_limited(sheets, max_sheets, attributes.get("name"), attributes.relation());
        } else if (name == "workbookPr") {
            from_1904 = is_true(attributes.get("date1904"));
        }
    }
    void end(std::string_view) override {}

    std::vector<std::pair<std::string, std::string>> sheets;  // name and relation
    bool from_1904 = false;
};

// Finds the cell styles that show numbers as dates.
struct StylesPart : XmlHandler {
    void start(std::string_view name, Attributes attributes) override {
        name = without_prefix(name);
        if (name == "numFmt") {
            if (is_date_format(attributes.get("formatCode")))
                append_limited(date_formats, max_formats, number_in(attributes.get("numFmtId"), 0U));
        } else if (name == "cellXfs") {
            in_cells = true;
        } else if (name == "xf" && in_cells) {
            const unsigned format = number_in(attributes.get("numFmtId"), 0U);
            append_limited(dates, max_styles,
                           is_date_format(format) || std::ranges::count(date_formats, format) > 0);
        }
    }
    void end(std::string_view name) override {
        if (without_prefix(name) == "cellXfs") in_cells = false;
    }

    std::vector<unsigned> date_formats;
    std::vector<bool> dates;  // by style
    bool in_cells = false;
};

// Reads the shared strings. Each may have several pieces with different formatting. Phonetic guides are not
// part of the text.
struct StringsPart : XmlHandler {
    void start(std::string_view name, Attributes) override {
        name = without_prefix(name);
        if (name == "si") append_limited(strings, max_strings);
        if (name == "rPh") in_phonetic = true;
        in_text = name == "t" && !in_phonetic && !strings.empty();
    }
    void end(std::string_view name) override {
        if (without_prefix(name) == "rPh") in_phonetic = false;
        in_text = false;
    }
    void text(std::string_view piece) override {
        if (in_text) strings.back() += piece;
    }

    std::deque<std::string> strings;
    bool in_text = false;
    bool in_phonetic = false;
};

class SheetPart : public XmlHandler {
  public:
    SheetPart(Sheet& sheet, const StringsPart& strings, const StylesPart& styles, bool from_1904)
        : sheet_(sheet), strings_(strings.strings), dates_(styles.dates), from_1904_(from_1904) {}

    void start(std::string_view name, Attributes attributes) override {
        name = without_prefix(name);
        if (name == "c") {
            read_cell_reference(attributes.get("r"));
            kind_ = kind_of(attributes.get("t"));
            style_ = number_in<std::size_t>(attributes.get("s"), 0);
            value_.clear();
        } else if (name == "row") {
            row_ = number_in(attributes.get("r"), row_ + 1);
            column_ = 0;
        } else if (name == "rPh") {
            in_phonetic_ = true;
        } else {
            in_value_ = name == "v" || (name == "t" && !in_phonetic_);
        }
    }

    void end(std::string_view name) override {
        in_value_ = false;
        name = without_prefix(name);
        if (name == "rPh") in_phonetic_ = false;
        if (name == "c" && !value_.empty() && row_ > 0 && column_ > 0) add_cell();
    }

    void text(std::string_view piece) override {
        if (in_value_) value_ += piece;
    }

  private:
    enum Kind { number, shared, boolean, verbatim };

    static Kind kind_of(std::string_view type) {
        if (type == "s") return shared;
        if (type == "b") return boolean;
        return type.empty() || type == "n" ? number : verbatim;
    }

    // Reads a cell reference such as "AB12". A cell without one follows the previous cell.
    void read_cell_reference(std::string_view reference) {
        if (reference.empty()) {
            ++column_;
            return;
        }
        std::uint32_t column = 0;
        std::size_t at = 0;
        for (; at < reference.size() && reference[at] >= 'A' && reference[at] <= 'Z' && at < 4; ++at)
            column = column * 26 + static_cast<std::uint32_t>(reference[at] - 'A' + 1);
        column_ = column;
        row_ = number_in(reference.substr(at), row_);
    }

    void add_cell() {
        const auto add = [&](std::string_view text) { sheet_.add(row_ - 1, column_ - 1, text); };
        if (kind_ == verbatim) return add(value_);
        if (kind_ == boolean) return add(is_true(value_) ? "true" : "false");
        if (kind_ == shared) {
            const auto index = number_in<std::size_t>(value_, strings_.size());
            return index < strings_.size() ? add(strings_[index]) : void();
        }
        const bool is_date = style_ < dates_.size() && dates_[style_];
        if (!is_date && is_plain(value_)) return add(value_);
        double value = 0;
        const auto read = std::from_chars(value_.data(), value_.data() + value_.size(), value);
        if (read.ec != std::errc{} || read.ptr != value_.data() + value_.size()) return add(value_);
        add(is_date ? date_text(value, from_1904_) : number_text(value));
    }

    // Whether the number can be used as written. With up to 15 digits, as in most cells, parsing and
    // formatting wouldn't change it.
    static bool is_plain(std::string_view text) {
        if (text.starts_with('-')) text.remove_prefix(1);
        if (text.size() > 15 || text.find_first_not_of("0123456789.") != std::string_view::npos) return false;
        const std::size_t point = text.find('.');
        const std::string_view whole = text.substr(0, point);
        if (whole.empty() || (whole[0] == '0' && (whole.size() > 1 || point == std::string_view::npos)))
            return false;
        return point == std::string_view::npos ||
               (text.find('.', point + 1) == std::string_view::npos && text.back() > '0');
    }

    Sheet& sheet_;
    const std::deque<std::string>& strings_;
    const std::vector<bool>& dates_;
    bool from_1904_;
    std::uint32_t row_ = 0;
    std::uint32_t column_ = 0;
    Kind kind_ = number;
    std::size_t style_ = 0;
    std::string value_;
    bool in_value_ = false;
    bool in_phonetic_ = false;
};

void read_part(const Archive& archive, const std::string& part, XmlHandler& handler, UnpackLimit& limit) {
    if (part.empty()) return;
    if (auto member = archive.find(part)) read_xml(std::move(*member), handler, limit);
}

}  // namespace

void read_xlsx(const Archive& archive, WorkbookText& text) {
    UnpackLimit limit;
    std::string workbook = Relations{archive, "", limit}.part_of_kind("officeDocument");
    if (workbook.empty()) workbook = "xl/workbook.xml";
    auto member = archive.find(workbook);
    if (!member) throw Failure{"No workbook"};
    WorkbookPart parts;
    read_xml(std::move(*member), parts, limit);
    const Relations relations{archive, workbook, limit};
    StylesPart styles;
    read_part(archive, relations.part_of_kind("styles"), styles, limit);
    StringsPart strings;
    read_part(archive, relations.part_of_kind("sharedStrings"), strings, limit);

    for (const auto& [name, relation] : parts.sheets) {
        text.add_sheet(name, [&](Sheet& sheet) {
            auto part = archive.find(relations.part_with(relation));
            if (!part) throw Failure{"Missing sheet"};
            SheetPart reader{sheet, strings, styles, parts.from_1904};
            read_xml(std::move(*part), reader, limit);
        });
    }
}

}  // namespace attachments
