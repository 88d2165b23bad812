#include "import/export_reader.h"

#include "base/failure.h"
#include "import/gemini.h"
#include "import/json_stream_reader.h"
#include "import/names.h"
#include "import/sessions.h"
#include "import/streams.h"

namespace imports {

namespace {

constexpr const char* malformed =
    "Import JSON is malformed, unsupported, or cancelled; nothing was committed";

Json parse_record(const std::string& text) {
    std::optional<Json> record = parse_value(text);
    if (!record) throw Failure{malformed};
    return std::move(*record);
}

// Reads a list of conversations, or an object that contains one as `chats` or `conversations`.
void read_conversations(JsonStreamReader& json, int levels, const Consumer& consume) {
    if (levels == max_depth) throw Failure{malformed};
    if (json.accept('[')) {
        if (json.accept(']')) return;
        do {
            std::string text = json.read_value(levels + 1);
            const std::size_t bytes = text.size();
            consume({[text = std::move(text)] { return parse_record(text); }, bytes});
        } while (json.accept(','));
        return json.expect(']');
    }
    bool has_list = false;
    json.expect('{');
    if (json.accept('}')) throw Failure{malformed};
    do {
        if (json.peek() != '"') throw Failure{malformed};
        const Json name = parse_record(json.read_value(levels));
        json.expect(':');
        if (name == "chats" || name == "conversations") {
            read_conversations(json, levels + 1, consume);
            has_list = true;
        } else {
            json.skip_value(levels + 1);
        }
    } while (json.accept(','));
    json.expect('}');
    if (!has_list) throw Failure{malformed};
}

void read_document(Stream stream, const Consumer& consume) {
    JsonStreamReader json = base::or_fail("Cannot read import", [&] {
        return JsonStreamReader{std::move(stream), malformed};
    });
    read_conversations(json, 0, consume);
    if (json.peek() != '\0') throw Failure{"Unexpected trailing import content"};
}

void read_archive(int file, const Consumer& consume) {
    const archives::ArchiveReader archive = open_archive(file);
    std::uint64_t bytes = 0;
    bool has_chats = false;
    for (std::size_t i = 0; i < archive.members.size(); ++i) {
        const archives::MemberInfo& member = archive.members[i];
        if (!is_conversations_file(lower_base_name(member.name))) continue;
        // Checks each size as well as the sum, which could overflow with false sizes.
        if (member.size > gibibyte || (bytes += member.size) > gibibyte)
            throw Failure{"Conversation data exceeds 1 GiB decompressed limit"};
        read_document(open_member(archive, i, gibibyte + 1), consume);
        has_chats = true;
    }
    if (!has_chats) throw Failure{"No supported conversations.json file found in ZIP"};
}

}  // namespace

void read_chats(const std::filesystem::path& path, const Consumer& consume) {
    const std::string extension = lower_extension(path.native());
    OpenFile opened = open_file(path, "Cannot open the selected export", "Cannot inspect export");
    const bool is_archive = extension == "zip";
    if (opened.size > (is_archive ? 8 * gibibyte : gibibyte))
        throw Failure{"Export exceeds its format limit: ZIP 8 GiB, JSON 1 GiB"};
    if (is_archive) return read_archive(opened.file.get(), consume);
    if (extension != "json")
        throw Failure{"Choose an official ZIP/JSON export or a compatible JSONL session"};
    read_document(bounded(file_stream(std::move(opened.file)), gibibyte + 1), consume);
}

void read_source(const Source& source, const std::atomic<bool>& cancelled, const Consumer& consume) {
    if (source.provider == "gemini") return read_gemini_activity(source.path, consume);
    if (is_session_source(source.provider)) {
        const std::string extension = lower_extension(source.path.native());
        if (extension == "jsonl" || extension == "zst") return read_session_file(source, cancelled, consume);
        if (extension == "zip") return read_session_archive(source, cancelled, consume);
    }
    read_chats(source.path, consume);
}

}  // namespace imports
