#include "providers/browser_use.h"

#include <algorithm>

#include "base/failure.h"
#include "base/time.h"
#include "store/records.h"

namespace providers {

int BrowserUse::add(const std::vector<Json>& activity) {
    const auto taken =
        std::ranges::count_if(activity, [](const Json& step) { return base::flag(step, "browser"); });
    if (steps_ == 0 && taken > 0) open_browser_pane();
    return steps_ += static_cast<int>(taken);
}

void BrowserUse::open_browser_pane() const {
    const std::string id = "browser-used:" + std::string{base::text(run_.task(), "conversationId")};
    try {
        const auto db = run_.profile().workspace.lock();
        store::force_save_record(*db, store::Table::settings,
                                 {{"id", id}, {"kind", "browser-used"}, {"at", base::now_seconds()}});
    } catch (const Failure&) {
        // Ignored: the chat's next run then has no browser until it asks for one.
    }
    run_.profile().events("quarn:browser-pane", {{"agentId", base::member(run_.task(), "agentId")}});
}

}  // namespace providers
