#include "accounts/abilities.h"

#include "accounts/methods.h"

namespace accounts {

Fit fit(const Json& account, const Wanted& wanted) {
    const Method& method = method_of(account);
    if (wanted.files && !method.files) return Fit::none;
    if (store::may_change_files(wanted.rights) && !method.agent) return Fit::none;
    const bool asks_in_vain = wanted.rights == store::Rights::asks && method.decides != "person";
    return asks_in_vain ? Fit::loose : Fit::full;
}

}  // namespace accounts
