#include <algorithm>
#include <fmt/format.h>

#include "base/text.h"
#include "mail/module/functions.h"

namespace mail {

namespace {

// The library drops what follows an encoded word whose base64 is padded, and breaks letters that were cut
// over two words. In the other encoding it does neither.
std::string without_base64_words(std::string_view header) {
    std::string rewritten;
    for (;;) {
        const std::size_t begin = header.find("=?");
        rewritten += header.substr(0, begin);
        if (begin == std::string_view::npos) return rewritten;
        header.remove_prefix(begin);
        const std::size_t charset_end = header.find('?', 2);
        const std::size_t text = charset_end + 3;
        const bool is_base64 = charset_end != std::string_view::npos && text < header.size() &&
                               base::ascii_lower(header.substr(charset_end, 3)) == "?b?";
        const std::size_t end = is_base64 ? header.find("?=", text) : std::string_view::npos;
        if (end == std::string_view::npos ||
            header.substr(0, end).find_first_of("\r\n ") != std::string_view::npos) {
            rewritten += "=?";
            header.remove_prefix(2);
            continue;
        }
        gsize size = 0;
        const std::string encoded{header.substr(text, end - text)};
        const Held<char> bytes{reinterpret_cast<char*>(g_base64_decode(encoded.c_str(), &size))};
        rewritten += header.substr(0, charset_end);
        rewritten += "?Q?";
        for (const char c : std::string_view{bytes.get(), size})
            rewritten += fmt::format("={:02X}", static_cast<unsigned char>(c));
        rewritten += "?=";
        header.remove_prefix(end + 2);
    }
}

std::string prepare(std::string_view source) {
    const std::size_t end = std::min(source.find("\r\n\r\n"), source.find("\n\n"));
    std::string prepared = without_base64_words(source.substr(0, end));
    if (end != std::string_view::npos) prepared += source.substr(end);
    return prepared;
}

Held<GMimeMessage> parse(const std::string& source) {
    const Held<GMimeStream> stream{g_mime_stream_mem_new_with_buffer(source.data(), source.size())};
    const Held<GMimeParser> parser{g_mime_parser_new_with_stream(stream.get())};
    return Held<GMimeMessage>{g_mime_parser_construct_message(parser.get(), nullptr)};
}

// Of several headers of that name the last one holds. Null when there is none.
const char* last_header(GMimeMessage* message, std::string_view name) {
    GMimeHeaderList* const headers = g_mime_object_get_header_list(GMIME_OBJECT(message));
    for (int i = g_mime_header_list_get_count(headers); i-- > 0;) {
        GMimeHeader* const header = g_mime_header_list_get_header_at(headers, i);
        if (base::ascii_lower(g_mime_header_get_name(header)) == name)
            return g_mime_header_get_raw_value(header);
    }
    return nullptr;
}

std::string date_text(const char* header) {
    GDateTime* const date = header ? g_mime_utils_header_decode_date(header) : nullptr;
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

// The first address of a list, or of the first group in it that has one.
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

std::string sender_text(const char* header) {
    if (!header) return {};
    const Held<InternetAddressList> list{internet_address_list_parse(nullptr, header)};
    InternetAddress* const address = first_address(list.get());
    if (!address) return {};
    return std::string{
        base::trim(base::valid_utf8(fmt::format("{} <{}>", text_or_empty(internet_address_get_name(address)),
                                                text_or_empty(INTERNET_ADDRESS_MAILBOX(address)->addr))))};
}

std::optional<std::string> subject_text(const char* header) {
    if (!header) return std::nullopt;
    std::string unfolded = header;
    std::erase_if(unfolded, [](char c) { return c == '\r' || c == '\n'; });
    const Held<char> text{g_mime_utils_header_decode_text(nullptr, unfolded.c_str())};
    return std::string{base::trim(base::valid_utf8(text_or_empty(text.get())))};
}

// What a message is made of, without the containers.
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

GMimeObject* find_body(const Parts& parts, bool& is_html) {
    for (const char* const kind : {"plain", "html"}) {
        is_html = std::string_view{kind} == "html";
        const auto found =
            std::ranges::find_if(parts.all, [&](GMimeObject* part) { return is_text(part, kind); });
        if (found != parts.all.end()) return *found;
    }
    return nullptr;
}

std::string name_of(GMimeObject* part) {
    if (const char* const name = g_mime_object_get_content_disposition_parameter(part, "filename"))
        return name;
    return text_or_empty(g_mime_object_get_content_type_parameter(part, "name"));
}

}  // namespace

std::optional<Message> read(std::string_view source) {
    begin();
    const std::string prepared = prepare(source);
    const Held<GMimeMessage> message = parse(prepared);
    if (!message) return std::nullopt;
    Message read{.date = date_text(last_header(message.get(), "date")),
                 .sender = sender_text(last_header(message.get(), "from")),
                 .subject = subject_text(last_header(message.get(), "subject"))};
    Parts parts;
    g_mime_message_foreach(message.get(), collect, &parts);
    GMimeObject* const body = find_body(parts, read.is_html);
    for (GMimeObject* const part : parts.all) {
        const std::string name = part == body ? "" : base::valid_utf8(name_of(part));
        if (!name.empty()) read.attachments.push_back(name);
    }
    if (body) {
        const Held<char> text{g_mime_text_part_get_text(GMIME_TEXT_PART(body))};
        read.text = base::replace_all(base::valid_utf8(text_or_empty(text.get())), "\r\n", "\n");
    }
    return read;
}

}  // namespace mail
