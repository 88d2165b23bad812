#include "promotion/tools/catalogue.h"

#include "media_tools_texts.h"
#include "tools/server.h"

namespace media_tools {

const Json& catalogue() {
    static const Json tools = base::parse_json(texts::catalogue).value();
    return tools;
}

std::vector<const char*> tool_names() {
    return tools::names_of(catalogue());
}

}  // namespace media_tools
