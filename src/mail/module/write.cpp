#include <algorithm>
#include <mutex>

#include "base/failure.h"
#include "base/text.h"
#include "base/time.h"
#include "mail/module/functions.h"

namespace mail {

void begin() {
    static std::once_flag once;
    std::call_once(once, g_mime_init);
}

Held<InternetAddress> read_mailbox(const std::string& text) {
    const Held<InternetAddressList> list{internet_address_list_parse(nullptr, text.c_str())};
    if (!list || internet_address_list_length(list.get()) != 1) return nullptr;
    InternetAddress* const address = internet_address_list_get_address(list.get(), 0);
    if (!INTERNET_ADDRESS_IS_MAILBOX(address)) return nullptr;
    return Held<InternetAddress>{INTERNET_ADDRESS(g_object_ref(address))};
}

namespace {

std::string address_of(InternetAddress* mailbox) {
    return text_or_empty(INTERNET_ADDRESS_MAILBOX(mailbox)->addr);
}

}  // namespace

// The library forgives nearly everything, so what it read is compared with what was written.
bool is_address(std::string_view text) {
    begin();
    const auto steers = [](char c) { return static_cast<unsigned char>(c) < ' ' || c == '\x7f'; };
    if (std::ranges::any_of(text, steers)) return false;
    const Held<InternetAddress> mailbox = read_mailbox(std::string{text});
    if (!mailbox) return false;
    const std::string address = address_of(mailbox.get());
    const std::size_t at = address.rfind('@');
    if (at == 0 || at == std::string::npos || at + 1 == address.size()) return false;
    if (address.find_first_of(" <>") != std::string::npos) return false;
    const std::string_view written = base::trim(text);
    return written == address || written.ends_with('<' + address + '>');
}

Letter write(std::string_view from, std::string_view to, std::string_view subject, std::string_view text) {
    begin();
    const Held<InternetAddress> sender = read_mailbox(std::string{from});
    const Held<InternetAddress> recipient = read_mailbox(std::string{to});
    Letter letter{.from = address_of(sender.get()), .to = address_of(recipient.get())};

    const Held<GMimeMessage> message{g_mime_message_new(false)};
    internet_address_list_add(g_mime_message_get_addresses(message.get(), GMIME_ADDRESS_TYPE_FROM),
                              sender.get());
    internet_address_list_add(g_mime_message_get_addresses(message.get(), GMIME_ADDRESS_TYPE_TO),
                              recipient.get());
    // A line break in it would begin another header.
    g_mime_message_set_subject(message.get(), base::collapse(subject).c_str(), "utf-8");
    GDateTime* const now = g_date_time_new_from_unix_local(base::now_seconds());
    g_mime_message_set_date(message.get(), now);
    g_date_time_unref(now);
    const Held<char> id{
        g_mime_utils_generate_message_id(letter.from.substr(letter.from.rfind('@') + 1).c_str())};
    g_mime_message_set_message_id(message.get(), id.get());

    const Held<GMimePart> body{g_mime_part_new_with_type("text", "plain")};
    g_mime_object_set_content_type_parameter(GMIME_OBJECT(body.get()), "charset", "utf-8");
    const Held<GMimeStream> stream{g_mime_stream_mem_new_with_buffer(text.data(), text.size())};
    const Held<GMimeDataWrapper> content{
        g_mime_data_wrapper_new_with_stream(stream.get(), GMIME_CONTENT_ENCODING_DEFAULT)};
    g_mime_part_set_content(body.get(), content.get());
    g_mime_part_set_content_encoding(body.get(), GMIME_CONTENT_ENCODING_QUOTEDPRINTABLE);
    g_mime_message_set_mime_part(message.get(), GMIME_OBJECT(body.get()));

    GMimeFormatOptions* const format = g_mime_format_options_new();
    g_mime_format_options_set_newline_format(format, GMIME_NEWLINE_FORMAT_DOS);
    const Held<char> bytes{g_mime_object_to_string(GMIME_OBJECT(message.get()), format)};
    g_mime_format_options_free(format);
    letter.bytes = text_or_empty(bytes.get());
    return letter;
}

}  // namespace mail
