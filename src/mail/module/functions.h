#pragma once

#include <gmime/gmime.h>
#include <memory>

#include "mail/messages.h"

// The functions in the module's table, documented in messages.h.
namespace mail {

std::optional<Message> read(std::string_view source);
bool is_address(std::string_view text);
OutgoingMessage write(std::string_view from, std::string_view to, std::string_view subject,
                      std::string_view text);
std::string write_with_files(std::string_view text, const std::vector<Attachment>& files);

// Frees the library's objects with g_object_unref() and its strings with g_free().
struct GlibDeleter {
    void operator()(void* object) const { g_object_unref(object); }
    void operator()(char* text) const { g_free(text); }
};
template <class Object>
using GlibPtr = std::unique_ptr<Object, GlibDeleter>;

void initialize();  // initializes the library; must be called first

// Encoding of texts and headers that are not valid UTF-8 and don't name theirs.
inline constexpr const char* fallback_charset = "windows-1250";

// Returns the only mailbox in the text. Null if there is none, if there are several, or if it is a group.
GlibPtr<InternetAddress> parse_address(const std::string& text);

inline std::string text_or_empty(const char* text) {
    return text ? text : "";
}

}  // namespace mail
