#pragma once

#include "knowledge/ideas/ideas.h"
#include "knowledge/ideas/shared_list.h"
#include "store/settings_rows.h"

namespace ideas {

inline void check_link_row(store::Connection&, Json& row, const store::Record& stored) {
    store::restore_token(row, stored);
    check_link(row);
}

inline constexpr store::SettingsRow settings_rows[] = {
    {.id = local_list_id, .cached = store::hide_row},  // loaded by its own page
    {.id = link_id, .check = check_link_row, .shown = store::rewrite_row<store::mask_token>},
};

}  // namespace ideas
