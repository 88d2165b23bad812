#pragma once

#include <filesystem>
#include <string>
#include <vector>

#include "base/json.h"
#include "pictures/edit.h"

namespace pictures {

struct Cell {
    int left = 0;
    int top = 0;
    Size size;
    friend bool operator==(const Cell&, const Cell&) = default;
};

// Returns the places of the photos on a board, in their order. There may be more places than photos.
std::vector<Cell> collage_cells(const std::string& layout, int photos, Size board, int gap);

// Arranges the photos on boards of several formats. Each photo is read once. The options are `layout`, `gap`
// and `background`, and may be null.
void build_collage(const std::vector<std::filesystem::path>& photos, const std::vector<Output>& boards,
                   const Json& options, Focus focus = {});

}  // namespace pictures
