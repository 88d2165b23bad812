#include "mail/inbox.h"

#include <algorithm>
#include <fmt/format.h>

#include "base/failure.h"
#include "base/ids.h"
#include "base/sanitize.h"
#include "base/text.h"
#include "base/utf16.h"
#include "mail/session.h"

namespace mail {

namespace {

using namespace std::chrono_literals;
using Ids = std::vector<std::uint32_t>;

constexpr std::size_t max_results = 30;
constexpr std::size_t max_scanned = 300;

template <class Work>
auto with_inbox(const Mailbox& mailbox, Work&& work) {
    try {
        Session session{mailbox, Session::Clock::now() + 90s};
        auto result = work(session);
        session.sign_out();
        return result;
    } catch (const Failure&) {
        throw;
    } catch (const std::exception&) {
        throw Failure{"Mail failed"};
    }
}

std::vector<InboxEntry> list(Session& session, Ids ids, std::size_t max_count) {
    ids.resize(std::min(ids.size(), max_count));
    std::vector<InboxEntry> listed;
    for (const RawMessage& source : session.fetch(ids, Session::Extent::header))
        listed.push_back({source.id, module().read(source.bytes)});
    return listed;
}

using Texts = std::vector<std::string_view>;

// Returns the whole phrase, then its single words, since users seldom remember a phrase.
std::vector<Texts> search_variants(std::string_view words) {
    Texts single = base::split(words, ' ');
    std::erase(single, "");
    if (single.size() < 2) return {{words}};
    return {{words}, std::move(single)};
}

std::vector<InboxEntry> find_on_server(Session& session, const Texts& texts) {
    const std::string key = fmt::format("TEXT \"{}\"", fmt::join(texts, "\" TEXT \""));
    return list(session, session.search(key, "Search failed"), max_results);
}

std::vector<InboxEntry> filter_messages(std::vector<InboxEntry> messages, const Texts& texts) {
    std::erase_if(messages, [&](const InboxEntry& listed) {
        const std::string line = base::lower(describe(listed));
        return !std::ranges::all_of(
            texts, [&](std::string_view text) { return line.find(base::lower(text)) != line.npos; });
    });
    messages.resize(std::min(messages.size(), max_results));
    return messages;
}

bool is_ascii(std::string_view text) {
    return std::ranges::all_of(text, [](char c) { return static_cast<unsigned char>(c) < 128; });
}

// Decodes a folder's name. Servers write letters other than ASCII as in "Entw&APw-rfe" (RFC 3501, 5.1.3).
std::string decode_folder_name(std::string_view folder) {
    std::string name;
    while (true) {
        const std::size_t start = folder.find('&');
        const std::size_t end = folder.find('-', start);
        if (end == std::string_view::npos) return name.append(folder);
        const std::string_view written = folder.substr(start, end + 1 - start);
        std::string code = base::replace_all(std::string{written.substr(1, written.size() - 2)}, ",", "/");
        code.resize((code.size() + 3) / 4 * 4, '=');
        const std::string letters = base::from_utf16(base::decode_base64(code).value_or(""), true);
        name.append(folder.substr(0, start))
            .append(written == "&-"   ? "&"
                    : letters.empty() ? written
                                      : letters);
        folder.remove_prefix(end + 1);
    }
}

// Returns the folder for drafts. Many servers don't mark it, so it is also recognized by its name in English,
// Czech, German, Spanish, French, Italian, Dutch, Polish and Portuguese.
const Folder& find_drafts_folder(const std::vector<Folder>& folders) {
    static constexpr std::string_view names[] = {"draft", "koncept",   "entwürfe", "borrador", "brouillon",
                                                 "bozze", "concepten", "szkic",    "robocze",  "rascunho"};
    auto found = std::ranges::find_if(folders, &Folder::has_drafts);
    if (found == folders.end())
        found = std::ranges::find_if(folders, [](const Folder& folder) {
            const std::string decoded_name = base::lower(decode_folder_name(folder.name));
            return std::ranges::any_of(
                names, [&](std::string_view name) { return decoded_name.find(name) != std::string::npos; });
        });
    if (found == folders.end()) throw Failure{"This mailbox has no Drafts folder"};
    return *found;
}

}  // namespace

std::vector<InboxEntry> newest_messages(const Mailbox& mailbox, std::size_t max_count, bool only_unread) {
    return with_inbox(mailbox, [&](Session& session) {
        return list(session, session.search(only_unread ? "UNSEEN" : "ALL", "Cannot read the inbox"),
                    max_count);
    });
}

SearchResults find_messages(const Mailbox& mailbox, const std::string& words) {
    return with_inbox(mailbox, [&](Session& session) {
        SearchResults found{.is_full_text = is_ascii(words)};
        std::vector<InboxEntry> newest;
        if (!found.is_full_text) newest = list(session, session.search("ALL", "Search failed"), max_scanned);
        for (const Texts& texts : search_variants(words)) {
            found.messages =
                found.is_full_text ? find_on_server(session, texts) : filter_messages(newest, texts);
            if (!found.messages.empty()) break;
        }
        return found;
    });
}

std::optional<std::string> read_source(const Mailbox& mailbox, std::uint32_t id) {
    return with_inbox(mailbox, [&](Session& session) -> std::optional<std::string> {
        auto found = session.fetch({id}, Session::Extent::whole);
        if (found.empty()) return std::nullopt;
        return std::move(found.front().bytes);
    });
}

std::string add_to_drafts(const Mailbox& mailbox, std::string_view message) {
    return with_inbox(mailbox, [&](Session& session) {
        const std::vector<Folder> folders = session.folders();
        const Folder& drafts = find_drafts_folder(folders);
        session.append(drafts.name, message);
        return decode_folder_name(drafts.name);
    });
}

std::string describe_mailbox(const Mailbox& mailbox) {
    return with_inbox(mailbox, [&](Session& session) {
        const std::size_t all = session.search("ALL", "Cannot read the inbox").size();
        const std::size_t unread = session.search("UNSEEN", "Cannot read the inbox").size();
        return fmt::format("{} · {} messages, {} unread", mailbox.user, all, unread);
    });
}

std::string describe(const InboxEntry& listed) {
    if (!listed.message) return fmt::format("- {}: (unreadable message)", listed.id);
    const Message& message = *listed.message;
    return base::to_single_line(fmt::format("- {}: {} · {} · {}", listed.id, message.date, message.sender,
                                            message.subject.value_or("(no subject)")));
}

}  // namespace mail
