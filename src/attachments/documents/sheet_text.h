#pragma once

#include <algorithm>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "base/failure.h"

namespace attachments {

// Failure that rejects the whole workbook. Any other one only skips the sheet in which it occurs.
class TooLarge : public Failure {
  public:
    TooLarge() : Failure("Spreadsheet too large") {}
};

// Appends to a list of limited length. A workbook can describe each entry in a few bytes.
template <class List, class... Value>
void append_limited(List& list, std::size_t max_size, Value&&... value) {
    if (list.size() >= max_size) throw TooLarge{};
    list.emplace_back(std::forward<Value>(value)...);
}
inline constexpr std::size_t max_sheets = 10'000;
inline constexpr std::size_t max_strings = 16'000'000;
inline constexpr std::size_t max_formats = 10'000;
inline constexpr std::size_t max_styles = 100'000;

// Cells of one sheet, with rows and columns counted from 0. Stores only cells with content, since a single
// cell in the last corner spans a rectangle of billions.
class Sheet {
  public:
    explicit Sheet(std::size_t max_text) : max_text_(max_text) {}
    void add(std::uint32_t row, std::uint32_t column, std::string_view text);
    // Appends one line for each row from the first to the last that is used.
    void append_to(std::string& text, std::uint64_t& cells_left);

  private:
    // Adjacent cells in one row, with tabs between their texts.
    struct Run {
        std::uint32_t row;
        std::uint32_t first;
        std::uint32_t last;
        std::uint32_t begin;
        std::uint32_t end;
    };
    std::size_t max_text_;
    std::vector<Run> runs_;
    std::string texts_;
};

// Builds the text of a workbook sheet by sheet.
class WorkbookText {
  public:
    explicit WorkbookText(std::size_t max_size) : max_size_(std::min(max_size, max_in_memory)) {}

    // Calls `read` to fill a sheet. Skips the sheet if it can't be read.
    template <class Read>
    void add_sheet(std::string_view name, Read&& read) {
        Sheet sheet = new_sheet();
        try {
            read(sheet);
        } catch (const TooLarge&) {
            throw;
        } catch (const Failure&) {
            return;
        }
        text_ += "# Sheet: ";
        text_ += name;
        text_ += '\n';
        sheet.append_to(text_, cells_left_);
    }
    Sheet new_sheet() const { return Sheet{max_size_ - std::min(max_size_, text_.size())}; }
    std::string finish() { return std::move(text_); }

  private:
    static constexpr std::size_t max_in_memory = 512 << 20;
    std::size_t max_size_;
    std::string text_;
    std::uint64_t cells_left_ = 64'000'000;
};

// Convert cell values to text.
std::string number_text(double value);
std::string date_text(double serial, bool from_1904);
std::string_view error_text(unsigned code);

// Whether cells with this number format contain dates.
bool is_date_format(unsigned id);  // id of a built-in format
bool is_date_format(std::string_view format);

}  // namespace attachments
