#pragma once

#include <string>

#include "store/profile.h"

namespace chat {

// Request for a draft that an agent program writes from a few words of the user: an agent ("agent") or the
// writing style of a business ("voice"). Nothing is saved, so that the user can change the draft first.
struct DraftRequest {
    std::string kind;
    std::string input;
    std::string account;  // empty: the first suitable one
    std::string language = "en";
};
Json write_draft(const store::Profile& profile, const DraftRequest& request);

}  // namespace chat
