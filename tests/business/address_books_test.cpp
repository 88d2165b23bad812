#include <gmock/gmock.h>

#include "base/files.h"
#include "base/ids.h"
#include "base/text.h"
#include "business/contact_files.h"
#include "store/failure_of.h"
#include "store/test_workspace.h"

using namespace business;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

// Returns "name / company / role / email / phone / tags / address / note" without empty fields at the end.
std::string describe(const Contact& contact) {
    std::string text = base::join({contact.name, contact.company, contact.role, contact.email, contact.phone,
                                   base::join(contact.tags, "+"), contact.address_as, contact.note},
                                  " / ");
    while (text.ends_with(" / "))
        text.resize(text.size() - 3);
    return text;
}

std::string describe(const std::vector<Contact>& contacts) {
    std::vector<std::string> lines;
    for (const Contact& contact : contacts)
        lines.push_back(describe(contact));
    return base::join(lines, "\n");
}

struct Case {
    const char* what;
    std::string text;
    const char* contacts;
};

}  // namespace

TEST(AddressBooks, AreImportedFromOtherPrograms) {
    const TestFolder folder;
    const Case cases[] = {
        {"Google",
         R"(First Name,Middle Name,Last Name,Phonetic First Name,Organization Name,Organization Title,)"
         R"(Notes,Labels,E-mail 1 - Label,E-mail 1 - Value,Phone 1 - Label,Phone 1 - Value,)"
         R"(Address 1 - Label,Address 1 - Formatted,Event 1 - Label
Petr,,Dvořák,,Pekárna Dvořák,jednatel,,Dodavatelé ::: * myContacts,* Work,)"
         R"(petr@pekarna.example ::: petr.dvorak@example.org,Mobile,+420 601 000 001 ::: +420 601 000 002,)"
         R"(Home,"Dlouhá 5
Praha",Anniversary
花子,,山田,ハナコ,,,,* myContacts,,hanako@example.jp,,+81 3 0000 0000,,,
)",
         "Petr Dvořák / Pekárna Dvořák / jednatel / petr@pekarna.example / +420 601 000 001 / Dodavatelé\n"
         "花子 山田 /  /  / hanako@example.jp / +81 3 0000 0000"},
        {"Outlook",
         "\xEF\xBB\xBFTitle,First Name,Last Name,Company,Department,Job Title,Assistant's Phone,Business "
         "Phone,"
         "Categories,E-mail Address,E-mail Type,E-mail Display Name,Notes\r\n"
         "Dr.,Jane,Miller,\"Miller, Ltd.\",,Buyer,+44 20 9,+44 20 1,Customers;VIP,jane@miller.example,SMTP,"
         "Jane Miller (jane@miller.example),\"Two lines,\nwith a comma\"\r\n",
         "Jane Miller / Miller, Ltd. / Buyer / jane@miller.example / +44 20 1 / Customers+VIP /  / "
         "Two lines,\nwith a comma"},
        {"Outlook in German",
         "Anrede;Vorname;Nachname;Firma;Position;Telefon gesch\xE4"
         "ftlich;Mobiltelefon;E-Mail-Adresse;"
         "E-Mail-Typ;Kategorien;Notizen\r\n"
         "Frau;J\xFCrgen;Gro\xDF;Gro\xDF GmbH;Einkauf;;+49 170 0;j.gross@example.de;SMTP;;Stammkunde\r\n",
         "Jürgen Groß / Groß GmbH / Einkauf / j.gross@example.de / +49 170 0 /  /  / Stammkunde"},
        {"Android", R"(BEGIN:VCARD
VERSION:2.1
N;CHARSET=UTF-8;ENCODING=QUOTED-PRINTABLE:=4E=6F=76=C3=A1=6B=6F=76=C3=A1;=C5=BD=6F=66=69=65;;;
FN;CHARSET=UTF-8;ENCODING=QUOTED-PRINTABLE:=C5=BD=6F=66=69=65=20=4E=6F=76=
=C3=A1=6B=6F=76=C3=A1
TEL;CELL:601000004
EMAIL;HOME:zofie@example.org
ORG;CHARSET=ISO-8859-2;ENCODING=QUOTED-PRINTABLE:Kv=ECtiny=3B =AEofie;Obchod
PHOTO;ENCODING=BASE64;JPEG:YSBwaWN0dXJl=
 YW5kIG1vcmUgb2YgaXQ=

END:VCARD
)",
         "Žofie Nováková / Květiny; Žofie /  / zofie@example.org / 601000004"},
        {"Apple",
         R"(BEGIN:VCARD
VERSION:3.0
N:Malá;Anna;Marie;MUDr.;
FN:MUDr. Anna Marie Malá
ORG:Ordinace\, s.r.o.;Dětské;
item1.EMAIL;type=INTERNET;type=pref:anna@ordinace.example
item1.X-ABLabel:_$!<Work>!$_
TEL;type=CELL;type=pref:+420 601 000 005
NOTE:Volat jen\ndopo
 ledne, ne )"
         R"(
 v pátek
