#include <optional>

#include "base/text.h"
#include "business/contact_files.h"
#include "net/charsets.h"

namespace business {

namespace {

std::string escape_vcard_value(std::string_view text) {
    std::string escaped;
    for (const char c : text) {
        if (c == '\r') continue;
        if (c == '\\' || c == ',' || c == ';' || c == '\n') escaped += '\\';
        escaped += c == '\n' ? 'n' : c;
    }
    return escaped;
}

std::string unescape_vcard_value(std::string_view text) {
    std::string plain;
    for (std::size_t i = 0; i < text.size(); ++i) {
        const char next = text[i] == '\\' && i + 1 < text.size() ? text[i + 1] : '\0';
        if (next == 'n' || next == 'N') {
            plain += '\n';
        } else if (next == ',' || next == ';' || next == '\\') {
            plain += next;
        } else {
            plain += text[i];
            continue;
        }
        ++i;
    }
    return plain;
}

// Splits the value at separators without a backslash before them.
std::vector<std::string_view> split_unescaped(std::string_view value, char separator) {
    std::vector<std::string_view> parts;
    std::size_t begin = 0;
    for (std::size_t i = 0; i < value.size(); ++i) {
        if (value[i] == '\\') {
            ++i;
        } else if (value[i] == separator) {
            parts.push_back(value.substr(begin, i - begin));
            begin = i + 1;
        }
    }
    parts.push_back(value.substr(begin));
    return parts;
}

int hex_digit(char c) {
    if (c >= '0' && c <= '9') return c - '0';
    const char letter = static_cast<char>(c | 0x20);
    return letter >= 'a' && letter <= 'f' ? letter - 'a' + 10 : -1;
}

// Decodes quoted-printable text, such as "=C5=BD" for "Ž".
std::string decode_quoted_printable(std::string_view text) {
    std::string bytes;
    for (std::size_t i = 0; i < text.size(); ++i) {
        const bool has_code = text[i] == '=' && i + 2 < text.size() && hex_digit(text[i + 1]) >= 0 &&
                              hex_digit(text[i + 2]) >= 0;
        bytes += has_code ? static_cast<char>(hex_digit(text[i + 1]) * 16 + hex_digit(text[i + 2])) : text[i];
        if (has_code) i += 2;
    }
    return base::replace_all(std::move(bytes), "\r\n", "\n");
}

// A property from an unfolded line: "item1.TEL;TYPE=CELL:+420 601 000 001".
class Property {
  public:
    explicit Property(std::string_view line) {
        const std::size_t colon = line.find(':');
        if (colon == std::string_view::npos) return;
        const std::string before = base::ascii_lower(line.substr(0, colon));
        name = before.substr(0, before.find(';'));
        name.erase(0, name.rfind('.') + 1);
        value = line.substr(colon + 1);
        is_quoted_printable_ = before.find("quoted-printable") != std::string::npos;
        constexpr std::string_view label = "charset=";
        const std::size_t charset = before.find(label);
        if (charset != std::string::npos)
            charset_ = before.substr(charset, before.find(';', charset) - charset);
    }

    // Decodes the value, or one of its parts between semicolons. Split it first, since decoding can produce
    // further semicolons.
    std::string decoded(std::string_view part) const {
        part = base::trim(part);
        if (!is_quoted_printable_) return std::string{part};
        const std::string bytes = decode_quoted_printable(part);
        return std::string{
            base::trim(charset_.empty() ? base::valid_utf8(bytes) : net::decode_page(bytes, charset_))};
    }
    std::string decoded() const { return decoded(value); }

    std::string name;  // lowercase; empty if the line isn't a property
    std::string_view value;

  private:
    bool is_quoted_printable_ = false;
    std::string charset_;  // "charset=utf-8"
};

// Unfolds lines that were wrapped in the file.
class UnfoldedLines {
  public:
    explicit UnfoldedLines(std::string_view text) : lines_(base::lines(text)) {}

    bool next(std::string& whole) {
        if (at_ == lines_.size()) return false;
        whole = lines_[at_++];
        for (; at_ < lines_.size(); ++at_) {
            const std::string_view line = lines_[at_];
            const std::string_view written = base::trim_end(whole);
            if (written.ends_with('=') && is_quoted_printable(whole)) {
                whole.resize(written.size() - 1);
                whole += line;
            } else if (line.starts_with(' ') || line.starts_with('\t')) {
                whole += line.substr(1);  // a space before the fold belongs to the text
            } else {
                break;
            }
        }
        whole.resize(base::trim_end(whole).size());
        return true;
    }

