#include "phone/personas.h"

namespace phone {

const Json& persona_list(const FrontEnd& files) {
    static const Json list = [&] {
        Json read = base::parse_json(files.find("/personas.json").value_or("")).value_or(nullptr);
        return read.is_array() ? read : Json::array();
    }();
    return list;
}

Json avatar_choices(const Json& personas, std::size_t max_count) {
    Json choices = Json::array();
    for (const Json& persona : personas) {
        if (choices.size() == max_count) break;
        choices.push_back({{"accent", base::member(persona, "accent")}, {"id", base::member(persona, "id")}});
    }
    return choices;
}

}  // namespace phone
