#pragma once

#include <future>
#include <map>
#include <memory>
#include <mutex>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

#include "accounts/account_locks.h"
#include "store/profile.h"

namespace providers {

// Signs accounts in through their official programs, which store the credentials. Tavrel opens the page that
// the program names and passes on the code that the user enters.
class SignIns {
  public:
    SignIns(store::Profile& profile, accounts::AccountLocks& locks) : profile_(profile), locks_(locks) {}
    ~SignIns();  // cancels running sign-ins

    // Each returns the current state of the sign-in: {status, method, url, code, error}, and `browserError`
    // if the browser did not open. `status` changes from "starting" through "waiting" and "checking" to
    // "done", "failed" or "cancelled".
    Json start(const std::string& account);  // cancels an earlier one of the account and waits for its end
    Json status(const std::string& account);
    Json open_page(const std::string& account);  // opens the page again
    Json send_code(const std::string& account, std::string_view code);

    void cancel(const std::string& account);  // also while it is being prepared

    // Opens a terminal window in which the user signs in by operating the program. Returns as soon as it is
    // open; the account is busy until it is closed.
    void open_terminal(const std::string& account);

  private:
    struct Session;
    accounts::AccountLocks::Lock lock_account(const std::string& account);
    Json load_account(const std::string& account);
    std::shared_ptr<Session> find(const std::string& account);
    std::shared_ptr<Session> replace_last_session(const std::shared_ptr<Session>& session);
    void start_program(Session& session);
    void run(Session& session);
    void delete_previous_sign_in_data(const std::string& account);
    void process_output(Session& session, const std::string& output);
    void run_in_background(std::function<void()> work);

    store::Profile& profile_;
    accounts::AccountLocks& locks_;
    std::stop_source shutdown_;
    std::mutex mutex_;
    std::map<std::string, std::shared_ptr<Session>> sessions_;  // by account; kept for status() after the end
    std::vector<std::future<void>> running_;
};

}  // namespace providers
