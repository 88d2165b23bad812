// Commands for access from the user's phones.
#include "app/commands/areas.h"
#include "app/services.h"

namespace app {

std::vector<Command> phone_commands() {
    const auto status = [](Services& services, const Json&) { return services.phone.status(); };
    const auto enable = [](Services& services, const Json& request) {
        return services.phone.enable(request);
    };
    const auto revoke = [](Services& services, const Json& request) {
        return services.phone.revoke(request);
    };
    const auto pair = [](Services& services, const Json& request) {
        return services.phone.pair_code(request);
    };
    const auto relay = [](Services& services, const Json& request) {
        return services.phone.switch_relay(request);
    };
    const auto reset = [](Services& services, const Json&) { return services.phone.reset_relay(); };
    return {{"mobile_action", action_and_payload,
             Actions{"Unknown phone action",
                     {{"status", +status},
                      {"enable", +enable},
                      {"revoke", +revoke},
                      {"pairCode", +pair},
                      {"relay", +relay},
                      {"relayReset", +reset}}}}};
}

}  // namespace app
