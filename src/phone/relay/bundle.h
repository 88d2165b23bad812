#pragma once

#include "base/json.h"
#include "phone/pages.h"

namespace phone {

// The phone page with all its files, which the relay serves to phones. Contains no personal data.
struct PageBundle {
    Json files;  // name -> {type, b64}
    std::string hash;
    std::string policy;

    std::string announcement() const;  // the hash; the relay then asks for the files if it lacks them
    std::string message() const;       // the files
};
PageBundle build_page_bundle(const Pages& pages, std::string_view relay);

}  // namespace phone
