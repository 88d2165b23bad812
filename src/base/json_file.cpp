#include "base/json_file.h"

#include "base/files.h"

namespace base {

Json read_json_file(const std::filesystem::path& file) {
    constexpr std::size_t max_bytes = 16 << 20;
    try {
        return parse_json(read_file(file, max_bytes), {.allows_comments = true}).value_or(nullptr);
    } catch (const std::exception&) {
        return nullptr;
    }
}

}  // namespace base
