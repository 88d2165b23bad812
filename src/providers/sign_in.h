#pragma once

#include <future>
#include <map>
#include <memory>
#include <mutex>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

#include "accounts/busy.h"
#include "store/profile.h"

namespace providers {

// Accounts are signed in by their official programs, which keep the credentials. Tavrel opens the page that
// such a program names and hands it the code that the person brings back.
class SignIns {
  public:
    SignIns(store::Profile& profile, accounts::BusyAccounts& busy) : profile_(profile), busy_(busy) {}
    ~SignIns();  // ends those that run

    // Each gives the sign-in as it is then: {status, method, url, code, error}, and `browserError` when the
    // browser did not open. `status` goes from "starting" over "waiting" and "checking" to "done", "failed"
    // or "cancelled".
    Json start(const std::string& account);  // ends an earlier one of the account, and waits for that
    Json status(const std::string& account);
    Json open_page(const std::string& account);  // once more
    Json send_code(const std::string& account, std::string_view code);

    void cancel(const std::string& account);  // also one that is only being prepared

    // The same in a terminal window, where the person talks to the program. Returns as soon as it is open;
    // the account is busy until it is closed.
    void open_terminal(const std::string& account);

  private:
    struct Session;
    accounts::BusyAccounts::Permit try_take(const std::string& account);
    Json load_account(const std::string& account);
    std::shared_ptr<Session> find(const std::string& account);
    std::shared_ptr<Session> put_in_place_of_last(const std::shared_ptr<Session>& session);
    void start_program(Session& session);
    void run(Session& session);
    void forget_last_one(const std::string& account);
    void look_for_page(Session& session, const std::string& output);
    void go_on(std::function<void()> work);

    store::Profile& profile_;
    accounts::BusyAccounts& busy_;
    std::stop_source ending_;
    std::mutex mutex_;
    std::map<std::string, std::shared_ptr<Session>> sessions_;  // with the last one's outcome
    std::vector<std::future<void>> running_;
};

}  // namespace providers
