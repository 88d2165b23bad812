#pragma once

#include <cstdint>
#include <map>
#include <string>

#include "base/json.h"

namespace phone {

// A JSON object that phones request again and again. After the first response, they get only the members that
// have changed.
//
// With `have=`, a phone tells which response it got last: its size in bytes, "-", and its 32-bit FNV-1a hash
// as eight hexadecimal digits. If nothing has changed, the response is {}. A response with `since` has the
// changes since that one; any other has all members.
class IncrementalResponse {
  public:
    void update(const Json& object);  // sets the current content
    std::string changes_since(const std::string& known_etag);

  private:
    struct Member {
        std::string text;
        std::uint64_t changed_at = 0;  // value of `version_` at the last change
    };
    std::uint64_t version_ = 0;  // number of calls of update()
    std::map<std::string, Member> members_;
    // Value of `version_` for each response, by size and hash.
    std::map<std::string, std::uint64_t> sent_versions_;
};

}  // namespace phone
