#include "phone/relay/pairing.h"

#include "base/ids.h"
#include "net/form.h"
#include "net/hosts.h"
#include "phone/relay/sealing.h"
#include "store/records.h"

namespace phone {

namespace {

using store::Connection;
using store::Table;

constexpr const char* row_id = "mobile-relay";

bool can_be_used(const Json& pairing) {
    for (const char* const member : {"pair", "key", "secret"})
        if (!base::member(pairing, member).is_string()) return false;
    return true;
}

}  // namespace

Json pair_mobile_relay(Connection& db) {
    const store::Record stored = store::load_needed(db, Table::settings, row_id);
    if (stored && can_be_used(*stored)) return *stored;
    Json pairing{{"id", row_id},
                 {"pair", net::base64_for_addresses(base::random_bytes(18))},
                 {"secret", net::base64_for_addresses(base::random_bytes(32))},
                 {"key", new_relay_key()},
                 {"enabled", false}};
    if (const auto relay = net::relay()) pairing["server"] = *relay;
    store::save_record(db, Table::settings, pairing);
    return pairing;
}

Json set_relay_enabled(Connection& db, bool is_on) {
    Json pairing = pair_mobile_relay(db);
    pairing["enabled"] = is_on;
    store::save_record(db, Table::settings, pairing);
    return pairing;
}

void forget_relay(Connection& db) {
    store::delete_record(db, Table::settings, row_id);
}

std::string resolve_relay_server_address(const Json& pairing) {
    std::string address = base::optional_text(pairing, "server").value_or(net::relay().value_or(""));
    while (address.ends_with('/'))
        address.pop_back();
    return address;
}

}  // namespace phone
