#include "app/window/webkit/spelling.h"

#include <algorithm>
#include <clocale>
#include <cstring>

namespace window {
namespace {

using Names = std::vector<std::string>;

// Adds the country to a language such as "de", since dictionary names include one: the country of the user's
// locale, otherwise the language's country of origin.
std::string with_country(const std::string& language, const Names& names) {
    const auto user_locale = std::ranges::find_if(
        names, [&](const std::string& name) { return name.starts_with(language + '_'); });
    if (user_locale != names.end()) return *user_locale;
    if (language == "cs") return "cs_CZ";
    if (language == "en") return "en_US";
    return language + '_' + std::string{g_ascii_toupper(language[0]), g_ascii_toupper(language[1])};
}

Names user_dictionaries() {
    const std::string locale = std::setlocale(LC_CTYPE, nullptr);
    Names names{locale.substr(0, locale.find_first_of(".@"))};
    for (const char* const* name = g_get_language_names(); *name; ++name)
        if (!std::strpbrk(*name, ".@")) names.emplace_back(*name);
    std::erase_if(names, [](const std::string& name) { return name == "C" || name == "POSIX"; });
    Names unique_names;  // without duplicates, which would repeat each suggestion
    for (const std::string& name : names) {
        const std::string dictionary = name.size() == 2 ? with_country(name, names) : name;
        if (std::ranges::find(unique_names, dictionary) == unique_names.end())
            unique_names.push_back(dictionary);
    }
    return unique_names;
}

void set_dictionaries(WebKitWebContext* context, const Names& names) {
    std::vector<const char*> list;
    for (const std::string& name : names)
        list.push_back(name.c_str());
    list.push_back(nullptr);
    webkit_web_context_set_spell_checking_languages(context, list.data());
}

bool has_dictionary(WebKitWebContext* context, const Names& names) {
    set_dictionaries(context, names);
    const char* const* const found = webkit_web_context_get_spell_checking_languages(context);
    return found && *found;
}

}  // namespace

void check_spelling(WebKitWebContext* context) {
    Names names = user_dictionaries();
    if (!names.empty() && !has_dictionary(context, names)) return;
    const auto is_english = [](const std::string& name) { return name.starts_with("en"); };
    if (std::ranges::none_of(names, is_english)) names.emplace_back("en_US");  // many users write both
    set_dictionaries(context, names);
    webkit_web_context_set_spell_checking_enabled(context, TRUE);
}

}  // namespace window
