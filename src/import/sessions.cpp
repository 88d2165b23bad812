#include "import/sessions.h"

#include <algorithm>
#include <cstring>
#include <unordered_map>
#include <unordered_set>

#include "base/failure.h"
#include "base/ids.h"
#include "base/json_surrogates.h"
#include "base/text.h"
#include "import/json_stream_reader.h"
#include "import/names.h"
#include "import/streams.h"
#include "store/chats/titles.h"
#include "store/json_tree.h"

namespace imports {

namespace {

using simdjson::dom::element;

constexpr std::size_t max_line_bytes = 16 << 20;
constexpr std::uint64_t max_session_bytes = 2 * gibibyte;
constexpr std::size_t max_text_bytes = 64 << 20;
constexpr std::size_t max_messages = 100'000;
constexpr const char* cancelled_by_user = "Import cancelled";
constexpr const char* malformed = "Malformed JSONL session; nothing was committed";

std::optional<std::string> text_in(element object, std::string_view key) {
    std::string_view text;
    if (object[key].get_string().get(text)) return std::nullopt;
    return std::string{text};
}

bool member_is(element object, std::string_view key, std::string_view expected) {
    std::string_view text;
    return !object[key].get_string().get(text) && text == expected;
}

// Reads lines with their line feeds.
class Lines {
  public:
    explicit Lines(const Stream& stream) : stream_(stream), buffer_(256 * 1024, '\0') {}

    // Returns false at the end.
    bool next(std::string& line) {
        line.clear();
        while (at_ < end_ || fill()) {
            const std::string_view piece{buffer_.data() + at_, end_ - at_};
            const std::size_t feed = piece.find('\n');
            const std::size_t count = feed == std::string_view::npos ? piece.size() : feed + 1;
            if (line.size() + count > max_line_bytes)
                throw Failure{"A session line exceeds 16 MiB; deselect this session. Nothing was committed."};
            line += piece.substr(0, count);
            at_ += count;
            if (feed != std::string_view::npos) break;
        }
        bytes_ += line.size();
        if (bytes_ > max_session_bytes) throw Failure{"A session exceeds the 2 GiB limit"};
        return !line.empty();
    }

  private:
    bool fill() {
        at_ = 0;
        end_ =
            base::or_fail("Unreadable session line", [&] { return stream_(buffer_.data(), buffer_.size()); });
        return end_ > 0;
    }
    const Stream& stream_;
    std::string buffer_;
    std::size_t at_ = 0;
    std::size_t end_ = 0;
    std::uint64_t bytes_ = 0;
};

bool is_text_part(element part) {
    return member_is(part, "type", "text") || member_is(part, "type", "input_text") ||
           member_is(part, "type", "output_text");
}

// The messages read so far. A later line replaces an earlier one of the same message.
class Session {
  public:
    Session(std::string_view provider, const std::optional<std::string>& id_by_name)
        : provider_(provider), id_by_name_(id_by_name) {}

    void add_line(element line) {
        element message;
        const bool is_codex = provider_ == "codex";
        if (is_codex ? find_codex_message(line, message) : find_claude_message(line, message))
            add(line, message);
    }

    Json finish() {
        if (messages_.empty())
            throw Failure{
                "No compatible user/assistant text in selected session; check the CLI source provider",
                no_messages};
        const auto title = store::title_from_messages(messages_);
        Json conversation{
            {"title", title.value_or("Imported " + std::string{provider_} + " session")},
            {"sessionImport",
             {{"omittedNonTextBlocks", omitted_},
              {"notice",
               "Only user/assistant text was imported. Tool outputs, reasoning, attachments and "
               "configuration are not imported."}}}};
        Json messages(std::move(messages_));
        conversation["id"] = id_ ? *id_ : base::sha256_hex(base::serialize_json(messages));
        conversation["messages"] = std::move(messages);
        return conversation;
    }

  private:
    bool find_claude_message(element line, element& message) {
        if (!id_) id_ = id_by_name_ ? id_by_name_ : text_in(line, "sessionId");
        return (member_is(line, "type", "user") || member_is(line, "type", "assistant")) &&
               !line["message"].get(message);
    }

