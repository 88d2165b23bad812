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

bool is_complete(const Json& pairing) {
    for (const char* const member : {"pair", "key", "secret"})
        if (!base::member(pairing, member).is_string()) return false;
    return true;
}

}  // namespace

Json pair_mobile_relay(Connection& db) {
    const store::Record stored = store::load_record_strict(db, Table::settings, row_id);
    if (stored && is_complete(*stored)) return *stored;
    Json pairing{{"id", row_id},
                 {"pair", net::base64url(base::random_bytes(18))},
                 {"secret", net::base64url(base::random_bytes(32))},
                 {"key", new_relay_key()},
                 {"enabled", false}};
    if (const auto relay = net::relay_url()) pairing["server"] = *relay;
    store::save_record(db, Table::settings, pairing);
    return pairing;
}

Json set_relay_enabled(Connection& db, bool is_on) {
    Json pairing = pair_mobile_relay(db);
    pairing["enabled"] = is_on;
    store::save_record(db, Table::settings, pairing);
    return pairing;
}

void delete_relay_pairing(Connection& db) {
    store::delete_record(db, Table::settings, row_id);
}

std::string resolve_relay_server_address(const Json& pairing) {
    std::string url = base::optional_text(pairing, "server").value_or(net::relay_url().value_or(""));
    while (url.ends_with('/'))
        url.pop_back();
    return url;
}

}  // namespace phone
