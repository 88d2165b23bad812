#include "business/contacts.h"

#include <algorithm>
#include <set>
#include <unordered_map>

#include "base/failure.h"
#include "base/ids.h"
#include "base/text.h"
#include "store/records.h"

namespace business {

namespace {

void add_pieces(std::vector<std::string>& pieces, std::string_view text) {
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

bool add_texts(Json& known, const Contact& contact) {
    bool is_changed = false;
    for (const auto& [member, text] : contact_texts) {
        const std::string& imported = contact.*text;
        if (imported.empty() || !base::trim(base::text(known, member)).empty()) continue;
        known[member] = imported;
        is_changed = true;
    }
    return is_changed;
}

bool add_tags(Json& known, const std::vector<std::string>& imported) {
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

// Whoever has an e-mail address is known by it, others by their name and company.
std::string contact_match_key(std::string_view email, std::string_view name, std::string_view company) {
    std::string address = base::lower(base::trim(email));
    return address.empty() ? fold_match_text(name) + '|' + fold_match_text(company) : address;
}

// Families and small firms share an address: "Petr Král" isn't "Jana Malá", but "Ing. Petr Král" is.
bool may_be_one(std::string_view name, std::string_view other) {
    const auto words = [](std::string_view text) {
        std::string folded = fold_match_text(text);
        std::ranges::replace(folded, ',', ' ');
        std::set<std::string> all;
        for (const std::string_view word : base::split(folded, ' '))
            if (!word.empty()) all.emplace(word);
        return all;
    };
    const std::set<std::string> one = words(name);
    const std::set<std::string> two = words(other);
    return std::ranges::includes(one, two) || std::ranges::includes(two, one);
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
    if (stored.is_string()) add_pieces(tags, stored.get_ref<const std::string&>());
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
        const std::size_t place = accented.find(c);
        base::append_character(folded, place == accented.npos ? c : static_cast<char32_t>(plain[place]));
    }
    return folded;
}

Merged merge_imported_contacts(Json& contacts, const std::vector<Contact>& imported) {
    // What a contact gains never changes its key: it had the member already, or the imported one lacks it.
    std::unordered_map<std::string, std::vector<std::size_t>> places;
    for (std::size_t i = 0; i < contacts.size(); ++i) {
        const Json& known = contacts[i];
        if (!known.is_object()) continue;
        places[contact_match_key(base::text(known, "email"), base::text(known, "name"),
                                 base::text(known, "company"))]
            .push_back(i);
    }
    Merged merged;
    for (const Contact& contact : imported) {
        std::vector<std::size_t>& same =
            places[contact_match_key(contact.email, contact.name, contact.company)];
        const auto place = std::ranges::find_if(
            same, [&](std::size_t i) { return may_be_one(base::text(contacts[i], "name"), contact.name); });
        if (place == same.end()) {
            if (contacts.size() >= most_contacts) throw Failure{"Tavrel keeps at most 2000 contacts"};
            same.push_back(contacts.size());
            contacts.push_back(new_contact_record(contact));
            ++merged.added;
            continue;
        }
        Json& known = contacts[*place];
        const bool has_more_texts = add_texts(known, contact);
        if (add_tags(known, contact.tags) || has_more_texts) ++merged.updated;
    }
    return merged;
}

}  // namespace business
