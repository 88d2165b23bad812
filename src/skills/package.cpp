#include "skills/package.h"

#include <algorithm>
#include <dirent.h>
#include <fcntl.h>
#include <filesystem>
#include <memory>
#include <sys/stat.h>

#include "base/failure.h"
#include "base/ids.h"
#include "base/open_files.h"
#include "base/text.h"

namespace skills {

namespace {

namespace fs = std::filesystem;

constexpr std::size_t max_entries = 100;
constexpr std::size_t max_depth = 5;
constexpr std::size_t max_files = 32;
constexpr std::size_t max_package_bytes = 512 << 10;
constexpr std::size_t max_file_bytes = 64 << 10;

constexpr const char* cannot_list = "Cannot list skill package";

struct CloseFolder {
    void operator()(DIR* folder) const { ::closedir(folder); }
};

// Whether the path may contain executable code or secrets.
bool is_blocked(std::string_view path) {
    constexpr std::string_view names[] = {"auth",    "hooks",       "tokens",      "cookies",
                                          "scripts", "credentials", "node_modules"};
    const std::string lower = base::lower(path);
    const auto path_parts = base::split(lower, '/');
    return std::ranges::any_of(path_parts, [&](std::string_view path_part) {
        return path_part.starts_with('.') || std::ranges::count(names, path_part) > 0;
    });
}

bool is_text_file(const std::string& name) {
    constexpr std::string_view extensions[] = {".md", ".txt", ".csv", ".css", ".svg", ".html"};
    return std::ranges::count(extensions, fs::path{name}.extension().native()) > 0;
}

std::string read_text(int file) {
    std::string text = base::or_fail("Cannot read skill file",
                                     [&] { return base::read_open_file(file, max_file_bytes + 1); });
    if (text.size() > max_file_bytes) throw Failure{"Skill file exceeds 64 KiB"};
    if (!base::is_utf8(text)) throw Failure{"Only UTF-8 skill resources are supported"};
    return text;
}

// Reads the files of a package. Works with open folders only, which nobody can replace in the meantime.
class PackageReader {
  public:
    explicit PackageReader(const fs::path& root)
        : root_(::open(root.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC)) {
        if (!root_) throw Failure{cannot_list};
        std::vector<std::string> waiting{""};
        while (!waiting.empty()) {
            const std::string folder = std::move(waiting.back());
            waiting.pop_back();
            list(folder, waiting);
        }
        std::ranges::sort(files, {}, [](const Json& file) { return base::text(file, "path"); });
    }

    std::vector<Json> files;
    Json blocked = Json::array();

  private:
    void list(const std::string& folder, std::vector<std::string>& waiting) {
        const base::Descriptor found = base::open_folder(root_.get(), folder);
        base::Descriptor readable{::openat(found.get(), ".", O_RDONLY | O_DIRECTORY | O_CLOEXEC)};
        const std::unique_ptr<DIR, CloseFolder> entries{readable ? ::fdopendir(readable.get()) : nullptr};
        if (!entries) throw Failure{cannot_list};
        const int folder_descriptor = readable.release();  // `entries` owns it now
        errno = 0;
        while (const dirent* const entry = ::readdir(entries.get())) {
            const std::string name = entry->d_name;
            if (name == "." || name == "..") continue;
            if (++entries_ > max_entries) throw Failure{"Skill package exceeds 100 entries"};
            read_entry(folder_descriptor, name, folder.empty() ? name : folder + '/' + name, waiting);
            errno = 0;
        }
        if (errno != 0) throw Failure{"Cannot inspect skill package"};
    }

