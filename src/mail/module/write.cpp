#include <algorithm>
#include <mutex>

#include "base/failure.h"
#include "base/text.h"
#include "base/time.h"
#include "mail/module/functions.h"

namespace mail {

void initialize() {
    static std::once_flag once;
    std::call_once(once, [] {
        static const char* charsets[] = {"utf-8", fallback_charset, nullptr};
        g_mime_init();
        g_mime_parser_options_set_fallback_charsets(g_mime_parser_options_get_default(), charsets);
    });
}

GlibPtr<InternetAddress> parse_address(const std::string& text) {
    const GlibPtr<InternetAddressList> list{internet_address_list_parse(nullptr, text.c_str())};
    if (!list || internet_address_list_length(list.get()) != 1) return nullptr;
    InternetAddress* const address = internet_address_list_get_address(list.get(), 0);
    if (!INTERNET_ADDRESS_IS_MAILBOX(address)) return nullptr;
    return GlibPtr<InternetAddress>{INTERNET_ADDRESS(g_object_ref(address))};
}

namespace {

std::string address_of(InternetAddress* mailbox) {
    return text_or_empty(INTERNET_ADDRESS_MAILBOX(mailbox)->addr);
}

void set_content(GMimePart* part, std::string_view bytes, GMimeContentEncoding encoding) {
    const char* const start = bytes.empty() ? "" : bytes.data();  // the library doesn't accept null
    const GlibPtr<GMimeStream> stream{g_mime_stream_mem_new_with_buffer(start, bytes.size())};
    const GlibPtr<GMimeDataWrapper> content{
        g_mime_data_wrapper_new_with_stream(stream.get(), GMIME_CONTENT_ENCODING_DEFAULT)};
    g_mime_part_set_content(part, content.get());
    g_mime_part_set_content_encoding(part, encoding);
}

GlibPtr<GMimePart> text_part(std::string_view text) {
    GlibPtr<GMimePart> part{g_mime_part_new_with_type("text", "plain")};
    g_mime_object_set_content_type_parameter(GMIME_OBJECT(part.get()), "charset", "utf-8");
    set_content(part.get(), text, GMIME_CONTENT_ENCODING_QUOTEDPRINTABLE);
    return part;
}

GlibPtr<GMimePart> attachment_part(const Attachment& file) {
    const std::size_t slash = file.type.find('/');
    GlibPtr<GMimePart> part{
        g_mime_part_new_with_type(file.type.substr(0, slash).c_str(), file.type.substr(slash + 1).c_str())};
    g_mime_object_set_disposition(GMIME_OBJECT(part.get()), GMIME_DISPOSITION_ATTACHMENT);
    g_mime_part_set_filename(part.get(), file.name.c_str());
    set_content(part.get(), file.bytes, GMIME_CONTENT_ENCODING_BASE64);
    return part;
}

std::string bytes_of(GMimeObject* object) {
    GMimeFormatOptions* const format = g_mime_format_options_new();
    g_mime_format_options_set_newline_format(format, GMIME_NEWLINE_FORMAT_DOS);
    const GlibPtr<char> bytes{g_mime_object_to_string(object, format)};
    g_mime_format_options_free(format);
    return text_or_empty(bytes.get());
}

}  // namespace

// The library accepts nearly everything, so the address that it has read is compared with the text.
bool is_address(std::string_view text) {
    initialize();
    const auto is_control_character = [](char c) {
        return static_cast<unsigned char>(c) < ' ' || c == '\x7f';
    };
    if (std::ranges::any_of(text, is_control_character)) return false;
    const GlibPtr<InternetAddress> mailbox = parse_address(std::string{text});
    if (!mailbox) return false;
    const std::string address = address_of(mailbox.get());
    const std::size_t at = address.rfind('@');
    if (at == 0 || at == std::string::npos || at + 1 == address.size()) return false;
    if (address.find_first_of(" <>") != std::string::npos) return false;
    const std::string_view written = base::trim(text);
    return written == address || written.ends_with('<' + address + '>');
}

OutgoingMessage write(std::string_view from, std::string_view to, std::string_view subject,
                      std::string_view text) {
    initialize();
    const GlibPtr<InternetAddress> sender = parse_address(std::string{from});
    const GlibPtr<InternetAddress> recipient = parse_address(std::string{to});
    OutgoingMessage outgoing{.from = address_of(sender.get()), .to = address_of(recipient.get())};

    const GlibPtr<GMimeMessage> message{g_mime_message_new(false)};
    internet_address_list_add(g_mime_message_get_addresses(message.get(), GMIME_ADDRESS_TYPE_FROM),
                              sender.get());
    internet_address_list_add(g_mime_message_get_addresses(message.get(), GMIME_ADDRESS_TYPE_TO),
                              recipient.get());
    // A line break in the subject would begin another header field.
    g_mime_message_set_subject(message.get(), base::collapse_spaces(subject).c_str(), "utf-8");
    GDateTime* const now = g_date_time_new_from_unix_local(base::now_seconds());
    g_mime_message_set_date(message.get(), now);
    g_date_time_unref(now);
    const GlibPtr<char> id{
        g_mime_utils_generate_message_id(outgoing.from.substr(outgoing.from.rfind('@') + 1).c_str())};
    g_mime_message_set_message_id(message.get(), id.get());

    const GlibPtr<GMimePart> body = text_part(text);
    g_mime_message_set_mime_part(message.get(), GMIME_OBJECT(body.get()));

    outgoing.bytes = bytes_of(GMIME_OBJECT(message.get()));
    return outgoing;
}

std::string write_with_files(std::string_view text, const std::vector<Attachment>& files) {
    initialize();
    const GlibPtr<GMimeMultipart> all{g_mime_multipart_new_with_subtype("mixed")};
    g_mime_multipart_add(all.get(), GMIME_OBJECT(text_part(text).get()));
    for (const Attachment& file : files)
        g_mime_multipart_add(all.get(), GMIME_OBJECT(attachment_part(file).get()));
    return bytes_of(GMIME_OBJECT(all.get()));
}

}  // namespace mail
