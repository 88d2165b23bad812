#pragma once

#include <functional>
#include <memory>
#include <mutex>

#include "base/guarded.h"
#include "promotion/connected_accounts/services.h"
#include "store/profile.h"

namespace connected_accounts {

// Signs the user in to services in the browser, one at a time and within five minutes. The page follows the
// progress with status().
class BrowserSignIns {
  public:
    explicit BrowserSignIns(store::Profile& profile);
    ~BrowserSignIns();

    // Both return {id, status: "waiting", accountId}. They fail while another sign-in is waiting, also in
    // another instance of Tavrel.
    Json connect(std::string_view account);
    Json connect_channel(const Json& channel);  // as sent by the page; saved after the sign-in

    Json status(std::string_view id);  // later "connected", "cancelled", or "failed" with an `error`
    Json cancel(std::string_view id);

  private:
    class SignIn;
    using SaveTokens = std::function<void(store::Connection& db, const Json& reply)>;

    std::unique_ptr<SignIn> begin() NEEDS_LOCK(mutex_);
    Json open_browser(std::unique_ptr<SignIn> sign_in, const Json& account, const App& app,
                      SaveTokens save_reply) NEEDS_LOCK(mutex_);
    SignIn& find(std::string_view id) NEEDS_LOCK(mutex_);

    store::Profile& profile_;
    std::mutex mutex_;
    std::unique_ptr<SignIn> last_ GUARDED_BY(mutex_);
};

}  // namespace connected_accounts
