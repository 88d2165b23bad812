#include <algorithm>
#include <fmt/format.h>

#include "base/text.h"
#include "mail/module/functions.h"
#include "net/charsets.h"
#include "net/url.h"

namespace mail {

namespace {

// Converts text to UTF-8. Many programs name no encoding, or one that they don't use.
std::string decode(std::string_view bytes, std::string_view charset) {
    const std::string name = base::ascii_lower(charset);
    if (!name.empty() && name != "us-ascii" && name != "utf-8" && name != "utf8")
        return net::decode_text(bytes, name);
    std::string text = base::valid_utf8(bytes);
    const std::string valid_text = base::replace_all(text, "\uFFFD", "");
    const bool has_letters = std::ranges::any_of(valid_text, [](char c) { return (c & 0x80) != 0; });
    return has_letters || valid_text.size() == text.size() ? text : net::decode_text(bytes, fallback_charset);
}

// An encoded word at the beginning of a header, such as "=?charset?B?text?=".
struct EncodedWord {
    std::string charset;
    std::string bytes;
    std::size_t size;  // length in the header
};

std::optional<EncodedWord> parse_encoded_word(std::string_view header) {
    constexpr const char* ends = "? \r\n";  // none of these may be within a part of an encoded word
    const std::size_t charset = std::min(header.find_first_of(ends, 2), header.size());
    const std::string kind = base::ascii_lower(header.substr(charset, 3));
    const std::size_t end = header.find_first_of(ends, charset + 3);
    if (!header.starts_with("=?") || (kind != "?b?" && kind != "?q?") || end == std::string_view::npos ||
        header.substr(end, 2) != "?=")
        return std::nullopt;
    EncodedWord word{.charset = base::ascii_lower(header.substr(2, charset - 2)), .size = end + 2};
    std::string text{header.substr(charset + 3, end - charset - 3)};
    if (kind == "?b?") {
        gsize size = 0;
        const GlibPtr<char> bytes{reinterpret_cast<char*>(g_base64_decode(text.c_str(), &size))};
        word.bytes.assign(bytes.get(), size);
    } else {
        for (const auto& [from, to] : {std::pair{"%", "%25"}, {"=", "%"}, {"_", " "}})
            text = base::replace_all(std::move(text), from, to);
        word.bytes = net::percent_decode(text);
    }
    return word;
}

// Converts all encoded words to UTF-8, which the library can always read. It knows few other encodings,
// breaks letters that are split over two words, and drops what follows some words.
std::string encoded_words_to_utf8(std::string_view header) {
    std::string rewritten;
    while (true) {
        const std::size_t begin = header.find("=?");
        rewritten += header.substr(0, begin);
        if (begin == std::string_view::npos) return rewritten;
        header.remove_prefix(begin);
        std::optional<EncodedWord> word = parse_encoded_word(header);
        if (!word) {
            rewritten += "=?";
            header.remove_prefix(2);
            continue;
        }
        header.remove_prefix(word->size);
        while (const auto next = parse_encoded_word(base::trim_start(header))) {
            if (next->charset != word->charset) break;
            word->bytes += next->bytes;
            header = base::trim_start(header).substr(next->size);
        }
        rewritten += "=?utf-8?Q?";
        for (const char c : decode(word->bytes, word->charset))
            rewritten += fmt::format("={:02X}", static_cast<unsigned char>(c));
        rewritten += "?=";
    }
}

// Limits the length, which is up to the sender.
std::string shorten_field(std::string_view text) {
    return base::shorten(base::trim(base::valid_utf8(text)), 1'000);
}

// Header fields by lowercase name. If several have the same name, the last one counts.
using Fields = std::map<std::string, std::string>;

Fields read_fields(std::string_view header) {
    constexpr std::size_t max_length = 16 << 10;  // the library would take minutes for longer ones
    Fields fields;
    std::string* current = nullptr;
    for (std::string_view line : base::lines(header)) {
        const bool is_continuation = line.starts_with(' ') || line.starts_with('\t');
        if (!is_continuation) {
            const std::size_t colon = line.find(':');
            current = nullptr;
            if (colon == std::string_view::npos) continue;
            current = &fields[base::ascii_lower(base::trim(line.substr(0, colon)))];
            current->clear();
            line.remove_prefix(colon + 1);
        }
        if (current) *current += line.substr(0, max_length - std::min(max_length, current->size()));
    }
    return fields;
}

// Returns the message with only those header fields that the library needs to split it into parts.
std::string without_envelope(const Fields& fields, std::string_view body) {
    std::string message = "MIME-Version: 1.0";
    for (const auto& [name, value] : fields)
        if (name.starts_with("content-")) message += '\n' + name + ':' + value;
    return message += body.empty() ? "\n\n" : body;
}

GlibPtr<GMimeMessage> parse(const std::string& source) {
    // In other modes, the parser searches the whole rest for the end of each encoded word, and an embedded
    // message can have a million beginnings of such words.
    static GMimeParserOptions* const options = [] {
        GMimeParserOptions* const strict = g_mime_parser_options_new();
        g_mime_parser_options_set_rfc2047_compliance_mode(strict, GMIME_RFC_COMPLIANCE_STRICT);
        return strict;
    }();
    const GlibPtr<GMimeStream> stream{g_mime_stream_mem_new_with_buffer(source.data(), source.size())};
    const GlibPtr<GMimeParser> parser{g_mime_parser_new_with_stream(stream.get())};
    return GlibPtr<GMimeMessage>{g_mime_parser_construct_message(parser.get(), options)};
}

std::string date_text(const std::string& header) {
    GDateTime* const date = g_mime_utils_header_decode_date(header.c_str());
    if (!date) return {};
    const auto minutes = g_date_time_get_utc_offset(date) / 60'000'000;
    std::string text =
        fmt::format("{:04}-{:02}-{:02}T{:02}:{:02}:{:02}", g_date_time_get_year(date),
                    g_date_time_get_month(date), g_date_time_get_day_of_month(date),
                    g_date_time_get_hour(date), g_date_time_get_minute(date), g_date_time_get_second(date));
    g_date_time_unref(date);
    if (minutes == 0) return text + 'Z';
    const auto size = std::abs(minutes);
    return text + fmt::format("{}{:02}:{:02}", minutes < 0 ? '-' : '+', size / 60, size % 60);
}

// Returns the first address of a list, or of the first group in it that has one.
InternetAddress* first_address(InternetAddressList* list) {
    for (int i = 0; list && i < internet_address_list_length(list); ++i) {
        InternetAddress* const address = internet_address_list_get_address(list, i);
        if (INTERNET_ADDRESS_IS_MAILBOX(address)) return address;
        if (auto* const found =
                first_address(internet_address_group_get_members(INTERNET_ADDRESS_GROUP(address))))
            return found;
    }
    return nullptr;
}

std::string sender_text(const std::string& header) {
    const GlibPtr<InternetAddressList> list{
        internet_address_list_parse(nullptr, encoded_words_to_utf8(header).c_str())};
    InternetAddress* const address = first_address(list.get());
    if (!address) return {};
    const std::string name = shorten_field(text_or_empty(internet_address_get_name(address)));
    const std::string address_text = shorten_field(text_or_empty(INTERNET_ADDRESS_MAILBOX(address)->addr));
    return (name.empty() ? "" : name + ' ') + '<' + address_text + '>';
}

std::string subject_text(const std::string& header) {
    const GlibPtr<char> text{g_mime_utils_header_decode_text(nullptr, encoded_words_to_utf8(header).c_str())};
    return shorten_field(text_or_empty(text.get()));
}

constexpr std::size_t max_attachments = 100;

// All parts of a message except the containers.
struct Parts {
    std::vector<GMimeObject*> all;
};

void collect(GMimeObject*, GMimeObject* part, void* parts) {
    if (!GMIME_IS_MULTIPART(part)) static_cast<Parts*>(parts)->all.push_back(part);
}

bool is_text(GMimeObject* part, const char* kind) {
    GMimeContentDisposition* const disposition = g_mime_object_get_content_disposition(part);
    return GMIME_IS_TEXT_PART(part) &&
           !(disposition && g_mime_content_disposition_is_attachment(disposition)) &&
           g_mime_content_type_is_type(g_mime_object_get_content_type(part), "text", kind);
}

std::string bytes_of(GMimeTextPart* part) {
    GMimeDataWrapper* const content = g_mime_part_get_content(GMIME_PART(part));
    if (!content) return {};
    const GlibPtr<GMimeStream> stream{g_mime_stream_mem_new()};
    g_mime_data_wrapper_write_to_stream(content, stream.get());
    const GByteArray* const bytes = g_mime_stream_mem_get_byte_array(GMIME_STREAM_MEM(stream.get()));
    return {reinterpret_cast<const char*>(bytes->data), bytes->len};
}

std::string text_of(GMimeTextPart* part) {
    const std::string bytes = bytes_of(part);
    const std::string charset = text_or_empty(g_mime_text_part_get_charset(part));
    const bool may_declare_charset = charset.empty() && is_text(GMIME_OBJECT(part), "html");
    return may_declare_charset && !base::is_utf8(bytes) ? net::decode_page(bytes, {})
                                                        : decode(bytes, charset);
}

std::string name_of(GMimeObject* part) {
    if (const char* const name = g_mime_object_get_content_disposition_parameter(part, "filename"))
        return name;
    return text_or_empty(g_mime_object_get_content_type_parameter(part, "name"));
}

// Reads the text of the message and returns its first part. Skips empty parts, since some programs put one
// before the actual page. Appends the unnamed parts that follow, since other programs split a letter around
// its pictures.
GMimeObject* read_body(const Parts& parts, Message& message) {
    for (const char* const kind : {"plain", "html"}) {
        GMimeObject* first = nullptr;
        for (GMimeObject* const part : parts.all) {
            if (!is_text(part, kind) || (first && !name_of(part).empty())) continue;
            const std::string text = base::replace_all(text_of(GMIME_TEXT_PART(part)), "\r\n", "\n");
            if (base::trim(text).empty()) continue;
            if (first && !message.text.ends_with('\n')) message.text += '\n';
            message.text += text;
            if (!first) first = part;
        }
        message.is_html = first && std::string_view{kind} == "html";
        if (first) return first;
    }
    return nullptr;
}

}  // namespace

std::optional<Message> read(std::string_view source) {
    initialize();
    const std::size_t end = std::min({source.find("\r\n\r\n"), source.find("\n\n"), source.size()});
    Fields fields = read_fields(source.substr(0, end));
    if (fields.empty()) return std::nullopt;
    const std::string entity = without_envelope(fields, source.substr(end));
    const GlibPtr<GMimeMessage> message = parse(entity);
    if (!message) return std::nullopt;
    Message read{.date = date_text(fields["date"]), .sender = sender_text(fields["from"])};
    if (fields.contains("subject")) read.subject = subject_text(fields["subject"]);
    Parts parts;
    g_mime_message_foreach(message.get(), collect, &parts);
    const GMimeObject* const body = read_body(parts, read);
    for (GMimeObject* const part : parts.all) {
        const std::string name = part == body ? "" : shorten_field(name_of(part));
        if (!name.empty() && read.attachments.size() < max_attachments) read.attachments.push_back(name);
    }
    return read;
}

}  // namespace mail
