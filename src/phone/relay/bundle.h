#pragma once

#include "base/json.h"
#include "phone/pages.h"

namespace phone {

// The page with all that belongs to it, which the relay shows to phones. It holds nothing of the person's.
struct PageBundle {
    Json files;  // name -> {type, b64}
    std::string hash;
    std::string policy;

    std::string have_message() const;
    std::string message() const;
};
PageBundle build_page_bundle(const Pages& pages, std::string_view relay);

}  // namespace phone
