#pragma once

#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>

#include "net/server.h"
#include "phone/front_end.h"

namespace phone {

// What a phone gets before it is paired: the page, and the pictures and fonts that this shows. The page and
// what belongs to it alone lie in the folder /phone of the front end, with page.html as the page itself.
class Pages {
  public:
    explicit Pages(const FrontEnd& files) : files_(files) {}

    // Nothing for paths that name none of them.
    std::optional<net::Answer> find(std::string_view path) const;

    // Lets run what stands in the page, and nothing else.
    const std::string& policy() const { return known().policy; }

    // For whoever comes over the home network.
    static net::Answer wrong_way();

  private:
    struct Known {
        std::map<std::string, std::string, std::less<>> assets;  // plain name -> key
        std::string policy;
    };
    const Known& known() const;  // made for the first phone that comes
    std::optional<std::string> key_of(std::string_view path) const;

    const FrontEnd files_;
    mutable std::once_flag is_known_;
    mutable Known known_;
};

}  // namespace phone
