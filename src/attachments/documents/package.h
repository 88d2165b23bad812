#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "archives/module/archive.h"
#include "attachments/documents/xml.h"

namespace attachments {

// Reference from a part of an Office file to another part.
struct Relation {
    std::string id;
    std::string kind;  // last word of its type: "worksheet", "styles" …
    std::string part;  // name in the archive
};

class Relations {
  public:
    // Reads the relations of this part, or those of the whole file if `part` is empty.
    Relations(const Archive& archive, std::string_view part, UnpackLimit& limit);
    std::string part_with(std::string_view id) const;  // empty when there is none
    std::string part_of_kind(std::string_view kind) const;

  private:
    std::vector<Relation> all_;
};

}  // namespace attachments
