#include "base/json_file.h"

#include "base/files.h"

namespace base {

Json read_json_file(const std::filesystem::path& file) {
    constexpr std::size_t most_bytes = 16 << 20;
    try {
        return read_json(read_file(file, most_bytes), {.has_comments = true}).value_or(nullptr);
    } catch (const std::exception&) {
        return nullptr;
    }
}

}  // namespace base
