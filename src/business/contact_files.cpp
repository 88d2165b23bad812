#include "business/contact_files.h"

#include <algorithm>

#include "attachments/text.h"
#include "base/failure.h"
#include "base/files.h"
#include "base/text.h"
#include "net/charsets.h"

namespace business {

namespace {

// Unfolds the lines if only that makes valid UTF-8: some programs fold them in the middle of a character.
std::string repair_split_characters(std::string bytes) {
    if (base::is_utf8(bytes)) return bytes;
    std::string whole = bytes;
    for (const char* const fold : {"\r\n ", "\r\n\t", "\n ", "\n\t"})
        whole = base::replace_all(std::move(whole), fold, "");
    return base::is_utf8(whole) ? whole : bytes;
}

// Decodes each line with the character set that it names, as in "FN;CHARSET=ISO-8859-2:…".
std::string decode_vcard_lines(const std::string& bytes, std::string_view language) {
    constexpr std::string_view label = "charset=";
    std::string text;
    std::string charset;
    for (const std::string_view line : base::split(bytes, '\n')) {
        const bool is_continuation = line.starts_with(' ') || line.starts_with('\t');
        if (!is_continuation) {
            const std::string before = base::ascii_lower(line.substr(0, line.find(':')));
            const std::size_t found = before.find(label);
            charset = found == before.npos ? ""
                                           : before.substr(found + label.size(),
                                                           before.find(';', found) - found - label.size());
        }
        text += charset.empty() ? attachments::decode_text(std::string{line}, language)
                                : net::decode_text(line, charset);
        text += '\n';
    }
    return text;
}

bool contains(std::string_view text, std::string_view marker) {
    return base::ascii_lower(text).find(marker) != std::string::npos;
}

}  // namespace

std::vector<Contact> read_contact_file(const std::filesystem::path& file, std::string_view language) {
    constexpr std::uintmax_t max_bytes = 5 << 20;
    constexpr const char* unreadable = "Cannot read the file";
    if (!file.is_absolute()) throw Failure{unreadable};
    if (base::or_fail(unreadable, [&] { return std::filesystem::file_size(file); }) > max_bytes)
        throw Failure{"The file is too large (at most 5 MB)"};
    std::string bytes =
        repair_split_characters(base::or_fail(unreadable, [&] { return base::read_file(file, max_bytes); }));

    constexpr const char* nothing_found = "No contacts found in the file";
    constexpr std::string_view card = "begin:vcard";
    const std::string text = base::or_fail(nothing_found, [&] {
        const bool is_old_card = !base::is_utf8(bytes) && contains(bytes, card);
        return is_old_card ? decode_vcard_lines(bytes, language)
                           : attachments::decode_text(std::move(bytes), language);
    });
    const bool has_cards = contains(text, card);
    if (!has_cards && contains(text, "begin:vcalendar")) throw Failure{nothing_found};
    std::vector<Contact> found = has_cards ? read_vcard_contacts(text) : read_csv_contacts(text);
    if (found.empty()) throw Failure{nothing_found};
    return found;
}

}  // namespace business