    // Takes the id from the first `session_meta` line. Later ones describe the sessions that this one
    // continues.
    bool find_codex_message(element line, element& message) {
        if (line["payload"].get(message)) return false;
        if (!id_ && member_is(line, "type", "session_meta")) id_ = text_in(message, "id");
        return member_is(line, "type", "response_item") && member_is(message, "type", "message");
    }

    std::string read_content(element message) {
        std::string_view whole;
        if (!message["content"].get_string().get(whole)) return std::string{whole};
        simdjson::dom::array parts;
        std::string text;
        bool is_first = true;
        bool has_other_parts = false;
        if (message["content"].get_array().get(parts)) return text;
        for (const element part : parts) {
            has_other_parts = has_other_parts || !is_text_part(part);
            std::string_view piece;
            if (!is_text_part(part) || part["text"].get_string().get(piece)) continue;
            if (!std::exchange(is_first, false)) text += '\n';
            text += piece;
        }
        omitted_ += has_other_parts ? 1 : 0;
        return text;
    }

    void add(element line, element message) {
        if (!member_is(message, "role", "user") && !member_is(message, "role", "assistant")) return;
        std::string text = read_content(message);
        if (text.empty()) return;
        std::optional<std::string> id = text_in(line, "uuid");
        if (!id) id = text_in(message, "id");
        if (!id) id = "message-" + std::to_string(messages_.size());
        const auto [known, is_new] = message_indexes_.try_emplace(*id, messages_.size());
        bytes_ += text.size();
        if (!is_new) bytes_ -= base::text(messages_[known->second], "content").size();
        if (bytes_ > max_text_bytes || (is_new && messages_.size() == max_messages))
            throw Failure{
                "Session chat text exceeds 64 MiB or 100000 messages; deselect this session. Nothing was "
                "committed."};
        element timestamp;
        Json entry{{"id", *id},
                   {"role", *text_in(message, "role")},
                   {"timestamp", line["timestamp"].get(timestamp) ? Json() : store::to_json_tree(timestamp)}};
        entry["content"] = std::move(text);
        if (is_new) {
            messages_.push_back(std::move(entry));
        } else {
            messages_[known->second] = std::move(entry);
        }
    }

