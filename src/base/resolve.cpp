#include "base/resolve.h"

namespace base {

namespace fs = std::filesystem;

fs::path resolve(const fs::path& path) {
    constexpr int max_links = 40;
    std::error_code error;
    fs::path resolved = path;
    for (int i = 0; i < max_links; ++i) {
        resolved = fs::weakly_canonical(resolved, error);
        fs::path before;  // path up to the first dangling symlink
        auto step = resolved.begin();
        while (step != resolved.end() && !fs::is_symlink(fs::symlink_status(before / *step, error)))
            before /= *step++;
        if (step == resolved.end()) return resolved;
        fs::path next = before / fs::read_symlink(before / *step, error);
        while (++step != resolved.end())
            next /= *step;
        resolved = std::move(next);
    }
    return resolved;
}

}  // namespace base
