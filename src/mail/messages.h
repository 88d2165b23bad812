#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

// E-mail messages, read and written by a library that would slow down every start: it lies in a module that
// is opened at its first use.
namespace mail {

struct Message {
    std::string date;    // as the sender's clock showed it, "2026-12-07T09:14:03+01:00", or empty
    std::string sender;  // "Petr <petr@example.com>", "<petr@example.com>", or empty
    std::optional<std::string> subject;    // nothing when the message has none
    std::vector<std::string> attachments;  // the names of those that have one
    std::string text;                      // of the first part that is to be read
    bool is_html = false;
};

// Who writes to whom. Its addresses are what a server is told, without names.
struct Letter {
    std::string bytes;  // the whole message
    std::string from;
    std::string to;
};

struct Attachment {
    std::string name;
    std::string type;  // "image/png"
    std::string bytes;
};

struct Functions {
    // A whole message or its header alone; nothing when it is none.
    std::optional<Message> (*read)(std::string_view source);

    // Whether the text is one address, with or without a name before it.
    bool (*is_address)(std::string_view text);

    // Both addresses have passed is_address().
    Letter (*write)(std::string_view from, std::string_view to, std::string_view subject,
                    std::string_view text);

    // What follows the header of a message with files: "Content-Type: multipart/mixed …" and all its parts.
    std::string (*write_with_files)(std::string_view text, const std::vector<Attachment>& files);
};
inline constexpr const char* functions_symbol = "tavrel_mail";

const Functions& module();

// A message of plain text. Fails with the sentence that says which address does not fit.
Letter write_letter(std::string_view from, std::string_view to, std::string_view subject,
                    std::string_view text);

}  // namespace mail