END:VCARD
)",
         "MUDr. Anna Marie Malá / Ordinace, s.r.o. /  / anna@ordinace.example / +420 601 000 005 /  /  / "
         "Volat jen\ndopoledne, ne v pátek"},
        {"folded within a letter", "BEGIN:VCARD\r\nFN:Jana Nov\xC3\r\n \xA1kov\xC3\xA1\r\nEND:VCARD\r\n",
         "Jana Nováková"},
        {"version 4", R"(BEGIN:VCARD
VERSION:4.0
N:Girard;Luc;;;
TEL;VALUE=uri;TYPE="voice,work":tel:+33-1-00
EMAIL;PREF=1:luc@example.fr
CATEGORIES:Fournisseurs,myContacts
END:VCARD
)",
         "Luc Girard /  /  / luc@example.fr / +33-1-00 / Fournisseurs+myContacts"},
    };
    for (const Case& book : cases) {
        base::write_file(folder.path / "book", book.text);
        EXPECT_EQ(describe(read_contact_file(folder.path / "book")), book.contacts) << book.what;
    }
}

TEST(AddressBooks, AreImportedInTheUsersLanguage) {
    const TestFolder folder;
    const std::tuple<const char*, std::string, const char*> books[] = {
        {"fr",
         "Pr\xE9nom;Nom;Soci\xE9t\xE9;T\xE9l\xE9phone de l'assistant(e);T\xE9l\xE9phone (bureau);"
         "Adresse de messagerie;Type de messagerie;Notes\r\n"
         "H\xE9l\xE8ne;Lef\xE8vre;Cr\xEAperie;+33 9;+33 1;helene@creperie.example;SMTP;\xC0 midi\r\n",
         "Hélène Lefèvre / Crêperie /  / helene@creperie.example / +33 1 /  /  / À midi"},
        {"es",
         "Nombre,Apellidos,Organizaci\xF3n,Puesto,Tel\xE9"
         "fono del ayudante,M\xF3vil,"
         "Tipo de correo electr\xF3nico,Direcci\xF3n de correo electr\xF3nico,Notas\r\n"
         "Bego\xF1"
         "a,Mu\xF1oz,Caf\xE9 Sol,Due\xF1"
         "a,+34 9,+34 600,SMTP,begona@sol.example,Tutear\r\n",
         "Begoña Muñoz / Café Sol / Dueña / begona@sol.example / +34 600 /  /  / Tutear"},
        {"cs", "Jm\xE9no;P\xF8\xEDjmen\xED;E-mail\r\nJana;Nov\xE1kov\xE1;jana@example.cz\r\n",
         "Jana Nováková /  /  / jana@example.cz"},
        {"de", "Name;Vorname;Mobil\r\nGro\xDF;J\xFCrgen;+49 170\r\n", "Jürgen Groß /  /  /  / +49 170"},
        {"en", "Name,Surname,Phone\nJane,Miller,1\nAnn Lee,Lee,2\n",
         "Jane Miller /  /  /  / 1\nAnn Lee /  /  /  / 2"},
        {"pt",
         "Primeiro nome,Sobrenome,Particular,Endere\xE7o de correio eletr\xF3nico\nJo\xE3o,Le\xE3o,+351 "
         "1,joao@example.pt\n",
         "João Leão /  /  / joao@example.pt / +351 1"},
        {"it",
         "Nome,Cognome,Societ\xE0,Ufficio,Abitazione,Indirizzo posta elettronica\nLuca,Rossi,Caff\xE8,,+39 "
         "1,luca@example.it\n",
         "Luca Rossi / Caffè /  / luca@example.it / +39 1"},
        {"fr",
         "BEGIN:VCARD\r\nVERSION:2.1\r\nFN;CHARSET=ISO-8859-2:Ale\xB9 \xC8"
         "ern\xFD\r\nORG;CHARSET=windows-1250:\x8A"
         "kola\r\n"
         "TITLE:Ma\xEEtre\r\nEND:VCARD\r\n",
         "Aleš Černý / Škola / Maître"},
    };
    for (const auto& [language, text, contact] : books) {
        base::write_file(folder.path / "book", text);
        EXPECT_EQ(describe(read_contact_file(folder.path / "book", language)), contact);
    }
}

