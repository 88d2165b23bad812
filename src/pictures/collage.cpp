#include "pictures/collage.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "base/failure.h"
#include "base/files.h"
#include "base/parallel.h"

namespace pictures {

namespace {

constexpr int quality = 75;
constexpr std::string_view layouts[] = {"grid", "hero", "row", "column", "before-after"};

struct Options {
    std::string layout = "grid";
    int gap = 12;
    Color background;
};

Options read_options(const Json& options, std::size_t photos) {
    constexpr std::int64_t max_gap = 60;
    Options result;
    result.layout = base::text(options, "layout", "grid");
    if (std::ranges::count(layouts, result.layout) == 0)
        throw Failure{"Choose collage layout grid, hero, row, column or before-after"};
    const std::int64_t gap = base::integer(options, "gap", -1);
    if (gap >= 0) result.gap = static_cast<int>(std::min(gap, max_gap));
    result.background = parse_hex_color(base::text(options, "background", "#ffffff"));
    if (result.layout == "before-after" && photos != 2)
        throw Failure{"before-after needs exactly 2 photos: the first is 'before', the second 'after'"};
    return result;
}

struct Span {
    int start;
    int length;
};

// Splits the length into equal parts with gaps between them. The last part gets the remainder.
std::vector<Span> split(int length, int parts, int gap) {
    const int part = std::max(0, length - gap * (parts - 1)) / parts;
    std::vector<Span> spans;
    for (int i = 0; i < parts; ++i)
        spans.push_back({i * (part + gap), part});
    spans.back().length = std::max(0, length - spans.back().start);
    return spans;
}

void add_row(std::vector<Cell>& cells, Size board, int count, Span row, int gap) {
    for (const Span& column : split(board.width, count, gap))
        cells.push_back({column.start, row.start, {column.length, row.length}});
}

// Returns the number of columns with which the cells are closest to squares.
int best_columns(int photos, Size board) {
    int best = 1;
    double smallest_difference = std::numeric_limits<double>::infinity();
    for (int columns = 1; columns <= photos; ++columns) {
        const int rows = (photos + columns - 1) / columns;
        const double difference =
            std::abs(std::log((double(board.width) / columns) / (double(board.height) / rows)));
        if (difference >= smallest_difference) continue;
        smallest_difference = difference;
        best = columns;
    }
    return best;
}

std::vector<Cell> grid(int photos, Size board, int gap) {
    const int columns = best_columns(photos, board);
    std::vector<Cell> cells;
    for (const Span& row : split(board.height, (photos + columns - 1) / columns, gap))
        add_row(cells, board, std::min(columns, photos - static_cast<int>(cells.size())), row, gap);
    return cells;
}

// Returns one cell above a row of the others.
std::vector<Cell> cell_above_row(int first_height, int others, Size board, int gap) {
    std::vector<Cell> cells{{0, 0, {board.width, first_height}}};
    const int top = first_height + gap;
    add_row(cells, board, others, {top, std::max(0, board.height - top)}, gap);
    return cells;
}

Size swap_axes(Size size) {
    return {size.height, size.width};
}

// Swaps the axes, for wide boards, where the first cell is to the left of the others.
std::vector<Cell> swap_axes(std::vector<Cell> cells) {
    for (Cell& cell : cells)
        cell = {cell.top, cell.left, swap_axes(cell.size)};
    return cells;
}

void paste(Picture& board, const Picture& photo, const Cell& cell) {
    const int width = std::min(photo.size.width, board.size.width - cell.left);
    for (int y = 0; width > 0 && y < std::min(photo.size.height, board.size.height - cell.top); ++y)
        std::copy_n(photo.at(0, y), width * 3, board.at(cell.left, cell.top + y));
}

Picture filled_picture(Size size, Color color) {
    Picture picture{size};
    for (auto pixel = picture.pixels.begin(); pixel != picture.pixels.end();)
        for (const Byte part : {color.red, color.green, color.blue})
            *pixel++ = part;
    return picture;
}

}  // namespace

std::vector<Cell> collage_cells(const std::string& layout, int photos, Size board, int gap) {
    if (layout == "grid") return grid(photos, board, gap);
    if (layout == "column") return swap_axes(collage_cells("row", photos, swap_axes(board), gap));
    if (layout == "row") {
        std::vector<Cell> cells;
        add_row(cells, board, photos, {0, board.height}, gap);
        return cells;
    }
    if (board.width > board.height) return swap_axes(collage_cells(layout, photos, swap_axes(board), gap));
    const int available_height = std::max(0, board.height - gap);
    if (layout == "before-after") return cell_above_row(available_height / 2, 1, board, gap);
    return cell_above_row(3 * available_height / 5, std::max(1, photos - 1), board, gap);
}

void build_collage(const std::vector<std::filesystem::path>& photos, const std::vector<Output>& boards,
                   const Json& options, Focus focus) {
    const auto [layout, gap, background] = read_options(options, photos.size());
    std::vector<std::vector<Cell>> cells;
    std::vector<Picture> pictures;
    for (const Output& board : boards) {
        cells.push_back(collage_cells(layout, static_cast<int>(photos.size()), board.size, gap));
        pictures.push_back(filled_picture(board.size, background));
    }

    std::vector<std::vector<Picture>> parts(photos.size());
    base::in_parallel(photos.size(), [&](std::size_t photo) {
        const auto choose = [&](Size size) {
            std::vector<Cut> cuts;
            for (const auto& board_cells : cells) {
                const Size cell_size = board_cells[photo].size;
                cuts.push_back(
                    fill(size, {std::max(1, cell_size.width), std::max(1, cell_size.height)}, focus));
            }
            return cuts;
        };
        parts[photo] = read_photo(photos[photo], choose);
    });

    for (std::size_t board = 0; board < boards.size(); ++board) {
        for (std::size_t photo = 0; photo < photos.size(); ++photo)
            paste(pictures[board], parts[photo][board], cells[board][photo]);
        base::or_fail("Cannot save the collage", [&] {
            base::write_file(boards[board].file, module().write_jpeg(pictures[board], quality));
        });
    }
}

}  // namespace pictures
