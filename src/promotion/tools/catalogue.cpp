#include "promotion/tools/catalogue.h"

#include "media_tools_texts.h"

namespace media_tools {

const Json& catalogue() {
    static const Json tools = base::read_json(texts::catalogue).value();
    return tools;
}

std::vector<const char*> tool_names() {
    std::vector<const char*> names;
    for (const Json& tool : catalogue())
        names.push_back(tool["name"].get_ref<const std::string&>().c_str());
    return names;
}

}  // namespace media_tools
