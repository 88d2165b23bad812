#include "tools/source/source_marker.h"

#include "base/failure.h"
#include "base/files.h"
#include "base/text.h"

namespace source {

std::string copied_from(const std::filesystem::path& folder) {
    constexpr std::size_t max_bytes = 4096;
    try {
        const std::string note = base::read_file(folder / source_marker_name, max_bytes, false);
        const std::string_view project = base::trim(note);
        const bool is_path = std::filesystem::path{project}.is_absolute() && base::is_utf8(project);
        return is_path ? std::string{project} : "";
    } catch (const Failure&) {
        return "";
    }
}

}  // namespace source
