#pragma once

#include "knowledge/ideas/ideas.h"
#include "knowledge/ideas/shared_list.h"
#include "store/settings_rows.h"

namespace ideas {

inline void check_link_row(store::Connection&, Json& row, const store::Record& stored) {
    store::keep_token(row, stored);
    check_link(row);
}

inline constexpr store::SettingsRow settings_rows[] = {
    {.id = own_list_id, .kept = store::nothing},  // loaded by its own page
    {.id = link_id, .checked = check_link_row, .shown = store::rewritten<store::mask_token>},
};

}  // namespace ideas
