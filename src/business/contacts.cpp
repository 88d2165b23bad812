#include "business/contacts.h"

#include <algorithm>
#include <optional>
#include <set>
#include <unordered_map>

#include "base/failure.h"
#include "base/ids.h"
#include "base/text.h"
#include "store/records.h"

namespace business {

namespace {

void split_tags(std::vector<std::string>& pieces, std::string_view text) {
    while (!text.empty()) {
        const std::size_t end = text.find_first_of(",;");
        const std::string_view piece = base::trim(text.substr(0, end));
        if (!piece.empty()) pieces.emplace_back(piece);
        if (end == std::string_view::npos) return;
        text.remove_prefix(end + 1);
    }
}

Json new_contact_record(const Contact& contact) {
    Json record{{"id", base::new_uuid()}, {"tags", contact.tags}};
    for (const auto& [member, text] : contact_texts)
        record[member] = contact.*text;
    return record;
}

bool fill_missing_texts(Json& known, const Contact& contact) {
    bool is_changed = false;
    for (const auto& [member, text] : contact_texts) {
        const std::string& imported = contact.*text;
        if (imported.empty() || !base::trim(base::text(known, member)).empty()) continue;
        known[member] = imported;
        is_changed = true;
    }
    return is_changed;
}

bool add_missing_tags(Json& known, const std::vector<std::string>& imported) {
    std::vector<std::string> tags = contact_tags(known);
    const std::size_t before = tags.size();
    for (const std::string& tag : imported) {
        const bool is_known = std::ranges::any_of(
            tags, [&](const std::string& one) { return base::lower(one) == base::lower(tag); });
        if (!is_known) tags.push_back(tag);
    }
    known["tags"] = tags;
    return tags.size() > before;
}

// Returns the email address if there is one, otherwise name and company.
std::string contact_match_key(std::string_view email, std::string_view name, std::string_view company) {
    std::string address = base::lower(base::trim(email));
    return address.empty() ? fold_match_text(name) + '|' + fold_match_text(company) : address;
}

std::set<std::string> name_words(std::string_view name) {
    const std::string folded = fold_match_text(name);
    const std::vector<std::string_view> words = split_words(folded);
    return {words.begin(), words.end()};
}

// Returns the contact with this name among those with the same key, since families and small companies share
// an address. "Ing. Petr Král" matches "Petr Král", but not "Jana Malá". A name that could mean several of
// them, such as an empty one, matches none.
std::optional<std::size_t> find_contact(const Json& contacts, const std::vector<std::size_t>& indexes,
                                        std::string_view name) {
    const std::set<std::string> searched = name_words(name);
    std::vector<std::size_t> matching;
    for (const std::size_t index : indexes) {
        const std::set<std::string> known = name_words(base::text(contacts[index], "name"));
        if (known == searched) return index;
        const bool could_be_any = indexes.size() > 1 && (known.empty() || searched.empty());
        const bool is_part = std::ranges::includes(known, searched) || std::ranges::includes(searched, known);
        if (is_part && !could_be_any) matching.push_back(index);
    }
    return matching.size() == 1 ? std::optional{matching.front()} : std::nullopt;
}

}  // namespace

Json load_contact_list(store::Connection& db) {
    const store::Record row = store::load_record(db, store::Table::settings, contacts_row);
    return row ? base::array(*row, "items") : Json::array();
}

void save_contact_list(store::Connection& db, Json contacts) {
    store::save_record(db, store::Table::settings, {{"id", contacts_row}, {"items", std::move(contacts)}});
}

std::vector<std::string> contact_tags(const Json& contact) {
    const Json& stored = base::member(contact, "tags");
    std::vector<std::string> tags;
    if (stored.is_string()) split_tags(tags, stored.get_ref<const std::string&>());
    if (!stored.is_array()) return tags;
    for (const Json& one : stored) {
        if (!one.is_string()) continue;
        const std::string_view tag = base::trim(one.get_ref<const std::string&>());
        if (!tag.empty()) tags.emplace_back(tag);
    }
    return tags;
}

std::string fold_match_text(std::string_view text) {
    constexpr std::u32string_view accented = U"áéěíóúůýčďňřšťž";
    constexpr std::string_view plain = "aeeiouuycdnrstz";
    const std::string lowered = base::lower(base::trim(text));
    std::string folded;
    folded.reserve(lowered.size());
    for (std::string_view rest = lowered; !rest.empty();) {
        const char32_t c = base::next_character(rest);
        const std::size_t index = accented.find(c);
        base::append_character(folded, index == accented.npos ? c : static_cast<char32_t>(plain[index]));
    }
    return folded;
}

std::vector<std::string_view> split_words(std::string_view lowered) {
    std::vector<std::string_view> words;
    while (!lowered.empty()) {
        std::string_view rest = lowered;
        while (!rest.empty()) {
            std::string_view next = rest;
            if (!base::is_alphanumeric(base::next_character(next))) break;
            rest = next;
        }
        const std::size_t length = lowered.size() - rest.size();
        if (length > 0) words.push_back(lowered.substr(0, length));
        if (!rest.empty()) base::next_character(rest);
        lowered = rest;
    }
    return words;
}

MergeResult merge_imported_contacts(Json& contacts, const std::vector<Contact>& imported) {
    // Merging never changes a contact's key: its members are filled already, or the imported contact lacks
    // them.
    std::unordered_map<std::string, std::vector<std::size_t>> indexes;
    for (std::size_t i = 0; i < contacts.size(); ++i) {
        const Json& known = contacts[i];
        if (!known.is_object()) continue;
        indexes[contact_match_key(base::text(known, "email"), base::text(known, "name"),
                                  base::text(known, "company"))]
            .push_back(i);
    }
    MergeResult merged;
    for (const Contact& contact : imported) {
        std::vector<std::size_t>& same =
            indexes[contact_match_key(contact.email, contact.name, contact.company)];
        const auto index = find_contact(contacts, same, contact.name);
        if (!index) {
            if (contacts.size() >= max_contacts) throw Failure{"Tavrel keeps at most 2000 contacts"};
            same.push_back(contacts.size());
            contacts.push_back(new_contact_record(contact));
            ++merged.added;
            continue;
        }
        Json& known = contacts[*index];
        const bool has_more_texts = fill_missing_texts(known, contact);
        if (add_missing_tags(known, contact.tags) || has_more_texts) ++merged.updated;
    }
    return merged;
}

}  // namespace business
