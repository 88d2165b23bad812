#pragma once

#include <cstdint>
#include <map>
#include <string>

#include "base/json.h"

namespace phone {

// Something that phones look at again and again. With each answer after the first they get only those of its
// members that are new.
//
// A phone says by `have=` what it got last: the number of its bytes, "-", and their FNV-1a sum of 32 bits in
// eight hexadecimal digits. What still holds is answered with {}. An answer with `since` goes on from that
// one; any other has all members.
class Followed {
  public:
    void renew(const Json& object);  // how it is now
    std::string answer(const std::string& have);

  private:
    struct Member {
        std::string text;
        std::uint64_t changed = 0;  // when
    };
    std::uint64_t now_ = 0;  // how often it was renewed
    std::map<std::string, Member> members_;
    std::map<std::string, std::uint64_t> sent_;  // when what phones may have was true
};

}  // namespace phone
