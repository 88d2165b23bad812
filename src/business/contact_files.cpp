#include "business/contact_files.h"

#include <algorithm>

#include "attachments/text.h"
#include "base/failure.h"
#include "base/files.h"
#include "base/text.h"
#include "net/charsets.h"

namespace business {

namespace {

// Some programs fold the lines of a card in the middle of a letter.
std::string mend_letters(std::string bytes) {
    if (base::is_utf8(bytes)) return bytes;
    std::string whole = bytes;
    for (const char* const fold : {"\r\n ", "\r\n\t", "\n ", "\n\t"})
        whole = base::replace_all(std::move(whole), fold, "");
    return base::is_utf8(whole) ? whole : bytes;
}

// "Hélène" would else become "Hélčne".
bool is_western(std::string_view language) {
    constexpr std::string_view all[] = {"de", "es", "fr", "it", "nl", "pt"};
    return std::ranges::count(all, language) > 0;
}

std::string read_letters(std::string bytes, std::string_view language) {
    const bool has_mark = bytes.starts_with("\xFF\xFE") || bytes.starts_with("\xFE\xFF");
    const bool is_old = !has_mark && !base::is_utf8(bytes) && bytes.find('\0') == std::string::npos;
    if (is_old && is_western(language)) return net::decode_text(bytes, "windows-1252");
    return attachments::decode_text(std::move(bytes));
}

}  // namespace

std::vector<Contact> read_contact_file(const std::filesystem::path& file, std::string_view language) {
    constexpr std::uintmax_t most_bytes = 5 << 20;
    constexpr const char* unreadable = "Cannot read the file";
    if (!file.is_absolute()) throw Failure{unreadable};
    if (base::or_say(unreadable, [&] { return std::filesystem::file_size(file); }) > most_bytes)
        throw Failure{"The file is too large (at most 5 MB)"};
    std::string bytes =
        mend_letters(base::or_say(unreadable, [&] { return base::read_file(file, most_bytes); }));

    constexpr const char* nothing_found = "No contacts found in the file";
    const std::string text =
        base::or_say(nothing_found, [&] { return read_letters(std::move(bytes), language); });
    const bool has_cards = base::ascii_lower(text).find("begin:vcard") != std::string::npos;
    std::vector<Contact> found = has_cards ? read_vcard_contacts(text) : read_csv_contacts(text);
    if (found.empty()) throw Failure{nothing_found};
    return found;
}

}  // namespace business
