#include "chat/attachments/documents/xml.h"

#include <expat.h>
#include <memory>

#include "chat/attachments/documents/sheet_text.h"

namespace attachments {

std::string_view Attributes::get(std::string_view name) const {
    for (const char** next = list_; *next; next += 2) {
        if (name == *next) return next[1];
    }
    return {};
}

std::string_view Attributes::relation() const {
    for (const char** next = list_; *next; next += 2) {
        if (std::string_view{*next}.ends_with(":id")) return next[1];
    }
    return {};
}

void UnpackLimit::check(std::uint64_t bytes) const {
    if (bytes > left_) throw TooLarge{};
}

void UnpackLimit::take(std::uint64_t bytes) {
    check(bytes);
    left_ -= bytes;
}

void read_xml(Member member, XmlHandler& handler, UnpackLimit& limit) {
    const std::unique_ptr<XML_ParserStruct, void (*)(XML_Parser)> parser{XML_ParserCreate(nullptr),
                                                                         &XML_ParserFree};
    if (!parser) throw std::bad_alloc{};
    XML_SetUserData(parser.get(), &handler);
    XML_SetElementHandler(
        parser.get(),
        [](void* self, const char* name, const char** attributes) {
            static_cast<XmlHandler*>(self)->start(name, Attributes{attributes});
        },
        [](void* self, const char* name) { static_cast<XmlHandler*>(self)->end(name); });
    XML_SetCharacterDataHandler(parser.get(), [](void* self, const char* text, int length) {
        static_cast<XmlHandler*>(self)->text({text, static_cast<std::size_t>(length)});
    });
    limit.check(member.claimed_size);
    constexpr int piece = 64 * 1024;
    for (std::size_t count = 1; count > 0;) {
        void* const buffer = XML_GetBuffer(parser.get(), piece);
        if (!buffer) throw std::bad_alloc{};
        count = member.read(static_cast<char*>(buffer), piece);
        limit.take(count);
        if (XML_ParseBuffer(parser.get(), static_cast<int>(count), count == 0) != XML_STATUS_OK)
            throw Failure{"Damaged XML"};
    }
}

std::string_view without_prefix(std::string_view name) {
    return name.substr(name.find(':') + 1);
}

}  // namespace attachments
