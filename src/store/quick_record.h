#pragma once

#include <memory>
#include <simdjson.h>
#include <span>
#include <string_view>

#include "base/json.h"

namespace store {

// Reads single members of a sealed record without building a JSON tree. Several times faster for searching
// many records. Returned texts are valid as long as the object.
class QuickRecord {
  public:
    explicit QuickRecord(std::string_view sealed);  // fails like open_payload()
    ~QuickRecord();
    QuickRecord(const QuickRecord&) = delete;
    Json tree() const;                                                             // the whole record
    std::string_view text(std::string_view member) const;                          // empty if not a string
    std::string_view text(std::string_view member, std::string_view inner) const;  // of a nested object
    double seconds(std::string_view member) const;  // a time, parsed by json_seconds()
    Json value(std::string_view member) const;      // null if missing
    bool flag(std::string_view member) const;       // false unless it is true
    bool has_items(std::string_view member) const;  // whether it is a non-empty array
    // Returns the items of an array in order, with an empty text for each item that is not a string.
    std::vector<std::string_view> texts(std::string_view member) const;
    Json without(std::span<const std::string_view> members) const;  // the other members

  private:
    std::string json_;
    std::unique_ptr<simdjson::dom::parser> parser_;
    simdjson::dom::element value_;
    simdjson::dom::object record_;
    bool is_object_ = false;
};

}  // namespace store
