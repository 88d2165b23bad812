#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

// E-mail messages. The library that reads and writes them would slow down every start, so it is in a module
// that is loaded at its first use.
namespace mail {

struct Message {
    std::string date;                      // in the sender's time zone, "2026-12-07T09:14:03+01:00", or empty
    std::string sender;                    // "Petr <petr@example.com>", "<petr@example.com>", or empty
    std::optional<std::string> subject;    // nullopt if the message has none
    std::vector<std::string> attachments;  // names of those that have one
    std::string text;                      // of the body
    bool is_html = false;
};

// An outgoing message. The server gets the addresses without names.
struct OutgoingMessage {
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
    // Reads a whole message or only its header. Returns nullopt if it is neither.
    std::optional<Message> (*read)(std::string_view source);

    // Whether the text is one address, with or without a name before it.
    bool (*is_address)(std::string_view text);

    // Both addresses must have passed is_address().
    OutgoingMessage (*write)(std::string_view from, std::string_view to, std::string_view subject,
                             std::string_view text);

    // Returns what follows the header of a message with files: "Content-Type: multipart/mixed …" and all its
    // parts.
    std::string (*write_with_files)(std::string_view text, const std::vector<Attachment>& files);
};
inline constexpr const char* functions_symbol = "tavrel_mail";

const Functions& module();

// Returns a message of plain text. Fails with a message that tells which address is invalid.
OutgoingMessage write_message(std::string_view from, std::string_view to, std::string_view subject,
                              std::string_view text);

}  // namespace mail