  private:
    static bool is_quoted_printable(std::string_view line) {
        return base::ascii_lower(line.substr(0, line.find(':'))).find("quoted-printable") !=
               std::string::npos;
    }

    std::vector<std::string_view> lines_;
    std::size_t at_ = 0;
};

// Parser state of a vCard.
struct Card : Contact {
    std::string structured_name;
};

std::string format_structured_name(const Property& property) {
    const std::vector<std::string_view> parts = split_unescaped(property.value, ';');
    const auto part = [&](std::size_t index) {
        return std::string{base::trim(unescape_vcard_value(property.decoded(parts[index])))};
    };
    if (parts.size() < 2) return part(0);
    return std::string{base::trim(part(1) + ' ' + part(0))};
}

std::vector<std::string> categories(const Property& property) {
    const std::string value = property.decoded();
    std::vector<std::string> found;
    for (const std::string_view one : split_unescaped(value, ',')) {
        const std::string category = unescape_vcard_value(one);
        if (!base::trim(category).empty()) found.emplace_back(base::trim(category));
    }
    return found;
}

std::string phone_number(const Property& property) {
    const std::string value = property.decoded();
    std::string_view number = value;
    while (number.starts_with("tel:"))
        number.remove_prefix(4);
    return std::string{number};
}

void apply_property(Card& card, const Property& property) {
    const std::string& name = property.name;
    const auto fill = [](std::string& text, std::string value) {
        if (text.empty()) text = std::move(value);
    };
    const auto text = [&] { return unescape_vcard_value(property.decoded()); };
    if (name == "n") {
        card.structured_name = format_structured_name(property);
    } else if (name == "fn") {
        fill(card.name, text());
    } else if (name == "org") {
        fill(card.company, unescape_vcard_value(
                               property.decoded(split_unescaped(base::trim(property.value), ';').front())));
    } else if (name == "tel") {
        fill(card.phone, phone_number(property));
    } else if (name == "title" || name == "role") {
        fill(card.role, text());
    } else if (name == "note") {
        fill(card.note, text());
    } else if (name == "email") {
        fill(card.email, property.decoded());
    } else if (name == "categories") {
        card.tags = categories(property);
    }
}

}  // namespace

std::vector<Contact> read_vcard_contacts(std::string_view text) {
    while (text.starts_with("\xEF\xBB\xBF"))
        text.remove_prefix(3);
    std::vector<Contact> found;
    std::optional<Card> card;
    UnfoldedLines lines{text};
    for (std::string line; lines.next(line);) {
        const Property property{line};
        if (property.name == "begin" && base::ascii_lower(property.value) == "vcard") {
            card.emplace();
        } else if (card && property.name == "end") {
            if (card->name.empty()) card->name = card->structured_name;
            const bool has_identity =
                !(card->name.empty() && card->company.empty() && card->email.empty() && card->phone.empty());
            if (has_identity) found.push_back(std::move(*card));
            card.reset();
        } else if (card) {
            apply_property(*card, property);
        }
    }
    return found;
}

std::string write_contacts_vcard(const Json& contacts) {
    std::string text;
    const auto add = [&](std::string_view property, std::string_view value) {
        if (!value.empty()) text.append(property).append(escape_vcard_value(value)).append("\r\n");
    };
    for (const Json& contact : contacts) {
        const auto member = [&](const char* name) { return base::trim(base::text(contact, name)); };
        const std::string_view name = member("name");
        const std::size_t space = name.rfind(' ');
        const bool has_family = space != std::string_view::npos;
        const std::string_view how = member("addressAs");
        const std::string_view note = member("note");

        text += "BEGIN:VCARD\r\nVERSION:3.0\r\n";
        text += "FN:" + escape_vcard_value(name.empty() ? member("company") : name) + "\r\n";
        text += "N:" + escape_vcard_value(has_family ? name.substr(space + 1) : "") + ';' +
                escape_vcard_value(name.substr(0, space)) + ";;;\r\n";
        add("ORG:", member("company"));
        add("TITLE:", member("role"));
        add("EMAIL;TYPE=INTERNET:", member("email"));
        add("TEL:", member("phone"));
        add("NOTE:", std::string{how} + (how.empty() || note.empty() ? "" : "\n") + std::string{note});
        std::vector<std::string> tags = contact_tags(contact);
        for (std::string& tag : tags)
            tag = escape_vcard_value(tag);
        if (!tags.empty()) text += "CATEGORIES:" + base::join(tags, ",") + "\r\n";
        text += "END:VCARD\r\n";
    }
    return text;
}

}  // namespace business
