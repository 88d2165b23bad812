#pragma once

#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

#include "business/contacts.h"

// Address books as other programs write and read them.
namespace business {

// A table or vCards, whichever the file holds. Older programs write letters as it is usual where the person's
// language is spoken. Fails with the sentence that says why there is nothing to read.
std::vector<Contact> read_contact_file(const std::filesystem::path& file, std::string_view language = {});

// Tables with or without a first row of titles, as Google, Outlook and others name them. Never fails; what
// has no name, company, address or number is left out.
std::vector<Contact> read_csv_contacts(std::string_view text);

// As spreadsheets of this computer open it: `separator` is what they expect.
std::string write_contacts_csv(const Json& contacts, char separator);
char user_list_separator();  // "," or ";"

std::vector<Contact> read_vcard_contacts(std::string_view text);  // vCards of any version; never fails
std::string write_contacts_vcard(const Json& contacts);

}  // namespace business
