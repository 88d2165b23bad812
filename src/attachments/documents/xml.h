#pragma once

#include <cstdint>
#include <string_view>

#include "archives/module/archive.h"

namespace attachments {

using archives::Archive;
using archives::Member;

// The attributes of one element: names and values in turn, a null after them.
class Attributes {
  public:
    explicit Attributes(const char** list) : list_(list) {}
    std::string_view get(std::string_view name) const;  // by its whole name; empty when it is missing

    std::string_view relation() const;  // the one named id, whatever stands before the colon

  private:
    const char** list_;
};

// Takes what read_xml() finds. Names come as they are written, their prefixes included.
class XmlHandler {
  public:
    virtual ~XmlHandler() = default;
    virtual void start(std::string_view name, Attributes attributes) = 0;
    virtual void end(std::string_view name) = 0;
    virtual void text(std::string_view) {}
};

// How much a workbook may unpack to: a small file can hold gigabytes.
class UnpackLimit {
  public:
    // Both fail with TooLarge.
    void check(std::uint64_t bytes) const;
    void take(std::uint64_t bytes);

  private:
    std::uint64_t left_ = 1 << 30;
};

// Streams the member through the handler. Fails when it is damaged.
void read_xml(Member member, XmlHandler& handler, UnpackLimit& limit);

std::string_view without_prefix(std::string_view name);

}  // namespace attachments
