#include "vision/catalogue.h"

#include "tools/server.h"
#include "vision_texts.h"

namespace vision {

const Json& catalogue() {
    static const Json tools = base::parse_json(texts::catalogue).value();
    return tools;
}

std::vector<const char*> tool_names() {
    return tools::names_of(catalogue());
}

}  // namespace vision
