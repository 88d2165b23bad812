#include "app/settings_rows.h"

#include "accounts/settings_rows.h"
#include "agents/settings_rows.h"
#include "agents/teams/settings_rows.h"
#include "automation/settings_rows.h"
#include "browser/settings_rows.h"
#include "calendar/settings_rows.h"
#include "chat/settings_rows.h"
#include "connections/settings_rows.h"
#include "folders/settings_rows.h"
#include "knowledge/feeds/settings_rows.h"
#include "knowledge/ideas/settings_rows.h"
#include "memory/settings_rows.h"
#include "phone/settings_rows.h"
#include "planning/settings_rows.h"
#include "promotion/connected_accounts/settings_rows.h"
#include "promotion/publishing/settings_rows.h"
#include "promotion/settings_rows.h"
#include "providers/settings_rows.h"
#include "runs/settings_rows.h"
#include "skills/settings_rows.h"
#include "tools/local_programs/settings_rows.h"
#include "tools/user_servers/settings_rows.h"
#include "vision/settings_rows.h"

namespace app {

namespace {

constexpr store::SettingsRow app_rows[] = {
    {.id = "startup-times", .cached = store::hide_row, .is_automatic = true}};

}  // namespace

void set_settings_rows() {
    store::set_settings_rows({
        accounts::settings_rows,       folders::settings_rows,
        memory::settings_rows,         planning::settings_rows,
        calendar::settings_rows,       user_servers::settings_rows,
        local_programs::settings_rows, providers::settings_rows,
        runs::settings_rows,           chat::settings_rows,
        agents::settings_rows,         teams::settings_rows,
        skills::settings_rows,         automation::settings_rows,
        ideas::settings_rows,          feeds::settings_rows,
        connections::settings_rows,    promotion::settings_rows,
        publishing::settings_rows,     connected_accounts::settings_rows,
        browser::settings_rows,        vision::settings_rows,
        phone::settings_rows,          app_rows,
    });
}

}  // namespace app
