#pragma once

#include <string>

#include "store/profile.h"

namespace chat {

// What an agent program makes of a few words of the person: an agent ("agent") or how a business writes
// ("voice"). Nothing is stored; the person changes the draft first.
struct DraftWish {
    std::string kind;
    std::string input;
    std::string account;  // empty: the first that can
    std::string language = "en";
};
Json write_draft(const store::Profile& profile, const DraftWish& wish);

}  // namespace chat
