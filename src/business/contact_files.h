#pragma once

#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

#include "business/contacts.h"

// Import and export of address books in the formats of other programs.
namespace business {

// Reads a table or vCards, whichever the file contains. `language` is the user's and determines the encoding
// of files from older programs. Fails with a message if there is nothing to read.
std::vector<Contact> read_contact_file(const std::filesystem::path& file, std::string_view language = {});

// Reads tables with or without a row of titles, as Google, Outlook and others write them. Omits rows that
// have neither a name, a company, an email address nor a phone number. Never fails.
std::vector<Contact> read_csv_contacts(std::string_view text);

// `separator` is the one that spreadsheets on this computer expect: user_list_separator().
std::string write_contacts_csv(const Json& contacts, char separator);
char user_list_separator();  // "," or ";"

std::vector<Contact> read_vcard_contacts(std::string_view text);  // vCards of any version; never fails
std::string write_contacts_vcard(const Json& contacts);

}  // namespace business
