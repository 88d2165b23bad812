#include "business/context.h"

#include "business/contacts.h"
#include "store/records.h"

namespace business {

std::string build_business_style_prompt(store::Connection& db, std::string_view message) {
    const store::Record profile = store::load_record(db, store::Table::settings, "business-profile");
    std::string text = profile ? build_business_profile_block(*profile) : "";
    const Json contacts = load_contact_list(db);
    return contacts.empty() ? text : text + build_contacts_block(contacts, message);
}

void add_business_context(runs::Preparation& preparation) {
    preparation.add_context(build_business_style_prompt(preparation.db, preparation.request.prompt));
}

}  // namespace business
