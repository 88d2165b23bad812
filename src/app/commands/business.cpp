// Import and export of contacts. The page saves all other changes to them as records.
#include "app/commands/areas.h"
#include "app/services.h"
#include "attachments/text.h"
#include "base/failure.h"
#include "base/files.h"
#include "business/contact_files.h"
#include "store/settings.h"

namespace app {

namespace {

Json import_contacts(Services& services, const Json&) {
    const auto chosen = services.profile.desktop.choose({.kind = platform::FileDialog::open_file,
                                                         .filter_name = "Contacts (CSV, vCard)",
                                                         .extensions = {"csv", "vcf", "vcard", "txt"}});
    if (chosen.empty()) return nullptr;
    const std::string language = store::interface_language(*services.workspace->lock());
    const std::vector<business::Contact> found =
        business::read_contact_file(chosen.front(), attachments::legacy_text_language(language));
    const auto db = services.workspace->lock();
    Json contacts = business::load_contact_list(*db);
    const business::MergeResult merged = business::merge_imported_contacts(contacts, found);
    business::save_contact_list(*db, contacts);
    return {{"found", found.size()},
            {"added", merged.added},
            {"updated", merged.updated},
            {"items", std::move(contacts)}};
}

Json export_contacts(Services& services, const Json& payload) {
    const bool as_vcard = base::text_equals(payload, "format", "vcf");
    const Json contacts = business::load_contact_list(*services.workspace->lock());
    if (contacts.empty()) throw Failure{"There are no contacts to export"};
    const std::string extension = as_vcard ? "vcf" : "csv";
    const auto chosen = services.profile.desktop.choose({.kind = platform::FileDialog::save_file,
                                                         .file_name = "kontakty." + extension,
                                                         .filter_name = as_vcard ? "vCard" : "CSV",
                                                         .extensions = {extension}});
    if (chosen.empty()) return nullptr;
    if (!chosen.front().is_absolute()) throw Failure{"Invalid file name"};
    base::or_fail("Cannot write the file", [&] {
        base::write_file(chosen.front(),
                         as_vcard ? business::write_contacts_vcard(contacts)
                                  : business::write_contacts_csv(contacts, business::user_list_separator()));
    });
    return {{"path", chosen.front().string()}, {"count", contacts.size()}};
}

}  // namespace

std::vector<Command> business_commands() {
    return {
        {"contacts_action", action_and_payload,
         Actions{"Unknown contacts action", {{"import", import_contacts}, {"export", export_contacts}}}},
    };
}

}  // namespace app
