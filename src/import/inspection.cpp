#include "import/inspection.h"

#include <algorithm>
#include <filesystem>
#include <set>

#include "base/failure.h"
#include "base/files.h"
#include "base/text.h"
#include "import/gemini.h"
#include "import/names.h"
#include "import/streams.h"

namespace imports {

namespace {

namespace fs = std::filesystem;

constexpr const char* chats_only =
    "Only conversation data can be imported. Other parts remain in the original archive.";
constexpr const char* sessions_only =
    "Select Codex or Claude Code source, then explicitly choose sessions. Only user/assistant text is "
    "imported; tool outputs, attachments and configuration are excluded. ZIP: 8 GiB; session: 2 GiB; "
    "selected data: 16 GiB; retained text per session: 64 MiB.";
constexpr const char* nothing_found =
    "Not imported: this part has no supported conversations.json. Keep the original archive.";
constexpr const char* not_supported = "Unsupported file or authentication/configuration data";

constexpr std::string_view excluded_files[] = {"auth.json",     "users.json",       "config.json",
                                               "settings.json", "credentials.json", "login_history.json"};

struct Contents {
    std::set<std::string> categories;
    std::optional<std::size_t> chats;  // index of the first member with conversations
    bool has_activity = false;
    std::uint64_t chat_bytes = 0;
    Json sessions = Json::array();
    std::uint64_t session_count = 0;
    Json archives = Json::array();     // ZIP files inside; one of them may be the actual export
    std::uint64_t chat_files = 0;      // files that ChatGPT messages refer to
    std::uint64_t activity_files = 0;  // files that Gemini activity refers to
    bool has_html = false;             // contains Gemini activity as HTML, the default format
};

void add_session(Contents& contents, const archives::MemberInfo& member) {
    constexpr std::size_t max_listed = 1000;
    contents.categories.insert("CLI sessions (explicit selection required)");
    ++contents.session_count;
    if (contents.sessions.size() < max_listed)
        contents.sessions.push_back(
            {{"name", member.name}, {"size", member.size}, {"eligible", member.size <= 2 * gibibyte}});
}

void add_member(Contents& contents, const archives::ArchiveReader& archive, std::size_t index) {
    const archives::MemberInfo& member = archive.members[index];
    const std::string& name = member.name;
    if (name.ends_with('/') || name.ends_with('\\')) return;
    if (is_session_member(name)) return add_session(contents, member);
    const bool is_activity = is_gemini_activity(name);
    if (is_conversations_file(lower_base_name(name)) || is_activity) {
        contents.categories.insert("conversations");
        if (!contents.chats) contents.chats = index;
        contents.has_activity = contents.has_activity || is_activity;
        if (member.size > gibibyte || (contents.chat_bytes += member.size) > gibibyte)
            throw Failure{"Conversation data exceeds 1 GiB decompressed limit"};
        return;
    }
    const std::optional<std::string_view> part = export_part(name);
    if (!part) {
        contents.categories.insert("other files / attachments");
        if (lower_extension(name) == "zip") contents.archives.push_back(name);
        if (chat_file_id(name)) ++contents.chat_files;
        if (is_gemini_file(name)) ++contents.activity_files;
        contents.has_html = contents.has_html || is_gemini_html(name);
    } else if (*part == "users" || *part == "login_history") {
        contents.categories.insert("account metadata");
    } else {
        contents.categories.insert(std::string{*part});
    }
}

// Returns the source of the conversations, judged by their beginning, null if unknown.
Json source_of_text(Stream stream) {
    constexpr std::size_t max_bytes = 16 * 1024;
    const std::string begin = base::or_fail("Cannot inspect file", [&] {
        return read_all(bounded(std::move(stream), max_bytes), max_bytes).value_or("");
    });
    constexpr std::pair<const char*, const char*> markers[] = {{"\"tavrelExportVersion\"", "tavrel"},
                                                               {"\"tavrel-conversations\"", "tavrel"},
                                                               {"\"mapping\"", "openai"},
                                                               {"\"chat_messages\"", "anthropic"},
                                                               {"\"safeHtmlItem\"", "gemini"},
                                                               {"\"titleUrl\"", "gemini"}};
    for (const auto& [marker, source] : markers)
        if (begin.find(marker) != std::string::npos) return source;
    return nullptr;
}

Json source_of_file(const fs::path& path, const std::string& name, bool is_session) {
    if (is_session) return name.starts_with("rollout-") ? "codex" : "claude-code";
    constexpr const char* not_read = "Cannot inspect file";
    return source_of_text(file_stream(open_file(path, not_read, not_read).file));
}

Json source_of(const Contents& contents, const archives::ArchiveReader& archive, const std::string& file) {
    if (contents.has_activity) return "gemini";
    if (contents.chats) return source_of_text(open_member(archive, *contents.chats, gibibyte));
    if (contents.session_count == 0) return nullptr;
    const std::string first{base_name(base::text(contents.sessions[0], "name"))};
    return first.starts_with("rollout-") || file.find("codex") != std::string::npos ? "codex" : "claude-code";
}

void describe_archive(const fs::path& path, Json& description) {
    const OpenFile opened = open_file(path, "Cannot open selected ZIP", "Cannot open selected ZIP");
    Contents contents;
    const archives::ArchiveReader archive = open_archive(opened.file.get());
    for (std::size_t i = 0; i < archive.members.size(); ++i)
        add_member(contents, archive, i);
    const bool has_chats = contents.chats.has_value();
    const bool has_sessions = !contents.sessions.empty();
    if (contents.has_html && !has_chats) throw Failure{gemini_html_message};
    description.update({{"conversationData", has_chats},
                        {"supported", has_chats || has_sessions},
                        {"source", source_of(contents, archive, base::ascii_lower(path.filename().native()))},
                        {"sessions", std::move(contents.sessions)},
                        {"sessionTotal", contents.session_count},
                        {"categories", contents.categories},
                        {"archives", std::move(contents.archives)},
                        {"chatFiles", contents.has_activity ? contents.activity_files : contents.chat_files},
                        {"notice", has_chats      ? chats_only
                                   : has_sessions ? sessions_only
                                                  : nothing_found}});
}

std::uint64_t size_limit(const std::string& extension) {
    if (extension == "zip") return 8 * gibibyte;
    return extension == "jsonl" || extension == "zst" ? 2 * gibibyte : gibibyte;
}

bool is_claude_manifest(const std::string& name) {
    return name.starts_with("manifest-") && name.ends_with(".json");
}

Json describe(const fs::path& path) {
    const std::string name = path.filename().string();
    const std::string lower = base::ascii_lower(name);
    const std::string extension = lower_extension(name);
    std::error_code error;
    const std::uint64_t size = fs::file_size(path, error);
    if (error) throw Failure{"Cannot inspect file"};
    if (size > size_limit(extension))
        throw Failure{"File exceeds the format limit: ZIP 8 GiB, JSONL 2 GiB, JSON 1 GiB"};
    Json description{{"path", path.string()}, {"filename", name}, {"size", size}};
    if (extension == "zip") {
        describe_archive(path, description);
        return description;
    }
    const bool is_session = extension == "jsonl" || lower.ends_with(".jsonl.zst");
    if ((extension != "json" && !is_session) || lower.starts_with('.') ||
        std::ranges::count(excluded_files, lower) > 0)
        throw Failure{not_supported};
    if (is_claude_manifest(lower))
        throw Failure{"This file lists the parts of a Claude export. Open its links, then choose the files"};
    description.update({{"conversationData", true},
                        {"supported", true},
                        {"source", source_of_file(path, lower, is_session)},
                        {"sessions", Json::array()},
                        {"sessionTotal", 0},
                        {"categories", {"conversation data (schema checked during analysis)"}},
                        {"notice", chats_only}});
    return description;
}

// Returns nullopt if the file was already described.
std::optional<Json> describe_chosen(const std::string& chosen, std::set<fs::path>& described) {
    std::error_code error;
    const fs::path path = fs::canonical(chosen, error);
    if (error) throw Failure{"File no longer exists"};
    if (!fs::is_regular_file(path, error)) throw Failure{"Choose a file, not a folder"};
    if (!described.insert(path).second) return std::nullopt;
    if (!base::is_utf8(path.native())) throw Failure{"Cannot inspect file"};
    return describe(path);
}

}  // namespace

Json inspect_files(const std::vector<std::string>& paths) {
    constexpr std::size_t max_files = 32;
    if (paths.empty() || paths.size() > max_files) throw Failure{"Choose 1–32 export files"};
    Json descriptions = Json::array();
    std::set<fs::path> described;
    for (const std::string& path : paths) {
        try {
            if (auto description = describe_chosen(path, described))
                descriptions.push_back(std::move(*description));
        } catch (const Failure& failure) {
            const std::string name = fs::path{path}.filename().string();
            descriptions.push_back({{"path", path},
                                    {"filename", name.empty() ? "File" : name},
                                    {"supported", false},
                                    {"categories", Json::array()},
                                    {"error", failure.what()}});
        }
    }
    return descriptions;
}

}  // namespace imports