    const std::string_view provider_;
    const std::optional<std::string>& id_by_name_;
    std::optional<std::string> id_;
    std::vector<Json> messages_;
    std::unordered_map<std::string, std::size_t> message_indexes_;
    std::size_t bytes_ = 0;
    std::uint64_t omitted_ = 0;
};

// Removes the extensions from names such as "rollout-….jsonl.zst" and "ID.jsonl".
std::string name_without_extension(std::string_view name) {
    std::string_view last = base_name(name);
    last = last.substr(last.rfind('\\') + 1);
    if (lower_extension(last) == "zst") last = last.substr(0, last.rfind('.'));
    if (lower_extension(last) == "jsonl") last = last.substr(0, last.rfind('.'));
    return std::string{last};
}

Stream session_stream(OpenFile opened, const std::filesystem::path& path) {
    if (opened.size > max_session_bytes) throw Failure{"Session exceeds 2 GiB"};
    Stream stream = file_stream(std::move(opened.file));
    if (lower_extension(path.native()) == "zst") stream = archives::module().unpack_zstd(std::move(stream));
    return bounded(std::move(stream), max_session_bytes + 1);
}

std::optional<std::string> as_id(const std::string& name) {
    return base::is_utf8(name) ? std::optional{name} : std::nullopt;
}

// Archives of sessions

std::unordered_set<std::string> chosen_sessions(const Source& source) {
    constexpr std::size_t max_sessions = 1000;
    if (!source.sessions || source.sessions->empty() || source.sessions->size() > max_sessions)
        throw Failure{
            "Tick 1–1000 CLI sessions in the list above, then use the button \"Analyze N selected "
            "sessions\" inside the file box (not \"Analyze locally\")"};
    std::unordered_set<std::string> chosen{source.sessions->begin(), source.sessions->end()};
    if (chosen.size() < source.sessions->size()) throw Failure{"Duplicate session selection"};
    return chosen;
}

std::vector<std::size_t> find_chosen(const archives::ArchiveReader& archive,
                                     const std::unordered_set<std::string>& chosen) {
    std::vector<std::size_t> found;
    std::unordered_set<std::string_view> seen;
    std::uint64_t bytes = 0;
    for (std::size_t i = 0; i < archive.members.size(); ++i) {
        const auto& [name, size] = archive.members[i];
        if (!chosen.contains(name)) continue;
        if (!is_session_member(name) || size > max_session_bytes)
            throw Failure{"Unsupported selected session or session exceeds 2 GiB"};
        if (!seen.insert(name).second) throw Failure{"Duplicate selected ZIP entry names"};
        bytes += size;
        if (bytes > 16 * gibibyte) throw Failure{"Selected session data exceeds 16 GiB decompressed limit"};
        found.push_back(i);
    }
    if (seen.size() < chosen.size())
        throw Failure{"Selected sessions changed or are missing; review archive again"};
    return found;
}

}  // namespace

bool is_session_source(std::string_view provider) {
    return provider == "codex" || provider == "claude-code";
}

Json read_session(const Stream& lines, std::string_view provider, const std::atomic<bool>& cancelled,
                  const std::optional<std::string>& id_by_name) {
    Session session{provider, id_by_name};
    Lines reader{lines};
    simdjson::dom::parser parser;
    if (parser.allocate(1 << 20, max_depth)) throw std::bad_alloc{};
    std::string line;
    while (true) {
        if (cancelled) throw Failure{cancelled_by_user};
        if (!reader.next(line)) break;
        base::repair_surrogates(line);
        const std::size_t size = line.size();
        line.resize(size + simdjson::SIMDJSON_PADDING);
        element value;
        if (parser.parse(line.data(), size, false).get(value)) throw Failure{malformed};
        session.add_line(value);
    }
    return session.finish();
}

Json read_session_log(const std::filesystem::path& path, std::string_view provider,
                      const std::atomic<bool>& cancelled) {
    OpenFile opened = open_file(path, "Cannot open selected session export", "Cannot inspect session export");
    const Stream lines = session_stream(std::move(opened), path);
    return read_session(lines, provider, cancelled, as_id(name_without_extension(path.native())));
}

void read_session_file(const Source& source, const std::atomic<bool>& cancelled, const Consumer& consume) {
    consume(make_record(read_session_log(source.path, source.provider, cancelled)));
}

void read_session_archive(const Source& source, const std::atomic<bool>& cancelled, const Consumer& consume) {
    const OpenFile opened =
        open_file(source.path, "Cannot open selected session export", "Cannot inspect session export");
    if (opened.size > 8 * gibibyte) throw Failure{"ZIP exceeds 8 GiB"};
    const std::unordered_set<std::string> chosen = chosen_sessions(source);
    const archives::ArchiveReader archive = open_archive(opened.file.get());
    std::vector<std::string> unreadable;
    std::optional<Json> last;  // passed on last, since it also lists the unreadable sessions
    for (const std::size_t member : find_chosen(archive, chosen)) {
        const std::string& name = archive.members[member].name;
        const Stream lines = open_member(archive, member, max_session_bytes + 1);
        Json conversation;
        try {
            conversation =
                read_session(lines, source.provider, cancelled, as_id(name_without_extension(name)));
        } catch (const Failure& failure) {
            if (cancelled) throw;
            unreadable.push_back(name + ": " + failure.what());
            continue;
        }
        conversation["sessionImport"]["archiveEntry"] = name;
        if (last) consume(make_record(std::move(*last)));
        last = std::move(conversation);
    }
    if (!last) throw Failure{"No selected session could be read. " + base::join(unreadable, "; ")};
    if (!unreadable.empty()) (*last)["sessionImport"]["skipped"] = unreadable;
    consume(make_record(std::move(*last)));
}

}  // namespace imports
