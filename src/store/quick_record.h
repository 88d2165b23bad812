#pragma once

#include <simdjson.h>
#include <span>
#include <string_view>

#include "base/json.h"

namespace store {

// Single members of a sealed record, read without building a tree of it: several times faster where many
// records are looked through. One at a time on each thread; what it hands out ends with it.
class QuickRecord {
  public:
    explicit QuickRecord(std::string_view sealed);  // fails as open_payload() does
    QuickRecord(const QuickRecord&) = delete;
    std::string_view text(std::string_view member) const;           // empty when it is no text
    double seconds(std::string_view member) const;                  // a time, as json_seconds() reads it
    Json without(std::span<const std::string_view> members) const;  // the rest of the record, as a tree

  private:
    std::string json_;
    simdjson::dom::object record_;
    bool is_object_ = false;
};

}  // namespace store
