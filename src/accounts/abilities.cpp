#include "accounts/abilities.h"

#include "accounts/methods.h"

namespace accounts {

Fit fit(const Json& account, const Requirements& requirements) {
    const Method& method = method_of(account);
    if (requirements.files && !method.files) return Fit::none;
    if (store::may_change_files(requirements.rights) && !method.agent) return Fit::none;
    const bool asks_in_vain = requirements.rights == store::Rights::asks && method.decides != "person";
    return asks_in_vain ? Fit::partial : Fit::full;
}

}  // namespace accounts
