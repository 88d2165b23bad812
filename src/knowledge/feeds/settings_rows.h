#pragma once

#include "knowledge/feeds/trading.h"
#include "store/settings_rows.h"

namespace feeds {

// A link that is switched off keeps neither address nor token.
inline void check_trading_row(store::Connection&, Json& row, const store::Record& stored) {
    if (!base::flag(row, "enabled", true)) {
        row["url"] = row["token"] = "";
        return;
    }
    store::restore_token(row, stored);
    check_trading_link(row);
}

inline constexpr store::SettingsRow settings_rows[] = {
    {.id = trading_link_id, .check = check_trading_row, .shown = store::rewrite_row<store::mask_token>},
};

}  // namespace feeds
