#pragma once

#include <cstddef>
#include <string>
#include <string_view>
#include <vector>

#include "store/connection.h"

// The people and companies whom the person knows: one list in the settings row "business-contacts". The page
// writes it, too.
namespace business {

inline constexpr const char* contacts_row = "business-contacts";
inline constexpr std::size_t most_contacts = 2000;

// One as a file tells of it. Of a large file most are known already, so only what is new becomes a record.
struct Contact {
    std::string name;
    std::string company;
    std::string role;
    std::string email;
    std::string phone;
    std::string note;
    std::string address_as;  // how the person speaks with them
    std::vector<std::string> tags;
};

// The texts of a record, by the names of its members.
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

// An array of texts, or one text with commas and semicolons.
std::vector<std::string> contact_tags(const Json& contact);

// As texts are compared: trimmed, in lower case, without the accents of Czech.
std::string fold_match_text(std::string_view text);

// Letters and digits in a row.
std::vector<std::string_view> words_in(std::string_view text);

struct Merged {
    std::size_t added = 0;
    std::size_t updated = 0;  // known ones that gained something
};

// Adds those that are not in `contacts` and gives the others what they lack. What the person has written
// stays.
Merged merge_imported_contacts(Json& contacts, const std::vector<Contact>& imported);

}  // namespace business
