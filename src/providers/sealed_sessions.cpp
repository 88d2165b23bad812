#include "providers/sealed_sessions.h"

#include "base/failure.h"
#include "base/files.h"
#include "platform/seal.h"

namespace providers {

namespace {

namespace fs = std::filesystem;

constexpr std::size_t largest = std::size_t{2} << 30;

// After a cut the plain file can stand there already, and the program may have gone on in it.
bool has_gone_on(const fs::path& plain, std::string_view unsealed) {
    std::error_code error;
    const std::uintmax_t size = fs::file_size(plain, error);
    return !error && size > unsealed.size() && base::read_file(plain, largest, false).starts_with(unsealed);
}

void unseal(const fs::path& file) {
    fs::path plain = file;
    plain.replace_extension();
    const std::string content = platform::open_sealed(base::read_file(file, largest, false));
    if (!has_gone_on(plain, content)) base::write_file(plain, content);
    std::error_code ignored;
    fs::remove(file, ignored);
}

void collect_sealed(const fs::path& path, std::vector<fs::path>& sealed) {
    std::error_code error;
    const fs::file_type type = fs::symlink_status(path, error).type();
    if (type == fs::file_type::directory) {
        for (const fs::path& inner : base::entries_of(path))
            collect_sealed(inner, sealed);
    } else if (type == fs::file_type::regular && path.extension() == ".sealed") {
        sealed.push_back(path);
    }
}

}  // namespace

bool unseal_session_files(const std::vector<fs::path>& files) {
    std::vector<fs::path> sealed;
    for (const fs::path& file : files)
        collect_sealed(file, sealed);
    bool is_whole = true;
    for (const fs::path& file : sealed) {
        try {
            unseal(file);
        } catch (const std::exception&) {
            is_whole = false;
        }
    }
    return is_whole;
}

}  // namespace providers
