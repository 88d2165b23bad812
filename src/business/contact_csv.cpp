#include <algorithm>
#include <clocale>
#include <langinfo.h>

#include "base/text.h"
#include "business/contact_files.h"

namespace business {

namespace {

constexpr std::string_view byte_order_mark = "\xEF\xBB\xBF";

bool is_filled(const std::string& cell) {
    return !base::trim(cell).empty();
}

// Reads the rows of a table whose quoted cells may contain separators and line breaks. Skips empty rows.
class CsvReader {
  public:
    CsvReader(std::string_view text, char separator) : rest_(text), separator_(separator) {}

    bool next(std::vector<std::string>& cells) {
        while (!rest_.empty()) {
            read(cells);
            if (std::ranges::any_of(cells, is_filled)) return true;
        }
        return false;
    }

  private:
    void read(std::vector<std::string>& cells) {
        cells.assign(1, {});
        bool is_quoted = false;
        std::size_t at = 0;
        for (; at < rest_.size(); ++at) {
            const char c = rest_[at];
            if (c == '"') {
                const bool is_doubled = is_quoted && rest_.substr(at + 1).starts_with('"');
                if (is_doubled) {
                    cells.back() += c;
                    ++at;
                } else {
                    is_quoted = !is_quoted;
                }
            } else if (is_quoted) {
                cells.back() += c;
            } else if (c == separator_) {
                cells.emplace_back();
            } else if (c == '\n') {
                ++at;
                break;
            } else if (c != '\r') {
                cells.back() += c;
            }
        }
        rest_.remove_prefix(at);
    }

