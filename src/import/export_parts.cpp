#include "import/export_parts.h"

#include <map>

#include "base/failure.h"
#include "base/ids.h"
#include "base/text.h"
#include "base/time.h"
#include "import/json_stream_reader.h"
#include "import/names.h"
#include "import/streams.h"
#include "knowledge/documents.h"
#include "store/records.h"

namespace imports {

namespace {

namespace fs = std::filesystem;
using store::Connection;
using store::Record;
using store::Table;

constexpr std::size_t max_part_bytes = 256 << 20;
constexpr std::string_view provider = "anthropic";

std::string trimmed(const Json& object, const char* key) {
    return std::string{base::trim(base::text(object, key))};
}

std::string shortened(const Json& object, const char* key, std::size_t max_characters) {
    return std::string{base::first_characters(base::trim(base::text(object, key)), max_characters)};
}

// Reading

struct Memories {
    std::vector<std::string> general;
    std::map<std::string, std::string> of_projects;  // by the project's uuid
};

struct Parts {
    std::vector<Json> projects;
    Memories memories;
};

void add_project(const Json& project, Parts& parts) {
    if (!trimmed(project, "uuid").empty() && !trimmed(project, "name").empty())
        parts.projects.push_back(project);
}

// Accepts a list of projects, an object that contains one, or a single project.
void add_projects(const Json& value, Parts& parts) {
    const Json& list = value.is_array() ? value : base::array(value, "projects");
    for (const Json& project : list)
        add_project(project, parts);
    if (value.is_object() && !value.contains("projects")) add_project(value, parts);
}

void add_memories(const Json& value, Memories& memories) {
    if (value.is_array()) {
        for (const Json& one : value)
            if (one.is_object()) add_memories(one, memories);
        return;
    }
    if (std::string text = trimmed(value, "conversations_memory"); !text.empty())
        memories.general.push_back(std::move(text));
    const Json& of_projects = base::member(value, "project_memories");
    if (!of_projects.is_object()) return;
    for (const auto& [project, text] : of_projects.items()) {
        const std::string_view words =
            text.is_string() ? base::trim(text.get_ref<const std::string&>()) : std::string_view{};
        if (!words.empty()) memories.of_projects[project] = words;
    }
}

void add(std::string text, bool is_memory, Parts& parts) {
    const std::optional<Json> value = base::parse_json(text);
    if (!value) throw Failure{"This part is not valid JSON"};
    if (is_memory) {
        add_memories(*value, parts.memories);
    } else {
        add_projects(*value, parts);
    }
}

Parts read_archive(const fs::path& path) {
    const OpenFile opened = open_file(path, "Cannot open the ZIP", "Cannot open the ZIP");
    const archives::ArchiveReader archive = open_archive(opened.file.get());
    Parts parts;
    std::map<std::string_view, std::size_t> bytes;
    for (std::size_t i = 0; i < archive.members.size(); ++i) {
        const std::optional<std::string_view> part = export_part(archive.members[i].name);
        if (part != "projects" && part != "memories") continue;
        const Stream stream = open_member(archive, i, max_part_bytes + 1);
        std::optional<std::string> text = base::or_fail(
            "Unreadable ZIP entry", [&] { return read_all(stream, max_part_bytes - bytes[*part]); });
        if (!text) throw Failure{std::string{*part} + ".json is too large"};
        bytes[*part] += text->size();
        add(std::move(*text), part == "memories", parts);
    }
    return parts;
}

Parts read_parts(const fs::path& path) {
    const std::string extension = lower_extension(path.native());
    if (extension == "zip") return read_archive(path);
    if (extension != "json") throw Failure{"Choose the export ZIP or its projects.json / memories.json"};
    constexpr const char* not_read = "Cannot read the file";
    OpenFile opened = open_file(path, not_read, not_read);
    if (opened.size > max_part_bytes) throw Failure{"The file is too large"};
    const Stream stream = file_stream(std::move(opened.file));
    std::optional<std::string> text =
        base::or_fail(not_read, [&] { return read_all(stream, max_part_bytes); });
    if (!text) throw Failure{"The file is too large"};
    const bool is_memory = base::ascii_lower(path.filename().native()).starts_with("memories") ||
                           text->find("\"conversations_memory\"") != std::string::npos;
    Parts parts;
    add(std::move(*text), is_memory, parts);
    return parts;
}

// Writing

std::string project_id(std::string_view uuid) {
    constexpr std::size_t max_characters = 60;
    std::string id;
    for (const char c : uuid)
        if (id.size() < max_characters && c != '_' && base::is_plain_id({&c, 1})) id += c;
    return "claude-" + id;
}

std::string document_id(const Json& project, const Json& document) {
    const std::string uuid = trimmed(document, "uuid");
    if (!uuid.empty()) return "claude-doc-" + uuid;
    return "claude-doc-" + base::sha256_hex(trimmed(project, "uuid") + '\n' + trimmed(document, "filename") +
                                            '\n' + trimmed(document, "content"));
}

std::vector<Json> documents_of(const Json& project) {
    constexpr std::size_t max_text_length = 2'000'000;
    std::vector<Json> documents;
    for (const Json& document : base::array(project, "docs")) {
        const std::string text = shortened(document, "content", max_text_length);
        if (text.empty()) continue;
        const std::string title = trimmed(document, "filename");
        documents.push_back(knowledge::make_document(document_id(project, document),
                                                     title.empty() ? "Document" : title, text));
    }
    return documents;
}

std::string digest_of_texts(const Json& project) {
    Json texts = Json::array();
    for (const char* const text : {"name", "description", "instructions"})
        texts.push_back(base::member(project, text));
    return base::sha256_hex(base::serialize_json(texts));
}

// Returns whether the project is new. Keeps its texts if the user has changed them since the last import.
bool save_project(Connection& db, const Json& project) {
    const std::string id = project_id(trimmed(project, "uuid"));
    const Record existing = load_record_strict(db, Table::projects, id);
    Json record = existing ? *existing : Json{{"id", id}, {"folder", ""}, {"icon", ""}, {"url", ""}};
    const std::string_view imported_digest = base::text(base::member(record, "source"), "texts");
    if (!imported_digest.empty() && imported_digest != digest_of_texts(record)) return false;
    record["name"] = shortened(project, "name", 120);
    record["description"] = shortened(project, "description", 2000);
    record["instructions"] = shortened(project, "prompt_template", 20'000);
    record["source"] = {
        {"provider", provider}, {"uuid", trimmed(project, "uuid")}, {"texts", digest_of_texts(record)}};
    if (!existing || *existing != record) save_record(db, Table::projects, record);
    return !existing;
}

// Leaves an unchanged document as it is, including the user's confirmation. A changed one stays in the
// project to which the user has moved it.
void save_document(Connection& db, Json document, const std::string& project) {
    const Record existing = load_record_strict(db, Table::attachments, document["id"].get<std::string>());
    if (existing && base::member(*existing, "passages") == document["passages"]) return;
    const std::string target_project{existing ? base::text(*existing, "projectId") : project};
    const bool project_exists = target_project.empty() || has_record(db, Table::projects, target_project);
    knowledge::save_document(db, std::move(document), project_exists ? target_project : project);
}

// Keeps a note that the user has corrected.
void save_note(Connection& db, const std::string& id, const std::string& text, const std::string& project) {
    if (const Record existing = load_record_strict(db, Table::memory, id)) {
        const std::string_view current_text = base::text(*existing, "text");
        if (current_text == text || current_text != base::text(*existing, "importedText", current_text))
            return;
    }
    save_record(db, Table::memory,
                {{"id", id},
                 {"text", text},
                 {"projectId", project},
                 {"scope", project.empty() ? "shared" : "project"},
                 {"generated", false},
                 {"sources", Json::array()},
                 {"importedFrom", provider},
                 {"importedText", text},
                 {"createdAt", base::now_seconds()}});
}

}  // namespace

Json preview_export_parts(store::Workspace& workspace, const fs::path& path) {
    const Parts parts = read_parts(path);
    const auto& [general, of_projects] = parts.memories;
    if (parts.projects.empty() && general.empty() && of_projects.empty())
        throw Failure{
            "No projects.json or memories.json with content was found. ChatGPT exports have no project list; "
            "use “ChatGPT projects” below for them."};
    Json projects = Json::array();
    const auto db = workspace.lock();
    for (const Json& project : parts.projects) {
        projects.push_back(
            {{"name", trimmed(project, "name")},
             {"documents", base::array(project, "docs").size()},
             {"instructions", !trimmed(project, "prompt_template").empty()},
             {"memory", of_projects.contains(trimmed(project, "uuid"))},
             {"exists", has_record(*db, Table::projects, project_id(trimmed(project, "uuid")))}});
    }
    return {{"projects", std::move(projects)},
            {"globalMemories", general.size()},
            {"projectMemories", of_projects.size()}};
}

Json import_export_parts(store::Workspace& workspace, const fs::path& path) {
    const Parts parts = read_parts(path);
    std::vector<std::vector<Json>> documents;  // prepared before the workspace is locked
    for (const Json& project : parts.projects)
        documents.push_back(documents_of(project));

    int new_projects = 0;
    std::size_t document_count = 0;
    const auto db = workspace.lock();
    store::Savepoint savepoint{*db, "export_parts"};
    for (std::size_t i = 0; i < parts.projects.size(); ++i) {
        const Json& project = parts.projects[i];
        const std::string id = project_id(trimmed(project, "uuid"));
        new_projects += save_project(*db, project) ? 1 : 0;
        document_count += documents[i].size();
        for (Json& document : documents[i])
            save_document(*db, std::move(document), id);
    }
    // A note's project may still be missing: exports have separate archives for memories and projects, which
    // are imported in any order.
    const auto& [general, of_projects] = parts.memories;
    for (const auto& [project, text] : of_projects)
        save_note(*db, "claude-memory-" + project, text, project_id(project));
    for (std::size_t i = 0; i < general.size(); ++i)
        save_note(*db, "claude-memory-global-" + std::to_string(i), general[i], "");
    savepoint.release();
    return {{"projects", new_projects},
            {"documents", document_count},
            {"notes", general.size() + of_projects.size()}};
}

}  // namespace imports
