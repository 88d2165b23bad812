#include <algorithm>
#include <charconv>

#include "attachments/documents/sheet_text.h"
#include "attachments/documents/spreadsheet.h"
#include "attachments/documents/xml.h"

namespace attachments {

namespace {

// Reads content.xml, which contains all sheets of the workbook.
class Content : public XmlHandler {
  public:
    explicit Content(WorkbookText& text) : workbook_(text), sheet_(text.new_sheet()) {}

    void start(std::string_view name, Attributes attributes) override {
        if (name == "table:table") {
            if (depth_++ == 0) begin_table(attributes.get("table:name"));
        } else if (depth_ != 1) {
            return;  // a table inside a cell
        } else if (name == "table:table-row") {
            row_repeats_ = parse_repeat_count(attributes.get("table:number-rows-repeated"));
            column_ = 0;
            line_.clear();
        } else if (name == "table:table-cell" || name == "table:covered-table-cell") {
            begin_cell(attributes);
        } else if (name == "office:annotation") {
            in_note_ = true;
        } else if (name == "text:p") {
            in_paragraph_ = !in_note_;
            if (in_paragraph_ && paragraphs_++ > 0) text_ += '\n';
        } else if (in_paragraph_) {
            if (name == "text:line-break") text_ += '\n';
            if (name == "text:tab") text_ += '\t';
            if (name == "text:s")
                text_.append(std::min(parse_repeat_count(attributes.get("text:c")), 1000U), ' ');
        }
    }

    void end(std::string_view name) override {
        if (name == "table:table") {
            if (--depth_ == 0) end_table();
        } else if (depth_ != 1) {
            return;
        } else if (name == "table:table-row") {
            end_row();
        } else if (name == "table:table-cell" || name == "table:covered-table-cell") {
            end_cell();
        } else if (name == "office:annotation") {
            in_note_ = false;
        } else if (name == "text:p") {
            in_paragraph_ = false;
        }
    }

    void text(std::string_view piece) override {
        if (in_paragraph_ && depth_ == 1) text_ += piece;
    }

  private:
    struct Run {
        std::uint32_t column;
        std::uint32_t count;
        std::string text;
    };

    static unsigned parse_repeat_count(std::string_view text) {
        unsigned count = 1;
        std::from_chars(text.data(), text.data() + text.size(), count);
        return std::max(count, 1U);
    }

    void begin_table(std::string_view name) {
        name_ = name;
        sheet_ = workbook_.new_sheet();
        row_ = 0;
        in_note_ = in_paragraph_ = false;
    }

    void end_table() {
        workbook_.add_sheet(name_, [&](Sheet& sheet) { sheet = std::move(sheet_); });
    }

    void begin_cell(Attributes attributes) {
        cell_repeats_ = parse_repeat_count(attributes.get("table:number-columns-repeated"));
        text_.clear();
        paragraphs_ = 0;
        value_ = std::nullopt;
        const std::string_view kind = attributes.get("office:value-type");
        if (kind == "float" || kind == "percentage" || kind == "currency") {
            const std::string_view written = attributes.get("office:value");
            double number = 0;
            const auto read = std::from_chars(written.data(), written.data() + written.size(), number);
            value_ = read.ec == std::errc{} ? number_text(number) : std::string{written};
        } else if (kind == "boolean") {
            value_ = attributes.get("office:boolean-value");
        } else if (kind == "date") {
            value_ = attributes.get("office:date-value");
        } else if (kind == "time") {
            value_ = attributes.get("office:time-value");
        }
    }

    void end_cell() {
        std::string& text = value_ ? *value_ : text_;
        if (!text.empty()) line_.push_back({column_, cell_repeats_, std::move(text)});
        column_ += cell_repeats_;
        in_note_ = in_paragraph_ = false;
    }

    // Adds the row's cells. Equal rows and cells are stored once with a count, so a few bytes can stand for
    // millions of cells.
    void end_row() {
        std::uint64_t cells = 0;
        for (const Run& run : line_)
            cells += std::uint64_t{run.count} * row_repeats_;
        if (cells > cells_left_) throw TooLarge{};
        cells_left_ -= cells;
        for (std::uint32_t i = 0; i < row_repeats_ && !line_.empty(); ++i) {
            for (const Run& run : line_) {
                for (std::uint32_t j = 0; j < run.count; ++j)
                    sheet_.add(row_ + i, run.column + j, run.text);
            }
        }
        row_ += row_repeats_;
    }

    WorkbookText& workbook_;
    int depth_ = 0;
    std::string name_;
    Sheet sheet_;
    std::uint64_t cells_left_ = 64'000'000;

    std::uint32_t row_ = 0;
    std::uint32_t row_repeats_ = 1;
    std::vector<Run> line_;

    std::uint32_t column_ = 0;
    std::uint32_t cell_repeats_ = 1;
    std::optional<std::string> value_;  // nullopt: the displayed `text_` is used
    std::string text_;
    int paragraphs_ = 0;
    bool in_paragraph_ = false;
    bool in_note_ = false;
};

}  // namespace

void read_ods(const Archive& archive, WorkbookText& text) {
    auto member = archive.find("content.xml");
    if (!member) throw Failure{"No spreadsheet"};
    UnpackLimit limit;
    Content content{text};
    read_xml(std::move(*member), content, limit);
}

}  // namespace attachments