TEST(AddressBooks, AreImportedIfIncomplete) {
    const Case tables[] = {
        {"no titles", "Ann,ann@example.com,123,Bakery,more\nBen\n",
         "Ann / Bakery /  / ann@example.com / 123\nBen"},
        {"a title that nobody knows", "Pet\nAnn\n", "Pet\nAnn"},
        {"semicolons", "Jméno;E-mail;Telefon\n;;\nEva, Ota;;1\n", "Eva, Ota /  /  /  / 1"},
        {"labels as titles", "Name,Mobile Label,Mobile Type,Group Membership\nAnn,a:b,x,* c ::: * starred\n",
         "Ann /  /  /  /  / a+b+c"},
        {"quotes", "Name,Note\n\"Ann \"\"A\"\"\",\"x\r\ny\nz", "Ann \"A\" /  /  /  /  /  /  / x\r\ny\nz"},
        {"a table of one's own", "Nom et prénom;Tél;Courriel\nLuc Girard;1;luc@example.fr\n",
         "Luc Girard /  /  / luc@example.fr / 1"},
        {"notes above the titles",
         "Notes:\n\"Some of the addresses are missing, \"\"why\"\" is in the help.\"\n\n"
         "First Name,Last Name,URL,Email Address,Company,Position,Connected On\n"
         "Ann,Lee,https://www.linkedin.com/in/ann,,Bakery,Cook,04 Nov 2026\n",
         "Ann Lee / Bakery / Cook"},
        {"the separator above the titles", "sep=;\nName;E-mail\nAnn;a@b\n", "Ann /  /  / a@b"},
        {"a name alone above others", "Ann\nBen,ben@mail.example,1,Phone Company\n",
         "Ann\nBen / Phone Company /  / ben@mail.example / 1"},
        {"nobody", "Name,Role,Note\n,Cook,Good\n", ""},
        {"nothing", "", ""},
    };
    for (const Case& table : tables)
        EXPECT_EQ(describe(read_csv_contacts(table.text)), table.contacts) << table.what;

    const Case cards[] = {
        {"a card that begins in another", "BEGIN:VCARD\nFN:A\nbegin:vcard\nFN:B\nEND:VCARD\nFN:C\nEND:VCARD",
         "B"},
        {"a calendar, and a card without its end", "BEGIN:VCALENDAR\nFN:A\nEND:VCALENDAR\nBEGIN:VCARD\nFN:B",
         ""},
        {"the first that says something", "BEGIN:VCARD\nEMAIL:\nEMAIL:a@b\nEMAIL:c@d\nEND:VCARD",
         " /  /  / a@b"},
        {"nobody", "BEGIN:VCARD\nNOTE:x\nTITLE:y\nEND:VCARD", ""},
    };
    for (const Case& card : cards)
        EXPECT_EQ(describe(read_vcard_contacts(card.text)), card.contacts) << card.what;
}

TEST(AddressBooks, ReportWhyNothingCanBeRead) {
    const TestFolder folder;
    const std::filesystem::path file = folder.path / "book.csv";
    const auto error = [&] { return failure_of([&] { read_contact_file(file); }); };
    EXPECT_EQ(error(), "Cannot read the file");
    base::write_file(file, "Name,Note\n,begin:vcard\n");
    EXPECT_EQ(error(), "No contacts found in the file");
    base::write_file(file,
                     "BEGIN:VCALENDAR\r\nBEGIN:VEVENT\r\nSUMMARY:Lunch\r\nEND:VEVENT\r\nEND:VCALENDAR\r\n");
    EXPECT_EQ(error(), "No contacts found in the file");
    base::write_file(file, std::string("\x89PNG\0\0\0", 7));
    EXPECT_EQ(error(), "No contacts found in the file");
    base::write_file(file, std::string((5 << 20) + 1, 'x'));
    EXPECT_EQ(error(), "The file is too large (at most 5 MB)");
}