    void read_entry(int folder, const std::string& name, const std::string& raw_path,
                    std::vector<std::string>& waiting) {
        struct stat status {};
        if (::fstatat(folder, name.c_str(), &status, AT_SYMLINK_NOFOLLOW) != 0)
            throw Failure{"Cannot inspect skill file"};
        if (S_ISLNK(status.st_mode))
            throw Failure{"Linked skill resources require separate review; links are not followed"};
        const std::string path = base::valid_utf8(raw_path);
        if (!is_safe_path(path) || base::split(path, '/').size() > max_depth)
            throw Failure{"Invalid or deeply nested skill resource"};
        if (is_blocked(path)) {
            blocked.push_back(path);
        } else if (S_ISDIR(status.st_mode)) {
            waiting.push_back(raw_path);
        } else if (!S_ISREG(status.st_mode) || !is_text_file(name)) {
            blocked.push_back(path);
        } else {
            add_file(folder, name, path);
        }
    }

    void add_file(int folder, const std::string& name, const std::string& path) {
        const base::Descriptor file{
            ::openat(folder, name.c_str(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC)};
        struct stat status {};
        if (!file || ::fstat(file.get(), &status) != 0 || !S_ISREG(status.st_mode))
            throw Failure{"Cannot read skill file"};
        std::string text = read_text(file.get());
        bytes_ += text.size();
        if (bytes_ > max_package_bytes || files.size() == max_files)
            throw Failure{"Skill package exceeds 32 files or 512 KiB"};
        std::string digest = base::sha256_hex(text);
        files.push_back({{"path", path}, {"digest", std::move(digest)}, {"content", std::move(text)}});
    }

    const base::Descriptor root_;
    std::size_t entries_ = 0;
    std::size_t bytes_ = 0;
};

Json reasons_of(const Metadata& metadata, std::string_view text, const Json& blocked) {
    std::vector<std::string> reasons = metadata.reasons;
    if (text.find("!`") != text.npos || text.find("```!") != text.npos)
        reasons.emplace_back("Dynamic commands require separate execution approval");
    if (!blocked.empty()) {
        reasons.emplace_back(
            "Scripts, configuration, hidden or unsupported resources are present; this package is not "
            "activated");
    }
    std::ranges::sort(reasons);
    reasons.erase(std::unique(reasons.begin(), reasons.end()), reasons.end());
    return reasons;
}

}  // namespace

bool is_safe_path(std::string_view path) {
    if (path.empty() || path.find_first_of(std::string_view{":\\\0", 3}) != path.npos) return false;
    if (path.front() == '/' || path == "." || path.starts_with("./")) return false;
    const auto path_parts = base::split(path, '/');
    return std::ranges::count(path_parts, "..") == 0;
}

Json review_package(const Json& item) {
    if (!base::text_equals(item, "kind", "skill")) throw Failure{"Choose a SKILL.md item"};
    const auto path = base::optional_text(item, "path");
    if (!path) throw Failure{"Invalid source"};
    const fs::path root = fs::path{*path}.parent_path();
    if (root.empty()) throw Failure{"Invalid skill directory"};

    PackageReader reader{root};
    const auto main = std::ranges::find(reader.files, "SKILL.md",
                                        [](const Json& file) { return base::text(file, "path"); });
    if (main == reader.files.end()) throw Failure{"Missing SKILL.md"};
    const std::string text = base::replace_all(std::string{base::text(*main, "content")}, "\r\n", "\n");
    const Metadata metadata = read_metadata(text);
    const Json reasons = reasons_of(metadata, text, reader.blocked);
    const Json files = std::move(reader.files);
    return {{"kind", "skill"},
            {"mode", "native-skill"},
            {"name", metadata.name},
            {"path", *path},
            {"files", files},
            {"digest", digest_of(files)},
            {"informationalMetadata", metadata.fields},
            {"reasons", reasons},
            {"canApply", reasons.empty()},
            {"blockedFiles", std::move(reader.blocked)},
            {"notice",
             "Only the displayed package is reused. Descriptive metadata does not install dependencies or "
             "grant tools. Codex receives reviewed reference text in the approval context; Claude uses a "
             "bounded local reader. Shell, writes, external connections and hooks remain disabled. Reviewed "
             "files may be sent to the selected provider after run approval."}};
}

std::string digest_of(const Json& files) {
    return base::sha256_hex(base::serialize_json(files));
}

}  // namespace skills
