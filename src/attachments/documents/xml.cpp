#include "attachments/documents/xml.h"

#include <expat.h>
#include <memory>

#include "attachments/documents/sheet_text.h"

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

void UnpackLimit::consume(std::uint64_t bytes) {
    check(bytes);
    left_ -= bytes;
}

namespace {

// The parser keeps each open element and the whole current tag in memory, which could be gigabytes for a
// small file.
constexpr int max_depth = 1000;
constexpr std::uint64_t max_tag_size = 16 << 20;

struct ParserState {
    XmlHandler& handler;
    int depth = 0;
};

}  // namespace

void read_xml(Member member, XmlHandler& handler, UnpackLimit& limit) {
    const std::unique_ptr<XML_ParserStruct, void (*)(XML_Parser)> parser{XML_ParserCreate(nullptr),
                                                                         &XML_ParserFree};
    if (!parser) throw std::bad_alloc{};
    ParserState state{handler};
    XML_SetUserData(parser.get(), &state);
    XML_SetElementHandler(
        parser.get(),
        [](void* self, const char* name, const char** attributes) {
            auto& state = *static_cast<ParserState*>(self);
            if (++state.depth > max_depth) throw TooLarge{};
            state.handler.start(name, Attributes{attributes});
        },
        [](void* self, const char* name) {
            auto& state = *static_cast<ParserState*>(self);
            --state.depth;
            state.handler.end(name);
        });
    XML_SetCharacterDataHandler(parser.get(), [](void* self, const char* text, int length) {
        static_cast<ParserState*>(self)->handler.text({text, static_cast<std::size_t>(length)});
    });
    limit.check(member.claimed_size);
    constexpr int piece = 64 * 1024;
    std::uint64_t read = 0;
    for (std::size_t count = 1; count > 0;) {
        void* const buffer = XML_GetBuffer(parser.get(), piece);
        if (!buffer) throw std::bad_alloc{};
        count = member.read(static_cast<char*>(buffer), piece);
        limit.consume(count);
        read += count;
        if (XML_ParseBuffer(parser.get(), static_cast<int>(count), count == 0) != XML_STATUS_OK)
            throw Failure{"Damaged XML"};
        const XML_Index parsed = XML_GetCurrentByteIndex(parser.get());
        if (parsed >= 0 && read - static_cast<std::uint64_t>(parsed) > max_tag_size) throw TooLarge{};
    }
}

std::string_view without_prefix(std::string_view name) {
    return name.substr(name.find(':') + 1);
}

}  // namespace attachments
