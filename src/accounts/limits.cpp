#include "accounts/limits.h"

#include <algorithm>
#include <cstdlib>

#include "accounts/observation.h"
#include "accounts/record.h"
#include "base/time.h"
#include "store/records.h"

namespace accounts {

namespace {

constexpr std::int64_t pause_after_limit = 10 * 60;  // seconds

// Returns the settings row, null if the account's configuration has changed since it was written.
Json load_current(store::Connection& db, const std::string& id, const Json& account) {
    const store::Record row = store::load_record(db, store::Table::settings, id);
    const bool is_current =
        row && configuration_of(base::member(*row, "configuration")) == configuration_of(account);
    return is_current ? *row : Json();
}

bool is_reset_pending(const Json& reported) {
    return base::number(reported, "resetsAt") > static_cast<double>(base::now_seconds());
}

bool is_full(const Json& limit) {
    return std::ranges::any_of(
        std::initializer_list<const char*>{"primary", "secondary"}, [&](const char* const name) {
            const Json& window = base::member(limit, name);
            return base::number(window, "usedPercent") >= 100 && is_reset_pending(window);
        });
}

}  // namespace

Limits read_limits(store::Connection& db, const Json& account) {
    const Json observed = load_current(db, observation_id(account), account);
    const Json reported = load_current(db, limit_id(account), account);
    const bool is_reported_later =
        base::integer(reported, "at") > base::integer(observed, "limitsObservedAt");
    const bool has_windows = !base::array(reported, "limits").empty();
    Limits limits{.windows = base::array(is_reported_later && has_windows ? reported : observed, "limits"),
                  .plan = base::member(observed, "plan"),
                  .is_signed_out = base::text_equals(observed, "authStatus", "expired")};
    const bool is_rejected =
        is_reported_later && base::text_equals(reported, "status", "rejected") && is_reset_pending(reported);
    const std::int64_t refused_at = base::integer(reported, "refusedAt");
    const bool was_refused = refused_at > base::integer(observed, "limitsObservedAt") &&
                             std::abs(base::now_seconds() - refused_at) < pause_after_limit;
    // Some limits apply to single models only, so an account is used up when all of them are reached.
    const bool are_full = !limits.windows.empty() && std::ranges::all_of(limits.windows, is_full);
    limits.accepts_work = !is_rejected && !was_refused && !are_full && !limits.is_signed_out;
    return limits;
}

void record_limit_reached(store::Connection& db, std::string_view id) {
    const store::Record account = store::load_record(db, store::Table::accounts, id);
    if (!account || !read_limits(db, *account).accepts_work) return;
    Json reported = load_current(db, limit_id(*account), *account);
    if (reported.is_null()) reported = limit_record(*account, Json::object());
    reported["refusedAt"] = base::now_seconds();
    force_save_record(db, store::Table::settings, reported);
}

}  // namespace accounts
