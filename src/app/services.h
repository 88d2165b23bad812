#pragma once

#include <memory>

#include "accounts/check.h"
#include "app/app_lock.h"
#include "automation/runner.h"
#include "base/background.h"
#include "browser/browsers.h"
#include "import/jobs.h"
#include "net/hosts.h"
#include "phone/access.h"
#include "promotion/connected_accounts/sign_in.h"
#include "promotion/media_job_runner.h"
#include "promotion/publishing/publisher.h"
#include "providers/sign_in.h"
#include "runs/queue.h"
#include "speech/speech.h"
#include "store/chats/search_indexer.h"
#include "store/health/automatic_backups.h"
#include "store/health/backup_preview.h"
#include "store/profile.h"
#include "store/workspace.h"
#include "support/feedback.h"
#include "support/report.h"
#include "support/updates.h"

namespace app {

class Session;

// The open workspace and its subsystems, in the order in which they are constructed. Commands pass on only
// what is needed, so that no subsystem depends on this struct.
struct Services {
    // Checks and opens the workspace first, which may take a while. Throws with the reason if that fails.
    explicit Services(Session& session);

    store::ActiveWork active;
    const std::unique_ptr<store::Workspace> workspace;
    store::Profile profile;
    AppLock app_lock;
    accounts::Accounts accounts;
    providers::SignIns sign_ins;
    store::SearchIndexer search;
    browser::Browsers browsers{profile};
    runs::Queue queue;
    imports::Jobs imports{profile};
    speech::Speech speech;
    promotion::MediaJobRunner media;
    publishing::Publisher publisher;
    connected_accounts::BrowserSignIns browser_sign_ins{profile};
    automation::Runner schedules{profile, queue};
    health::AutomaticBackups backups{*workspace};
    health::PreviewCache backup_previews;
    support::ReportPreview report_preview;
    support::Feedback feedback{profile.folder, net::vendor_url()};
    support::Updates updates = support::app_updates();
    phone::Access phone;
    base::Background background;  // last, since it uses the members above
};

}  // namespace app
