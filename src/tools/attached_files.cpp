#include "tools/attached_files.h"

#include <algorithm>
#include <cerrno>
#include <fcntl.h>
#include <fmt/core.h>
#include <sys/stat.h>

#include "attachments/file_names.h"
#include "attachments/file_types.h"
#include "attachments/folder_scan.h"
#include "attachments/text.h"
#include "base/failure.h"
#include "base/files.h"
#include "base/ids.h"
#include "base/open_files.h"
#include "base/sanitize.h"
#include "base/text.h"
#include "base/time.h"
#include "pictures/convert.h"
#include "tools/server.h"

namespace tools {

namespace fs = std::filesystem;

namespace {

constexpr std::size_t max_listed = 400;
constexpr std::size_t page_characters = 122'880;
constexpr const char* not_listed = "Use a path from list_attachments";
constexpr const char* not_found = "File not found";

Json descriptor(const char* name, const char* description, Json schema) {
    return {{"name", name},
            {"description", description},
            {"inputSchema", std::move(schema)},
            {"annotations", {{"readOnlyHint", true}, {"destructiveHint", false}, {"openWorldHint", false}}}};
}

std::string list_attachments(const fs::path& folder) {
    std::vector<attachments::ListedFile> files;
    attachments::list_files(folder, "", files, max_listed + 1);
    if (files.empty()) return "No files are attached.";
    std::ranges::sort(files, {}, &attachments::ListedFile::path);
    std::string text;
    for (std::size_t i = 0; i < std::min(files.size(), max_listed); ++i)
        text += fmt::format("{}  {} B  {}\n", base::to_single_line(files[i].path.native()), files[i].bytes,
                            base::utc_date_time(files[i].modified_at));
    if (files.size() > max_listed) text += fmt::format("… more than {} files\n", max_listed);
    return text + "Folder: " + folder.string();
}

// Converts a path written by an agent, which may use both separators. Fails for a path that could lead out of
// the folder, before accessing it.
fs::path inner_path(const std::string& given) {
    const std::string path = base::replace_all(given, "\\", "/");
    const auto steps = base::split(path, '/');
    if (path.starts_with('/') || attachments::has_drive(path) || std::ranges::count(steps, "..") > 0)
        throw Failure{not_listed};
    return path;
}

// An attached file, opened without following links. It is held open, so that it can't be replaced before it
// is read.
class Attachment {
  public:
    Attachment(const fs::path& folder, const Json& arguments) {
        const auto given = base::optional_text(arguments, "path");
        if (!given) throw Failure{"Give the file path from list_attachments"};
        name = inner_path(*given);
        const base::Descriptor top{::open(folder.c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC)};
        const base::Descriptor parent = base::open_folder(top.get(), name.parent_path());
        constexpr int flags = O_RDONLY | O_NONBLOCK | O_NOFOLLOW | O_NOCTTY | O_CLOEXEC;
        if (parent) file_.reset(::openat(parent.get(), name.filename().c_str(), flags));
        if (!file_) throw Failure{errno == ELOOP || errno == ENOTDIR ? not_listed : not_found};
        if (::fstat(file_.get(), &status) != 0 || !S_ISREG(status.st_mode)) throw Failure{not_found};
        if (status.st_nlink > 1) throw Failure{not_listed};  // another hard link may be outside the folder
    }
    fs::path path() const { return fmt::format("/proc/self/fd/{}", file_.get()); }

    fs::path name;
    struct stat status {};

  private:
    base::Descriptor file_;
};

// Reads long texts page by page. Keeps the extracted text and the position, because the next page usually
// starts where the last one ended.
class Reader {
  public:
    explicit Reader(std::string language) : language_(std::move(language)) {}

    std::string page(const Attachment& file, std::uint64_t offset) {
        open(file);
        if (offset < character_) character_ = byte_ = 0;
        skip(offset - character_);
        const std::size_t begin = byte_;
        skip(page_characters);
        std::string page = text_.substr(begin, byte_ - begin);
        if (byte_ < text_.size()) page += fmt::format("\n… continues; read again with offset {}", character_);
        return page;
    }

  private:
    void open(const Attachment& file) {
        const struct stat& status = file.status;
        const Version version{file.name, status.st_ino, status.st_size, status.st_mtim.tv_sec,
                              status.st_mtim.tv_nsec};
        if (version == version_) return;
        version_ = {};
        text_ = {};  // frees the old text before the new one is extracted
        text_ = attachments::extract_text(file.path(), attachments::unlimited, file.name, language_);
        version_ = version;
        character_ = byte_ = 0;
    }

    void skip(std::uint64_t characters) {
        const std::string_view rest = std::string_view{text_}.substr(byte_);
        const std::string_view passed = base::first_characters(rest, characters);
        character_ += passed.size() < rest.size() ? characters : base::count_characters(passed);
        byte_ += passed.size();
    }

    using Version = std::tuple<fs::path, ino_t, std::int64_t, std::int64_t, std::int64_t>;
    const std::string language_;
    Version version_;
    std::string text_;
    std::uint64_t character_ = 0;  // end of the last page
    std::size_t byte_ = 0;
};

Json picture_result(const fs::path& path) {
    const auto jpeg = pictures::convert_to_jpeg(path);
    if (!jpeg) throw Failure{"This image cannot be opened"};
    const Json image = {{"type", "image"}, {"data", base::base64(*jpeg)}, {"mimeType", "image/jpeg"}};
    return {{"content", Json::array({image})}, {"isError", false}};
}

}  // namespace

void serve_attached_files(const fs::path& folder, const std::string& language) {
    Reader reader{language};
    const auto read = [&](const Json& arguments) -> Json {
        const Attachment file{folder, arguments};
        if (attachments::is_picture(file.name)) return picture_result(file.path());
        const Json& offset = base::member(arguments, "offset");
        return reader.page(file, offset.is_number_unsigned() ? offset.get<std::uint64_t>() : 0);
    };
    serve(files_server,
          {{.descriptor = descriptor(
                "list_attachments",
                "List the files the user attached to this conversation, with size and date. A ZIP is "
                "already unpacked into a folder.",
                {{"type", "object"}, {"properties", Json::object()}}),
            .run = [&](const Json&) { return list_attachments(folder); },
            .is_long = true},
           {.descriptor = descriptor(
                "read_attachment",
                "Read an attached file: images are shown to you, PDF, Word, Excel (each sheet with "
                "tab-separated cells), CSV, text and similar come as text. Long files come in parts.",
                {{"type", "object"},
                 {"properties",
                  {{"path", {{"type", "string"}, {"description", "Path from list_attachments"}}},
                   {"offset", {{"type", "integer"}, {"description", "Character to continue from"}}}}},
                 {"required", Json::array({"path"})}}),
            .run = read,
            .is_long = true}});
}

}  // namespace tools
