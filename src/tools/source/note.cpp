#include "tools/source/note.h"

#include "base/failure.h"
#include "base/files.h"
#include "base/text.h"

namespace source {

std::string copied_from(const std::filesystem::path& folder) {
    constexpr std::size_t longest = 4096;
    try {
        const std::string note = base::read_file(folder / note_name, longest, false);
        const std::string_view project = base::trim(note);
        const bool is_path = std::filesystem::path{project}.is_absolute() && base::is_utf8(project);
        return is_path ? std::string{project} : "";
    } catch (const Failure&) {
        return "";
    }
}

}  // namespace source
