#pragma once

#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>

#include "net/server.h"
#include "phone/front_end.h"

namespace phone {

// Files that phones can load before they are paired: the page, with its images and fonts. The page itself,
// page.html, and the files that only it uses are in the front end's folder /phone.
class Pages {
  public:
    explicit Pages(const FrontEnd& files) : files_(files) {}

    // Returns nullopt for other paths.
    std::optional<net::ServerResponse> find(std::string_view path) const;

    // Content-Security-Policy that allows only the scripts in the page.
    const std::string& policy() const { return index().policy; }

    // Tells a phone that connects over the plain home network to use an encrypted connection.
    static net::ServerResponse encrypted_only_page();

  private:
    struct Index {
        std::map<std::string, std::string, std::less<>> assets;  // plain name -> key
        std::string policy;
    };
    const Index& index() const;  // built for the first request
    std::optional<std::string> key_of(std::string_view path) const;

    const FrontEnd files_;
    mutable std::once_flag index_once_;
    mutable Index index_;
};

}  // namespace phone