TEST(AddressBooks, AreUnchangedAfterExportAndImport) {
    const Json contacts{{{"id", "1"},
                         {"name", "Ann Mary \"A\" Lee"},
                         {"company", "Lee; Sons, Ltd."},
                         {"email", "ann@example.com"},
                         {"phone", "123"},
                         {"tags", "vip; supplier"},
                         {"addressAs", "Hi Ann"},
                         {"note", "C:\\new\ntwo lines"}},
                        {{"company", "ACME"}, {"tags", {" a,b ", 1}}},
                        7};
    for (const char separator : {',', ';'}) {
        EXPECT_EQ(describe(read_csv_contacts(write_contacts_csv(contacts, separator))),
                  "Ann Mary \"A\" Lee / Lee; Sons, Ltd. /  / ann@example.com / 123 / vip+supplier / Hi Ann / "
                  "C:\\new\ntwo lines\n / ACME /  /  /  / a+b");
    }
    EXPECT_EQ(
        write_contacts_vcard(contacts),
        "BEGIN:VCARD\r\nVERSION:3.0\r\nFN:Ann Mary \"A\" Lee\r\nN:Lee;Ann Mary \"A\";;;\r\n"
        "ORG:Lee\\; Sons\\, Ltd.\r\nEMAIL;TYPE=INTERNET:ann@example.com\r\nTEL:123\r\n"
        "NOTE:Hi Ann\\nC:\\\\new\\ntwo lines\r\nCATEGORIES:vip,supplier\r\nEND:VCARD\r\n"
        "BEGIN:VCARD\r\nVERSION:3.0\r\nFN:ACME\r\nN:;;;;\r\nORG:ACME\r\nCATEGORIES:a\\,b\r\nEND:VCARD\r\n"
        "BEGIN:VCARD\r\nVERSION:3.0\r\nFN:\r\nN:;;;;\r\nEND:VCARD\r\n");
    const std::vector<Contact> cards = read_vcard_contacts(write_contacts_vcard(contacts));
    ASSERT_EQ(cards.size(), 2u);
    EXPECT_EQ(cards[0].company, "Lee; Sons, Ltd.");
    EXPECT_THAT(cards[1].tags, ElementsAre("a,b"));
}

// Families and small companies can share an email address, but have different phone numbers.
TEST(AddressBooks, DistinguishContactsWithTheSameEmailAddress) {
    const auto at_home = [](const char* name, const char* phone) {
        return Contact{.name = name, .email = "kral@example.com", .phone = phone};
    };
    const std::vector<Contact> family = {at_home("Petr Král", ""), at_home("Jana Malá", "2"),
                                         at_home("KRÁL, Ing. Petr", "1"), at_home("", "3")};
    Json contacts = Json::array();
    for (const std::size_t added : {3u, 0u}) {
        EXPECT_EQ(merge_imported_contacts(contacts, family).added, added);
        std::vector<std::string> numbers;
        for (const Json& contact : contacts)
            numbers.push_back(base::join({contact["name"], contact["phone"]}, ": "));
        EXPECT_THAT(numbers, ElementsAre("Petr Král: 1", "Jana Malá: 2", ": 3"));
    }
}

TEST(AddressBooks, FillOnlyMissingDataOfContacts) {
    Json contacts{
        {{"id", "1"}, {"name", "Ann"}, {"email", " Ann@Example.com"}, {"phone", "  "}, {"tags", "vip;a"}},
        {{"id", "2"}, {"name", "Jiří Novák"}, {"addressAs", "Ahoj Jirko"}},
        nullptr};
    const std::vector<Contact> imported = {
        {.name = "Ann Lee", .email = "ann@example.COM", .phone = "123", .tags = {"VIP", "b"}},
        {.name = "jiri novak"},
        {.name = "Jiří Novák", .email = "jiri@example.com"},  // the email address makes this another person
        {.name = "Ben", .company = "Bakery"},
        {.name = "BEN", .company = "bakery", .role = "Baker"},
    };
    const MergeResult first = merge_imported_contacts(contacts, imported);
    EXPECT_EQ(first.added, 2u);
    EXPECT_EQ(first.updated, 2u);
    ASSERT_EQ(contacts.size(), 5u);
    EXPECT_EQ(contacts[0], (Json{{"id", "1"},
                                 {"name", "Ann"},
                                 {"email", " Ann@Example.com"},
                                 {"phone", "123"},
                                 {"tags", {"vip", "a", "b"}}}));
    EXPECT_EQ(contacts[1]["name"], "Jiří Novák");
    EXPECT_EQ(contacts[4]["role"], "Baker");

    const MergeResult again = merge_imported_contacts(contacts, imported);
    EXPECT_EQ(again.added + again.updated, 0u);
    while (contacts.size() < max_contacts)
        contacts.push_back({{"name", std::to_string(contacts.size())}});
    EXPECT_EQ(failure_of([&] { merge_imported_contacts(contacts, {{.name = "One more"}}); }),
              "Tavrel keeps at most 2000 contacts");
}
