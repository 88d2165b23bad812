#include "flows/end_to_end.h"

using namespace testing;

namespace {

class Contacts : public EndToEndTest {
  protected:
    Contacts() {
        open_tavrel();
        connect_claude();
    }
    Json import_contacts(const std::string& name, const std::string& text) {
        base::write_file(home.path / name, text);
        tavrel->answer_next_dialog({home.path / name});
        return contacts("import");
    }
    Json contacts(const char* action, const Json& payload = Json::object()) {
        return tavrel->call("contacts_action", {{"action", action}, {"payload", payload}});
    }
};

// From the imported file to the text that the agent program gets.
TEST_F(Contacts, AreDescribedToTheAgentOnceImported) {
    Json items = import_contacts(
        "google.csv",
        "First Name,Last Name,Organization Name,E-mail 1 - Value,Labels\n"
        "Petr,Dvořák,Pekárna,petr@pekarna.example ::: p@example.org,Dodavatelé ::: * myContacts\n"
        "Helena,Malá,,helena@example.org,\n")["items"];
    EXPECT_EQ(items.size(), 2);
    items[0]["addressAs"] = "Petře, tykáme si";
    save("settings", {{"id", "business-contacts"}, {"items", items}});
    save("settings", {{"id", "business-profile"}, {"formality", "formal"}, {"never", "Discounts"}});
    const Json again = import_contacts(
        "phone.vcf", "BEGIN:VCARD\nFN:Petr\nEMAIL:Petr@pekarna.example\nTEL:601\nEND:VCARD\n");
    EXPECT_EQ(again["added"], 0);
    EXPECT_EQ(again["updated"], 1);

    const std::string chat = chat_with("ada");
    script_claude("keep session\n" + answer_with("Done"));
    wait_for_end(send_message(chat, "ada", "Napiš Dvořákovi, že přijdu pozdě"));
    EXPECT_THAT(last_request(),
                HasSubstr("About the user's business (from their settings):\nNever say or promise: "
                          "Discounts\nAddress customers formally"));
    EXPECT_THAT(last_request(), HasSubstr("\n- Petr Dvořák · Pekárna · petr@pekarna.example · 601 · groups: "
                                          "Dodavatelé · how to write to them: Petře, tykáme si"));
    EXPECT_THAT(last_request(), Not(HasSubstr("Helena")));

    // The same session continues with a message about another contact.
    wait_for_end(send_message(chat, "ada", "A taky Heleně"));
    EXPECT_THAT(last_request(), HasSubstr("- Helena Malá · helena@example.org"));
}

TEST_F(Contacts, AreUnchangedAfterACanceledDialog) {
    EXPECT_EQ(tavrel->error_from("contacts_action", {{"action", "export"}, {"payload", nullptr}}),
              "There are no contacts to export");
    tavrel->answer_next_dialog(nullptr);
    EXPECT_EQ(contacts("import"), nullptr);
    EXPECT_EQ(import_contacts("book.csv", "Ann,ann@example.com")["added"], 1);
    const std::string file = home.path / "out.vcf";
    tavrel->answer_next_dialog({file});
    EXPECT_EQ(contacts("export", {{"format", "vcf"}}), (Json{{"path", file}, {"count", 1}}));
    EXPECT_THAT(base::read_file(file, 1000), HasSubstr("FN:Ann\r\n"));
}

}  // namespace
