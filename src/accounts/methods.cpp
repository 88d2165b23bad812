#include "accounts/methods.h"

#include <algorithm>

#include "accounts_texts.h"

namespace accounts {

NLOHMANN_DEFINE_TYPE_NON_INTRUSIVE_WITH_DEFAULT(Method, title, provider, program, agent, service, local,
                                                login, signin, key, reports, forewarns, counts, models, names,
                                                credits, efforts, github, description, family, model, files,
                                                reads, browser, decides, quick, recalls, skills, instructions)

const std::vector<Method>& methods() {
    static const std::vector<Method> all = [] {
        const Json table = Json::parse(texts::methods);
        std::vector<Method> rows;
        for (const auto& [name, row] : table.items()) {
            rows.push_back(row.get<Method>());
            rows.back().name = name;
        }
        return rows;
    }();
    return all;
}

const Method* find_method(std::string_view name) {
    const auto found = std::ranges::find(methods(), name, &Method::name);
    return found == methods().end() ? nullptr : &*found;
}

const Method& method_of(const Json& account) {
    static const Method unknown;
    const Method* const method = find_method(base::text(account, "method"));
    return method ? *method : unknown;
}

}  // namespace accounts
