#include "mail/inbox.h"

#include <algorithm>
#include <fmt/format.h>

#include "base/failure.h"
#include "base/ids.h"
#include "base/one_line.h"
#include "base/text.h"
#include "base/utf16.h"
#include "mail/session.h"

namespace mail {

namespace {

using namespace std::chrono_literals;
using Ids = std::vector<std::uint32_t>;

constexpr std::size_t most_found = 30;
constexpr std::size_t looked_through = 300;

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

std::vector<Listed> list(Session& session, Ids ids, std::size_t most) {
    ids.resize(std::min(ids.size(), most));
    std::vector<Listed> listed;
    for (const Source& source : session.fetch(ids, Session::Extent::header))
        listed.push_back({source.id, module().read(source.bytes)});
    return listed;
}

bool is_ascii(std::string_view text) {
    return std::ranges::all_of(text, [](char c) { return static_cast<unsigned char>(c) < 128; });
}

// Servers write what is not English as "Entw&APw-rfe" (RFC 3501, 5.1.3).
std::string as_people_read(std::string_view folder) {
    std::string name;
    while (true) {
        const std::size_t start = folder.find('&');
        const std::size_t end = folder.find('-', start);
        if (end == std::string_view::npos) return name.append(folder);
        const std::string_view written = folder.substr(start, end + 1 - start);
        std::string code = base::replace_all(std::string{written.substr(1, written.size() - 2)}, ",", "/");
        code.resize((code.size() + 3) / 4 * 4, '=');
        const std::string letters = base::from_utf16(base::read_base64(code).value_or(""), true);
        name.append(folder.substr(0, start))
            .append(written == "&-"   ? "&"
                    : letters.empty() ? written
                                      : letters);
        folder.remove_prefix(end + 1);
    }
}

// Many servers don't tell which one it is, so its name has to: in English, Czech, German, Spanish, French,
// Italian, Dutch, Polish and Portuguese.
const Folder& drafts_among(const std::vector<Folder>& folders) {
    static constexpr std::string_view names[] = {"draft", "koncept",   "entwürfe", "borrador", "brouillon",
                                                 "bozze", "concepten", "szkic",    "robocze",  "rascunho"};
    auto found = std::ranges::find_if(folders, &Folder::has_drafts);
    if (found == folders.end())
        found = std::ranges::find_if(folders, [](const Folder& folder) {
            const std::string own = base::lower(as_people_read(folder.name));
            return std::ranges::any_of(
                names, [&](std::string_view name) { return own.find(name) != std::string::npos; });
        });
    if (found == folders.end()) throw Failure{"This mailbox has no Drafts folder"};
    return *found;
}

}  // namespace

std::vector<Listed> newest_messages(const Mailbox& mailbox, std::size_t most, bool only_unread) {
    return with_inbox(mailbox, [&](Session& session) {
        return list(session, session.search(only_unread ? "UNSEEN" : "ALL", "Cannot read the inbox"), most);
    });
}

Found find_messages(const Mailbox& mailbox, const std::string& words) {
    return with_inbox(mailbox, [&](Session& session) {
        if (is_ascii(words)) {
            const Ids ids = session.search("TEXT \"" + words + '"', "Search failed");
            return Found{list(session, ids, most_found)};
        }
        Found found{list(session, session.search("ALL", "Search failed"), looked_through), false};
        std::erase_if(found.messages, [wanted = base::lower(words)](const Listed& listed) {
            return base::lower(describe(listed)).find(wanted) == std::string::npos;
        });
        found.messages.resize(std::min(found.messages.size(), most_found));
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
        const Folder& drafts = drafts_among(folders);
        session.append(drafts.name, message);
        return as_people_read(drafts.name);
    });
}

std::string describe_mailbox(const Mailbox& mailbox) {
    return with_inbox(mailbox, [&](Session& session) {
        const std::size_t all = session.search("ALL", "Cannot read the inbox").size();
        const std::size_t unread = session.search("UNSEEN", "Cannot read the inbox").size();
        return fmt::format("{} · {} messages, {} unread", mailbox.user, all, unread);
    });
}

std::string describe(const Listed& listed) {
    if (!listed.message) return fmt::format("- {}: (unreadable message)", listed.id);
    const Message& message = *listed.message;
    return base::on_one_line(fmt::format("- {}: {} · {} · {}", listed.id, message.date, message.sender,
                                         message.subject.value_or("(no subject)")));
}

}  // namespace mail
