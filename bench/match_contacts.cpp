// Measures reading an address book of 100,000 rows, and finding the people in a message of 200 KB among 2,000
// contacts.
#include "business/contact_files.h"
#include "business/context.h"
#include "measure.h"
#include "store/records.h"
#include "store/workspace.h"

namespace {

constexpr const char* given[] = {"Jana", "Petr", "Žofie", "Karel", "Marie", "Tomáš", "Lucie"};

std::string family(int number) {
    constexpr const char* syllables[] = {"no", "vá", "ko", "li", "še", "dra", "mi", "čer", "be", "hor"};
    std::string name;
    for (int rest = number + 1000; rest > 0; rest /= 10)
        name += syllables[rest % 10];
    return name;
}

std::string email(int number) {
    return "p" + std::to_string(number) + "@example.com";
}

// Returns 100,000 rows with the same 2,000 contacts.
std::string address_book() {
    std::string text = "Name,E-mail,Phone,Company,Labels\n";
    for (int i = 0; i < 100'000; ++i) {
        const int who = i % 2000;
        text += std::string{given[who % 7]} + ' ' + family(who) + ',' + email(who) + ",123,F" +
                std::to_string(who) + ",a;b\n";
    }
    return text;
}

std::string message(const Json& contacts, bool names_all) {
    std::string text;
    for (int i = 0; text.size() < 200'000; ++i) {
        text += names_all
                    ? std::string{base::text(contacts[static_cast<std::size_t>(i) % contacts.size()], "name")}
                    : family(i * 7919 % 90'000 + 5000);
        text += i % 9 == 8 ? ". " : " ";
    }
    return text;
}

}  // namespace

int main(int count, char** arguments) {
    if (count != 2) return std::puts("match_contacts FOLDER"), 2;
    const std::filesystem::path folder = std::filesystem::absolute(arguments[1]);
    bench::use_home_in(folder);
    std::ofstream{folder / "book.csv"} << address_book();

    Json contacts = Json::array();
    std::vector<business::Contact> read;
    bench::print("reading 100,000 rows",
                 bench::milliseconds([&] { read = business::read_contact_file(folder / "book.csv"); }));
    bench::print("merging them",
                 bench::milliseconds([&] { business::merge_imported_contacts(contacts, read); }));
    bench::print("merging them again",
                 bench::milliseconds([&] { business::merge_imported_contacts(contacts, read); }));

    store::Workspace workspace{folder / "workspace.sqlite3"};
    const auto db = workspace.lock();
    business::save_contact_list(*db, contacts);
    for (const bool names_all : {false, true}) {
        const std::string text = message(contacts, names_all);
        std::vector<double> times;
        for (int i = 0; i < 21; ++i)
            times.push_back(bench::milliseconds([&] { business::build_business_style_prompt(*db, text); }));
        bench::print(names_all ? "a message that names them all" : "a message that names few",
                     std::move(times));
    }
}
