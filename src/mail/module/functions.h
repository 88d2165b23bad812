#pragma once

#include <gmime/gmime.h>
#include <memory>

#include "mail/messages.h"

// What the module's table offers; messages.h tells what each does.
namespace mail {

std::optional<Message> read(std::string_view source);
bool is_address(std::string_view text);
Letter write(std::string_view from, std::string_view to, std::string_view subject, std::string_view text);
std::string write_with_files(std::string_view text, const std::vector<Attachment>& files);

// What the library hands out is given back by g_object_unref(), its texts by g_free().
struct GiveBack {
    void operator()(void* object) const { g_object_unref(object); }
    void operator()(char* text) const { g_free(text); }
};
template <class Object>
using Held = std::unique_ptr<Object, GiveBack>;

void begin();  // before anything else is asked of the library

// What texts and headers are in that are no UTF-8 and don't name their encoding.
inline constexpr const char* other_charset = "windows-1250";

// The one mailbox that the text names; null when it names none, several or a group.
Held<InternetAddress> read_mailbox(const std::string& text);

inline std::string text_or_empty(const char* text) {
    return text ? text : "";
}

}  // namespace mail
