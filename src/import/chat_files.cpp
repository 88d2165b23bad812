#include "import/chat_files.h"

#include <algorithm>
#include <fcntl.h>
#include <unistd.h>
#include <unordered_map>
#include <unordered_set>

#include "base/failure.h"
#include "base/files.h"
#include "base/open_files.h"
#include "base/text.h"
#include "import/chat_record.h"
#include "import/export_reader.h"
#include "import/gemini.h"
#include "import/names.h"
#include "import/streams.h"
#include "store/chats/conversations.h"
#include "store/imports/imports.h"
#include "store/imports/steps.h"

namespace imports {

namespace {

namespace fs = std::filesystem;

constexpr std::uint64_t max_file_bytes = gibibyte;
constexpr std::uint64_t max_total_bytes = 16 * gibibyte;
constexpr const char* not_stored = "Cannot store attachments";
constexpr std::string_view unfinished = ".part";

// References in messages

struct Reference {
    std::string id;
    std::string name;
};

std::string id_in(const Json& pointer) {
    const std::string_view address = base::text(pointer, "asset_pointer");
    const std::size_t scheme = address.rfind("://");
    return std::string{scheme == std::string_view::npos ? address : address.substr(scheme + 3)};
}

std::vector<Reference> references_of(const Json& message) {
    std::vector<Reference> found;
    const auto add = [&](std::string id, std::string_view name) {
        if (!id.empty() && std::ranges::find(found, id, &Reference::id) == found.end())
            found.push_back({std::move(id), std::string{name}});
    };
    for (const Json& file : base::array(base::member(message, "metadata"), "attachments"))
        add(std::string{base::text(file, "id")}, base::text(file, "name"));
    for (const Json& part : base::array(base::member(message, "content"), "parts")) {
        add(id_in(part), {});
        add(id_in(base::member(part, "audio_asset_pointer")), {});  // recorded speech
    }
    return found;
}

// Names

std::string clean_name(std::string_view text, std::size_t limit) {
    std::string cleaned;
    for (std::size_t count = 0; !text.empty() && count < limit;) {
        const char32_t c = base::next_character(text);
        if (!base::is_alphanumeric(c) && std::u32string_view{U" -_()"}.find(c) == std::u32string_view::npos)
            continue;
        base::append_character(cleaned, c);
        ++count;
    }
    return std::string{base::trim(cleaned)};
}

std::string safe_id(std::string_view id) {
    constexpr std::size_t limit = 48;
    std::string cleaned;
    std::ranges::copy_if(id, std::back_inserter(cleaned), [](char c) {
        return (c >= '0' && c <= '9') || (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || c == '-' ||
               c == '_';
    });
    // Ids from Gemini are file names, which differ only at the end.
    const bool is_name = id.find('.') != std::string_view::npos;
    return cleaned.size() > limit && is_name ? cleaned.substr(cleaned.size() - limit)
                                             : cleaned.substr(0, limit);
}

// Returns the file extension for the signature at the beginning of the file, empty if it isn't a known
// picture.
std::string picture_extension(const fs::path& file) {
    struct Kind {
        std::size_t offset;
        std::string_view signature;
        const char* extension;
    };
    using namespace std::string_view_literals;
    static constexpr Kind kinds[] = {
        {0, "\x89PNG\r\n\x1a\n"sv, "png"},
        {0, "\xFF\xD8\xFF"sv, "jpg"},
        {0, "GIF8"sv, "gif"},
        {8, "WEBP"sv, "webp"},
        {4, "ftypavif"sv, "avif"},
        {0, "BM"sv, "bmp"},
        {0, "II*\0"sv, "tiff"},
        {0, "MM\0*"sv, "tiff"},
        {0, "\0\0\1\0"sv, "ico"},
        {0, "qoif"sv, "qoi"},
        {0, "\x76\x2f\x31\x01"sv, "exr"},
        {0, "#?RADIANCE"sv, "hdr"},
    };
    const base::Descriptor opened{::open(file.c_str(), O_RDONLY | O_CLOEXEC | O_NOFOLLOW)};
    char begin[16] = {};
    const ssize_t count = ::read(opened.get(), begin, sizeof begin);
    if (count <= 0) return {};
    const std::string_view bytes{begin, static_cast<std::size_t>(count)};
    for (const auto& [offset, signature, extension] : kinds)
        if (bytes.size() > offset && bytes.substr(offset).starts_with(signature)) return extension;
    return {};
}

std::string file_name(std::string_view name, const fs::path& copied) {
    constexpr std::size_t max_stem_length = 60;
    constexpr std::size_t max_extension_length = 8;
    const std::string_view last = name.substr(name.find_last_of("/\\") + 1);
    const std::size_t dot = last.rfind('.');
    const bool has_extension = dot != std::string_view::npos && dot > 0;
    std::string stem = clean_name(has_extension ? last.substr(0, dot) : last, max_stem_length);
    std::string extension = has_extension ? clean_name(last.substr(dot + 1), max_extension_length) : "";
    if (stem.empty()) stem = "file";
    if (extension.empty()) extension = picture_extension(copied);
    return extension.empty() ? stem : stem + '.' + extension;
}

// One export

class ChatFiles {
  public:
    ChatFiles(const store::Profile& profile, archives::ArchiveReader archive, std::string_view provider)
        : profile_(profile),
          archive_(std::move(archive)),
          accounts_(accounts_with_conversations(*profile.workspace.lock(), provider)) {
        for (std::size_t i = 0; i < archive_.members.size(); ++i) {
            const std::string& name = archive_.members[i].name;
            if (name == "conversation_asset_file_names.json") read_names(i);
            if (name.ends_with('/') || name.ends_with('\\')) continue;
            if (auto id = chat_file_id(name)) members_.try_emplace(std::move(*id), i);
            if (is_gemini_file(name)) members_.try_emplace(std::string{base_name(name)}, i);
        }
    }

    void add(const Json& chat) {
        const std::string_view source = base::text(chat, "id", base::text(chat, "conversation_id"));
        const Json& mapping = base::member(chat, "mapping");
        if (source.empty() || !mapping.is_object()) return;
        std::vector<std::pair<std::string, std::vector<Reference>>> nodes;
        for (const auto& [id, node] : mapping.items()) {
            auto references = references_of(base::member(node, "message"));
            if (!references.empty()) nodes.emplace_back(id, std::move(references));
        }
        if (nodes.empty()) return;
        for (const std::string& account : accounts_) {
            const std::string conversation = conversation_id("openai", account, source);
            if (!conversation_exists(*profile_.workspace.lock(), conversation)) continue;
            for (const auto& [id, references] : nodes)
                attach_files(conversation, id, references);
        }
    }

    void add_activity(const Json& day) {
        for (const std::string& account : accounts_) {
            const store::ImportedConversation chat = read_chat_record("gemini", account, day);
            if (!conversation_exists(*profile_.workspace.lock(), chat.id)) continue;
            for (const store::ImportedMessage& message : chat.messages) {
                std::vector<Reference> references;
                for (const Json& file : base::array(message.metadata, "files"))
                    references.push_back(
                        {std::string{base::text(file, "file")}, std::string{base::text(file, "name")}});
                if (!references.empty()) attach_files(chat.id, message.source_id, references);
            }
        }
    }

    // Adds the files of an archive without chats to chats that were imported earlier. Returns false if none
    // refers to them.
    bool add_to_imported_chats() {
        store::Connection reader{profile_.workspace.file(), store::Connection::read_only};
        store::Rows rows = reader.query(
            "SELECT payload FROM source_records WHERE conversation_id IN "
            "(SELECT id FROM conversations WHERE provider='openai')");
        while (!members_.empty() && rows.next())
            add(store::open_payload(rows.text(0)));
        return stored_ + already_ + too_large_ > 0;
    }

    Json report() const {
        return {{"conversations", changed_chats_.size()},
                {"stored", stored_},
                {"already", already_},
                {"missing", missing_},
                {"tooLarge", too_large_},
                {"unreadable", unreadable_},
                {"bytes", bytes_}};
    }

  private:
    void read_names(std::size_t member) {
        constexpr std::size_t limit = 64 << 20;
        const auto text = base::or_fail("Unreadable file list in the ZIP",
                                        [&] { return read_all(archive_.open(member), limit); });
        const std::optional<Json> names = text ? base::parse_json(*text) : std::nullopt;
        if (!names || !names->is_object()) return;
        for (const auto& [file, name] : names->items()) {
            const auto id = chat_file_id(file);
            if (id && name.is_string()) names_[*id] = name;
        }
    }

    // Lists the files with their message, including those that were imported earlier from other parts of the
    // same export.
    void attach_files(const std::string& conversation, const std::string& node,
                      const std::vector<Reference>& references) {
        Json files = Json::array();
        bool has_any = false;
        for (const Reference& reference : references) {
            const auto member = members_.find(reference.id);
            const bool is_in_archive = member != members_.end();
            fs::path stored = find_stored(conversation, reference.id);
            if (is_in_archive && !stored.empty()) ++already_;
            if (!is_in_archive && stored.empty()) ++missing_;
            std::string name = reference.name;
            if (const auto known = names_.find(reference.id); name.empty() && known != names_.end())
                name = base_name(known->second);
            if (is_in_archive && stored.empty())
                stored = extract_file(conversation, reference.id, name, member->second);
            has_any = has_any || is_in_archive;
            if (stored.empty()) continue;
            if (name.empty()) name = stored.filename().string().substr(file_prefix(reference.id).size());
            files.push_back({{"name", name}, {"path", stored.string()}});
        }
        if (has_any && !files.empty()) save_attachments(conversation, message_id(conversation, node), files);
    }

    fs::path folder_of(const std::string& conversation) const {
        return profile_.folder / "attachments" / "imported" / conversation;
    }
    static std::string file_prefix(const std::string& id) { return safe_id(id) + ' '; }

    // Returns an empty path if the file wasn't imported yet.
    fs::path find_stored(const std::string& conversation, const std::string& id) const {
        const std::string prefix = file_prefix(id);
        for (const fs::path& file : base::entries_of(folder_of(conversation))) {
            const std::string name = file.filename().string();
            if (name.starts_with(prefix) && !name.ends_with(unfinished)) return file;
        }
        return {};
    }

    // Returns an empty path if the file is too large or damaged.
    fs::path extract_file(const std::string& conversation, const std::string& id, const std::string& name,
                          std::size_t member) {
        const std::uint64_t declared_size = archive_.members[member].size;
        if (declared_size > max_file_bytes || bytes_ + declared_size > max_total_bytes) {
            ++too_large_;
            return {};
        }
        const fs::path folder = folder_of(conversation);
        base::or_fail(not_stored, [&] { base::make_private_folder(folder); });
        const fs::path part = folder / (safe_id(id) + std::string{unfinished});
        const std::optional<std::uint64_t> copied = extract_member(member, part);
        std::error_code error;
        if (!copied || *copied > max_file_bytes) {
            fs::remove(part, error);
            ++(copied ? too_large_ : unreadable_);
            return {};
        }
        const fs::path target = folder / (file_prefix(id) + file_name(name, part));
        fs::rename(part, target, error);
        if (error) throw Failure{not_stored};
        ++stored_;
        bytes_ += *copied;
        return target;
    }

    // Returns the number of bytes, nullopt if the file is damaged in the archive. The others are still
    // copied.
    std::optional<std::uint64_t> extract_member(std::size_t member, const fs::path& to) const {
        const base::Descriptor file{
            ::open(to.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC | O_NOFOLLOW, 0600)};
        if (!file) throw Failure{not_stored};
        std::string piece(256 * 1024, '\0');
        Stream stream;
        const auto read = [&]() -> std::optional<std::size_t> {
            try {
                if (!stream) stream = open_member(archive_, member, max_file_bytes + 1);
                return stream(piece.data(), piece.size());
            } catch (const std::exception&) {
                return std::nullopt;
            }
        };
        return base::or_fail("Cannot copy a file from the ZIP", [&]() -> std::optional<std::uint64_t> {
            std::uint64_t copied = 0;
            for (auto count = read(); count != 0U; count = read()) {
                if (!count) return std::nullopt;
                base::write_all(file.get(), {piece.data(), *count});
                copied += *count;
            }
            // Otherwise a power failure could leave an empty file permanently.
            if (::fdatasync(file.get()) != 0) throw Failure{not_stored};
            return copied;
        });
    }

    void save_attachments(const std::string& conversation, const std::string& message, const Json& files) {
        store::ImportStep step{profile_.workspace};
        Json stored;
        {
            store::Rows rows = (*step).query("SELECT payload FROM messages WHERE id=?1", message);
            if (!rows.next()) return;
            stored = store::open_payload(rows.text(0));
        }
        changed_chats_.insert(conversation);
        Json& metadata = stored["metadata"];
        if (metadata.is_null()) metadata = Json::object();
        if (!metadata.is_object() || base::member(metadata, "attachments") == files) return;
        metadata["attachments"] = files;
        (*step).run("UPDATE messages SET payload=?2 WHERE id=?1", message,
                    store::Blob{store::seal_payload(stored)});
        step.commit();
    }

    const store::Profile& profile_;
    const archives::ArchiveReader archive_;
    const std::vector<std::string> accounts_;
    std::unordered_map<std::string, std::size_t> members_;  // indexes in the archive by file id
    std::unordered_map<std::string, std::string> names_;    // original file names by file id
    std::unordered_set<std::string> changed_chats_;
    std::uint64_t stored_ = 0;
    std::uint64_t already_ = 0;
    std::uint64_t missing_ = 0;
    std::uint64_t too_large_ = 0;
    std::uint64_t unreadable_ = 0;
    std::uint64_t bytes_ = 0;
};

}  // namespace

Json import_chat_files(const store::Profile& profile, const fs::path& chosen) {
    const fs::path path =
        base::or_fail("The selected file no longer exists", [&] { return fs::canonical(chosen); });
    if (lower_extension(path.native()) != "zip") throw Failure{"Choose the ZIP of a ChatGPT export"};
    constexpr const char* not_opened = "Cannot open the selected ZIP";
    const OpenFile opened = open_file(path, not_opened, not_opened);
    archives::ArchiveReader archive = open_archive(opened.file.get());
    const auto has = [&](bool (*is_match)(const std::string& name)) {
        return std::ranges::any_of(archive.members, is_match, &archives::MemberInfo::name);
    };
    const bool has_chats =
        has([](const std::string& name) { return is_conversations_file(lower_base_name(name)); });
    if (!has_chats && has([](const std::string& name) { return is_gemini_activity(name); })) {
        ChatFiles files{profile, std::move(archive), "gemini"};
        read_gemini_activity(path, [&](const LazyRecord& day) { files.add_activity(day.parse()); });
        return files.report();
    }
    ChatFiles files{profile, std::move(archive), "openai"};
    if (has_chats || !files.add_to_imported_chats())
        read_chats(path, [&](const LazyRecord& chat) { files.add(chat.parse()); });
    return files.report();
}

}  // namespace imports
