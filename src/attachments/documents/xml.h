#pragma once

#include <cstdint>
#include <string_view>

#include "archives/module/archive.h"

namespace attachments {

using archives::Archive;
using archives::Member;

// Attributes of an element: an array of alternating names and values, terminated by null.
class Attributes {
  public:
    explicit Attributes(const char** list) : list_(list) {}
    std::string_view get(std::string_view name) const;  // name includes the prefix; empty if missing

    std::string_view relation() const;  // the one named `id` with any prefix

  private:
    const char** list_;
};

// Callbacks for read_xml(). Element names include their prefixes.
class XmlHandler {
  public:
    virtual ~XmlHandler() = default;
    virtual void start(std::string_view name, Attributes attributes) = 0;
    virtual void end(std::string_view name) = 0;
    virtual void text(std::string_view) {}
};

// Limits how much is unpacked from a workbook, since a small file can contain gigabytes.
class UnpackLimit {
  public:
    // Both throw TooLarge beyond the limit.
    void check(std::uint64_t bytes) const;
    void consume(std::uint64_t bytes);

  private:
    std::uint64_t left_ = 1 << 30;
};

// Parses the member in pieces and calls the handler. Fails if the XML is damaged.
void read_xml(Member member, XmlHandler& handler, UnpackLimit& limit);

std::string_view without_prefix(std::string_view name);

}  // namespace attachments
