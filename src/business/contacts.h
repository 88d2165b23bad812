#pragma once

#include <cstddef>
#include <string>
#include <string_view>
#include <vector>

#include "store/connection.h"

// The user's contacts, people and companies, in the settings row "business-contacts". The page writes it,
// too.
namespace business {

inline constexpr const char* contacts_row = "business-contacts";
inline constexpr std::size_t max_contacts = 2000;

// A contact as read from a file. Most contacts of a large file are known already, so only new ones become
// records.
struct Contact {
    std::string name;
    std::string company;
    std::string role;
    std::string email;
    std::string phone;
    std::string note;
    std::string address_as;  // how the user addresses them
    std::vector<std::string> tags;
};

// The text members of a contact and their names in the record.
struct ContactText {
    const char* member;
    std::string Contact::*text;
};
inline constexpr ContactText contact_texts[] = {
    {"name", &Contact::name},
    {"company", &Contact::company},
    {"role", &Contact::role},
    {"email", &Contact::email},
    {"phone", &Contact::phone},
    {"note", &Contact::note},
    {"addressAs", &Contact::address_as},
};

Json load_contact_list(store::Connection& db);  // an array
void save_contact_list(store::Connection& db, Json contacts);

// Returns the tags. They are stored as an array of texts, or as one text with commas and semicolons.
std::vector<std::string> contact_tags(const Json& contact);

// Returns the text as it is compared: trimmed, in lowercase and without Czech accents.
std::string fold_match_text(std::string_view text);

// Returns the sequences of letters and digits.
std::vector<std::string_view> split_words(std::string_view text);

struct MergeResult {
    std::size_t added = 0;
    std::size_t updated = 0;  // existing ones with new data
};

// Adds the contacts that are not in `contacts` and fills empty members of the others. Never overwrites the
// user's data.
MergeResult merge_imported_contacts(Json& contacts, const std::vector<Contact>& imported);

}  // namespace business
