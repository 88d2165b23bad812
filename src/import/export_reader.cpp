#include "import/export_reader.h"

#include "base/failure.h"
#include "import/gemini.h"
#include "import/json_pieces.h"
#include "import/names.h"
#include "import/sessions.h"
#include "import/streams.h"

namespace imports {

namespace {

constexpr const char* malformed =
    "Import JSON is malformed, unsupported, or cancelled; nothing was committed";

Json read_record(const std::string& text) {
    std::optional<Json> record = parse(text);
    if (!record) throw Failure{malformed};
    return std::move(*record);
}

// Reads a list of conversations, or an object that contains one as `chats` or `conversations`.
void walk(JsonPieces& json, int levels, const Consumer& take) {
    if (levels == most_levels) throw Failure{malformed};
    if (json.take('[')) {
        if (json.take(']')) return;
        do {
            std::string text = json.value(levels + 1);
            const std::size_t bytes = text.size();
            take({[text = std::move(text)] { return read_record(text); }, bytes});
        } while (json.take(','));
        return json.demand(']');
    }
    bool has_list = false;
    json.demand('{');
    if (json.take('}')) throw Failure{malformed};
    do {
        if (json.next() != '"') throw Failure{malformed};
        const Json name = read_record(json.value(levels));
        json.demand(':');
        if (name == "chats" || name == "conversations") {
            walk(json, levels + 1, take);
            has_list = true;
        } else {
            json.skip_value(levels + 1);
        }
    } while (json.take(','));
    json.demand('}');
    if (!has_list) throw Failure{malformed};
}

void read_document(Stream stream, const Consumer& take) {
    JsonPieces json = base::or_say("Cannot read import", [&] {
        return JsonPieces{std::move(stream), malformed};
    });
    walk(json, 0, take);
    if (json.next() != '\0') throw Failure{"Unexpected trailing import content"};
}

void read_archive(int file, const Consumer& take) {
    const archives::Reading archive = open_archive(file);
    std::uint64_t bytes = 0;
    bool has_chats = false;
    for (std::size_t i = 0; i < archive.members.size(); ++i) {
        const archives::Listed& member = archive.members[i];
        if (!is_conversations_file(lower_last_part(member.name))) continue;
        // Checks each size as well as the sum, which could overflow with false sizes.
        if (member.size > gibibyte || (bytes += member.size) > gibibyte)
            throw Failure{"Conversation data exceeds 1 GiB decompressed limit"};
        read_document(open_member(archive, i, gibibyte + 1), take);
        has_chats = true;
    }
    if (!has_chats) throw Failure{"No supported conversations.json file found in ZIP"};
}

}  // namespace

void read_chats(const std::filesystem::path& path, const Consumer& take) {
    const std::string extension = lower_extension(path.native());
    OpenFile opened = open_file(path, "Cannot open the selected export", "Cannot inspect export");
    const bool is_archive = extension == "zip";
    if (opened.size > (is_archive ? 8 * gibibyte : gibibyte))
        throw Failure{"Export exceeds its format limit: ZIP 8 GiB, JSON 1 GiB"};
    if (is_archive) return read_archive(opened.file.get(), take);
    if (extension != "json")
        throw Failure{"Choose an official ZIP/JSON export or a compatible JSONL session"};
    read_document(bounded(file_stream(std::move(opened.file)), gibibyte + 1), take);
}

void read_source(const Source& source, const std::atomic<bool>& cancelled, const Consumer& take) {
    if (source.provider == "gemini") return read_gemini_activity(source.path, take);
    if (is_session_source(source.provider)) {
        const std::string extension = lower_extension(source.path.native());
        if (extension == "jsonl" || extension == "zst") return read_session_file(source, cancelled, take);
        if (extension == "zip") return read_session_archive(source, cancelled, take);
    }
    read_chats(source.path, take);
}

}  // namespace imports
