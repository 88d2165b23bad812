#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "archives/module/archive.h"
#include "attachments/documents/xml.h"

namespace attachments {

// The parts of an Office file name the parts that belong to them.
struct Relation {
    std::string id;
    std::string kind;  // the last word of its type: "worksheet", "styles" …
    std::string part;  // its name in the archive
};

class Relations {
  public:
    // Of the part with that name; of the whole file when it is empty.
    Relations(const Archive& archive, std::string_view part, UnpackLimit& limit);
    std::string part_with(std::string_view id) const;  // empty when there is none
    std::string part_of_kind(std::string_view kind) const;

  private:
    std::vector<Relation> all_;
};

}  // namespace attachments