    std::string_view rest_;
    char separator_;
};

// Returns the most frequent separator of the first line. Comma wins a tie, then tab.
char separator_of(std::string_view text) {
    const std::string_view line = text.substr(0, text.find('\n'));
    char most_frequent = ',';
    for (const char one : {'\t', ';'}) {
        if (std::ranges::count(line, one) > std::ranges::count(line, most_frequent)) most_frequent = one;
    }
    return most_frequent;
}

// A contact while its row is read. Some address books have separate columns for the parts of a name and for
// several labels.
struct Row : Contact {
    std::string given_name;
    std::string family_name;
    std::string labels;
};

// The member that a column fills; null if it is ignored.
using Target = std::string Row::*;

using Words = std::initializer_list<std::string_view>;

bool contains_any(std::string_view title, Words words) {
    return std::ranges::any_of(words, [&](std::string_view word) { return title.find(word) != title.npos; });
}

bool equals_any(std::string_view title, Words words) {
    return std::ranges::find(words, title) != words.end();
}

// Whether the column contains the type of a numbered address or phone number, such as "Address 1 - Label".
bool is_numbered_type_column(std::string_view title) {
    for (const std::string_view suffix : {" - label", " - type"}) {
        if (!title.ends_with(suffix)) continue;
        title.remove_suffix(suffix.size());
        return !title.empty() && title.back() >= '0' && title.back() <= '9';
    }
    return false;
}

// Whether the column contains a type, such as "E-mail 1 - Type" and "Typ e-mailu".
bool is_type_column(std::string_view title) {
    return contains_any(title, {"typ", "label"});
}

// Recognizes titles in German, Spanish, French, Italian, Dutch, Polish and Portuguese. In `title`, only Czech
// accents are removed.
Target localized_target_of(std::string_view title) {
    if (is_type_column(title) || title.starts_with("tipo ")) return nullptr;
    if (contains_any(title,
                     {"correo", "courriel", "messagerie", "electronique", "posta elettronica", "correio"}))
        return &Row::email;
    if (contains_any(title, {"movil", "movel", "mobiel", "telefoon", "cellulare"}) ||
        equals_any(title,
                   {"tel", "handy", "portable", "gsm", "celular", "ufficio", "abitazione", "particular"}))
        return &Row::phone;
    if (equals_any(title, {"vor- und nachname", "nombre completo", "nombre y apellidos", "nom et prenom",
                           "nom complet", "nome completo", "nome e cognome", "naam", "volledige naam",
                           "imię i nazwisko"}))
        return &Row::name;
    if (equals_any(title, {"vorname", "prenom", "nombre", "nome", "primeiro nome", "voornaam", "imię"}))
        return &Row::given_name;
    if (equals_any(title, {"nachname", "nom", "apellido", "apellidos", "cognome", "achternaam", "nazwisko",
                           "sobrenome", "apelido"}))
        return &Row::family_name;
    if (equals_any(title, {"unternehmen", "empresa", "compañia", "organizacion", "societe", "entreprise",
                           "azienda", "società", "bedrijf", "organização"}))
        return &Row::company;
    if (equals_any(title, {"position", "puesto", "cargo", "fonction", "posizione", "functie", "stanowisko",
                           "função"}))
        return &Row::role;
    if (equals_any(title, {"notizen", "bemerkungen", "notas", "observaciones", "remarques", "notities",
                           "opmerkingen", "notatki", "uwagi", "observações"}))
        return &Row::note;
    if (equals_any(title, {"etiquetas", "etiquettes"})) return &Row::labels;
    return nullptr;
}

// Returns the target for a title in lowercase and without Czech accents. The first matching line decides.
Target target_of(std::string_view title) {
    if (is_numbered_type_column(title) ||
        contains_any(title, {"phonetic", "assistant", "asistent", "assistent", "ayudante", "asystent"}))
        return nullptr;
    if (contains_any(title, {"mail", "phone", "telefon", "tel."}) && is_type_column(title)) return nullptr;
    if (equals_any(title, {"name", "jmeno", "kontakt", "full name", "cele jmeno", "display name",
                           "jmeno a prijmeni"}))
        return &Row::name;
    if (equals_any(title, {"surname", "prijmeni", "last name", "family name"})) return &Row::family_name;
    if (equals_any(title, {"first name", "given name", "krestni jmeno"})) return &Row::given_name;
    if (contains_any(title, {"mail"}) && !is_type_column(title)) return &Row::email;
    if (contains_any(title, {"phone", "telefon", "mobil", "tel."}) && !is_type_column(title))
        return &Row::phone;
    if (contains_any(title,
                     {"company", "organization", "organisation", "firma", "spolecnost", "organizace"}) &&
        !contains_any(title, {"title", "department"}))
        return &Row::company;
    if (equals_any(title, {"role", "title", "job title", "organization 1 - title", "organization title",
                           "pozice", "funkce"}))
        return &Row::role;
    if (contains_any(title, {"tag", "stitk", "label", "group", "skupin", "categor", "kategor"}))
        return &Row::labels;
    if (contains_any(title, {"how to write", "oslov", "jak psat"})) return &Row::address_as;
    if (contains_any(title, {"note", "poznam"})) return &Row::note;

    // Outlook and users write the titles in their own language.
    return localized_target_of(title);
}

// Handles "Jméno;Příjmení" and "Name;Vorname": beside a column for one half of the name, the one titled
// "name" has the other half.
void assign_name_parts(const std::vector<std::string>& titles, std::vector<Target>& targets) {
    const bool has_given = std::ranges::count(targets, &Row::given_name) > 0;
    const bool has_family = std::ranges::count(targets, &Row::family_name) > 0;
    if (has_given == has_family) return;
    for (std::size_t i = 0; i < titles.size(); ++i)
        if (equals_any(titles[i], {"name", "jmeno", "naam"}))
            targets[i] = has_given ? &Row::family_name : &Row::given_name;
}

std::vector<Target> targets_of(const std::vector<std::string>& titles) {
    std::vector<std::string> folded;
    for (const std::string& title : titles)
        folded.push_back(fold_match_text(title));
    const bool has_job_title = std::ranges::count(folded, "job title") > 0;  // "Title" then contains "Dr."
    std::vector<Target> targets;
    for (const std::string& title : folded)
        targets.push_back(has_job_title && title == "title" ? nullptr : target_of(title));
    assign_name_parts(folded, targets);
    return targets;
}

bool contains_email(const std::vector<std::string>& cells) {
    return std::ranges::any_of(cells, [](const std::string& cell) { return cell.find('@') != cell.npos; });
}

// Skips lines with a single cell above the titles, such as notes from LinkedIn and "sep=;" from Excel.
void skip_notes(CsvReader& rows, std::vector<std::string>& first) {
    constexpr int max_notes = 10;
    CsvReader ahead = rows;
    std::vector<std::string> cells = first;
    for (int i = 0; i < max_notes && std::ranges::count_if(cells, is_filled) == 1; ++i)
        if (!ahead.next(cells)) return;
    const std::vector<Target> targets = targets_of(cells);
    if (contains_email(cells) || targets.size() - std::ranges::count(targets, nullptr) < 2) return;
    rows = ahead;
    first = std::move(cells);
}

void add_cell(Row& row, Target target, std::string_view cell) {
    // Google puts several addresses and numbers into one cell; the first one is used.
    if (target == &Row::email || target == &Row::phone) cell = cell.substr(0, cell.find(" ::: "));
    cell = base::trim(cell);
    if (cell.empty()) return;
    std::string& text = row.*target;
    if (target == &Row::labels) {
        text.append(cell) += ',';
    } else if (text.empty() || target == &Row::given_name || target == &Row::family_name) {
        text = cell;
    }
}

void add_labels_as_tags(Row& row) {
    std::string_view rest = row.labels;
    while (!rest.empty()) {
        const std::size_t end = std::min(rest.find_first_of(",;:"), rest.size() - 1);
        std::string_view label = base::trim(rest.substr(0, end));
        while (label.starts_with('*'))
            label.remove_prefix(1);
        label = base::trim(label);
        if (!label.empty() && label != "starred" && label != "myContacts") row.tags.emplace_back(label);
        rest.remove_prefix(end + 1);
    }
}

}  // namespace

std::vector<Contact> read_csv_contacts(std::string_view text) {
    while (text.starts_with(byte_order_mark))
        text.remove_prefix(byte_order_mark.size());
    CsvReader rows{text, separator_of(text)};
    std::vector<std::string> cells;
    if (!rows.next(cells)) return {};
    skip_notes(rows, cells);
    std::vector<Target> targets = targets_of(cells);
    const bool has_titles = std::ranges::any_of(targets, [](Target target) { return target != nullptr; }) &&
                            !contains_email(cells);
    if (!has_titles) targets = {&Row::name, &Row::email, &Row::phone, &Row::company};

    std::vector<Contact> found;
    for (bool is_contact = !has_titles || rows.next(cells); is_contact; is_contact = rows.next(cells)) {
        Row row;
        for (std::size_t i = 0; i < std::min(cells.size(), targets.size()); ++i) {
            if (targets[i]) add_cell(row, targets[i], cells[i]);
        }
        // Some files have the whole name in the first of two columns.
        if (row.given_name.ends_with(' ' + row.family_name)) row.family_name.clear();
        if (row.name.empty()) row.name = base::trim(row.given_name + ' ' + row.family_name);
        add_labels_as_tags(row);
        const bool has_identity =
            !(row.name.empty() && row.company.empty() && row.email.empty() && row.phone.empty());
        if (has_identity) found.push_back(std::move(row));
    }
    return found;
}

std::string write_contacts_csv(const Json& contacts, char separator) {
    std::string text{byte_order_mark};
    const auto add_row = [&](const std::vector<std::string>& cells) {
        for (std::size_t i = 0; i < cells.size(); ++i) {
            if (i > 0) text += separator;
            const bool is_quoted = cells[i].find_first_of("\"\r\n") != std::string::npos ||
                                   cells[i].find(separator) != std::string::npos;
            text += is_quoted ? '"' + base::replace_all(cells[i], "\"", "\"\"") + '"' : cells[i];
        }
        text += "\r\n";
    };
    add_row({"Name", "Company", "Role", "E-mail", "Phone", "Tags", "How to write", "Note"});
    for (const Json& contact : contacts) {
        const auto cell = [&](const char* member) { return std::string{base::text(contact, member)}; };
        add_row({cell("name"), cell("company"), cell("role"), cell("email"), cell("phone"),
                 base::join(contact_tags(contact), ", "), cell("addressAs"), cell("note")});
    }
    return text;
}

// Spreadsheets separate cells by semicolons if the decimal separator is a comma.
char user_list_separator() {
    const locale_t user_locale = ::newlocale(LC_NUMERIC_MASK, "", nullptr);
    if (!user_locale) return ',';
    const std::string_view decimal_separator = ::nl_langinfo_l(RADIXCHAR, user_locale);
    const char separator = decimal_separator == "," ? ';' : ',';
    ::freelocale(user_locale);
    return separator;
}

}  // namespace business
