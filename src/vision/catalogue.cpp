#include "vision/catalogue.h"

#include "vision_texts.h"

namespace vision {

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

}  // namespace vision
