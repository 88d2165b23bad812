#include "knowledge/documents.h"

#include "attachments/text.h"
#include "base/failure.h"
#include "base/ids.h"
#include "base/text.h"
#include "base/time.h"
#include "knowledge/passages.h"
#include "memory/document_index.h"
#include "store/records.h"

namespace knowledge {

namespace {

using store::Connection;
using store::Record;
using store::Table;

Record load_document(Connection& db, std::string_view id) {
    Record document = store::load_record_strict(db, Table::attachments, id);
    if (!document || !base::text_equals(*document, "kind", "document")) throw Failure{"Document not found"};
    return document;
}

}  // namespace

Json make_document(std::string id, std::string_view title, std::string_view text) {
    return {{"id", std::move(id)},
            {"kind", "document"},
            {"title", base::first_characters(title, 160)},
            {"bytes", text.size()},
            {"chars", base::count_characters(text)},
            {"passages", split_into_passages(text)},
            {"addedAt", base::now_seconds()}};
}

Json read_document(const std::filesystem::path& file, std::string_view language) {
    const std::string text = attachments::extract_document_text(file, attachments::unlimited, {},
                                                                attachments::Encoding::any, language);
    const std::string name = file.filename().string();
    Json document = make_document("doc-" + base::new_uuid(),
                                  name.empty() || !base::is_utf8(name) ? "Document" : name, text);
    std::error_code error;
    const std::uintmax_t bytes = std::filesystem::file_size(file, error);
    document["bytes"] = error ? Json() : Json(bytes);
    return document;
}

Json save_document(Connection& db, Json document, std::string_view project) {
    if (!project.empty() && !store::has_record(db, Table::projects, project))
        throw Failure{"Unknown project"};
    document["scope"] = project.empty() ? "shared" : "project";
    document["projectId"] = project;
    store::save_record(db, Table::attachments, document);
    return memory::summarize_document(document, base::array(document, "passages").size());
}

Json list_documents(Connection& db) {
    return memory::document_summaries(db);
}

Json move_document(Connection& db, std::string_view id, std::string_view project) {
    return save_document(db, *load_document(db, id), project);
}

Json preview_document(Connection& db, std::string_view id) {
    constexpr std::size_t max_preview_length = 3000;
    const Record document = load_document(db, id);
    const Json& passages = base::array(*document, "passages");
    std::string text;
    std::size_t characters = 0;
    for (const Json& passage : passages) {
        if (!passage.is_string()) continue;
        if (characters > max_preview_length) {
            text += "…";
            break;
        }
        text.append(passage.get_ref<const std::string&>()).append("\n\n");
        characters = base::count_characters(text);
    }
    return {{"id", base::member(*document, "id")},
            {"title", base::member(*document, "title")},
            {"text", base::trim_end(text)},
            {"passages", passages.size()}};
}

void delete_document(Connection& db, std::string_view id) {
    load_document(db, id);
    store::force_delete_record(db, Table::attachments, id);
}

}  // namespace knowledge
