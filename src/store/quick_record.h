#pragma once

#include <memory>
#include <simdjson.h>
#include <span>
#include <string_view>

#include "base/json.h"

namespace store {

// Single members of a sealed record, read without building a tree of it: several times faster where many
// records are looked through. What it hands out ends with it.
class QuickRecord {
  public:
    explicit QuickRecord(std::string_view sealed);  // fails as open_payload() does
    ~QuickRecord();
    QuickRecord(const QuickRecord&) = delete;
    Json tree() const;                                                             // all of it
    std::string_view text(std::string_view member) const;                          // empty when it is no text
    std::string_view text(std::string_view member, std::string_view inner) const;  // of an object in it
    double seconds(std::string_view member) const;  // a time, as json_seconds() reads it
    Json value(std::string_view member) const;      // as a tree; null when it is missing
    bool flag(std::string_view member) const;       // false unless it is true
    bool has_items(std::string_view member) const;  // whether it is a list with something in it
    // The items of a list in their places; what is no text is empty there.
    std::vector<std::string_view> texts(std::string_view member) const;
    Json without(std::span<const std::string_view> members) const;  // the rest of the record, as a tree

  private:
    std::string json_;
    std::unique_ptr<simdjson::dom::parser> parser_;
    simdjson::dom::element value_;
    simdjson::dom::object record_;
    bool is_object_ = false;
};

}  // namespace store
