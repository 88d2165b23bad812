#include "promotion/connected_accounts/sign_in.h"

#include <chrono>
#include <condition_variable>
#include <fmt/format.h>
#include <thread>

#include "base/failure.h"
#include "base/guarded.h"
#include "base/ids.h"
#include "base/text.h"
#include "net/server.h"
#include "promotion/connected_accounts/accounts.h"
#include "promotion/connected_accounts/tokens.h"

namespace connected_accounts {

namespace {

using std::chrono::steady_clock;

// Returns 32 random bytes as hexadecimal digits.
std::string new_secret() {
    return base::hex(base::random_bytes(32));
}

std::vector<std::string> values(const net::Fields& fields, std::string_view name) {
    std::vector<std::string> found;
    for (const auto& [given, value] : fields)
        if (given == name) found.push_back(value);
    return found;
}

net::ServerResponse text_response(const char* text) {
    net::ServerResponse answer = net::make_response("text/plain; charset=UTF-8", text);
    answer.headers.emplace_back("Cache-Control", "no-store");
    return answer;
}

Json exchange_code(const App& app, const std::string& code, const std::string& verifier,
                   std::stop_token stop) {
    net::Request request = code_exchange_request(app, code, verifier);
    request.stop = std::move(stop);
    net::Response response;
    try {
        response = net::send(request);
    } catch (const net::HttpFailure& failure) {
        if (failure.reason == net::HttpFailure::too_large) throw Failure{"Authorization response too large"};
        throw Failure{failure.response_started ? "Authorization response interrupted"
                                               : "Authorization exchange unavailable"};
    }
    if (!response.is_success())
        throw Failure{
            fmt::format("Authorization exchange failed (HTTP {}). Check app configuration and permissions.",
                        response.status)};
    auto reply = base::parse_json(response.body);
    if (!reply) throw Failure{"Invalid authorization response"};
    return std::move(*reply);
}

}  // namespace

// One sign-in, from opening the browser until the tokens are saved.
class BrowserSignIns::SignIn {
  public:
    SignIn() {
        const std::vector<net::Route> routes = {
            {"", "/*", [this](const net::ServerRequest& request) { return handle_callback(request); }}};
        base::or_fail(
            "An authorization is already waiting. Complete or cancel it before connecting another account",
            [&] {
                server_.emplace(routes, net::Server::Options{.port = callback_port, .this_user_only = true});
            });
    }

    std::string browser_url(const App& app) const { return sign_in_url(app, state_, verifier_); }

    Json start(const Json& account, const App& app, std::function<void(const Json& reply)> save_reply) {
        {
            const std::lock_guard lock{mutex_};
            record_["accountId"] = base::member(account, "id");
        }
        thread_ = std::jthread{[this, app, save = std::move(save_reply)](const std::stop_token& stop) {
            complete_sign_in(app, save, stop);
            // So that the browser gets the answer.
            std::this_thread::sleep_until(answered_at() + std::chrono::milliseconds{500});
            server_.reset();
        }};
        return status();
    }

    Json status() const {
        const std::lock_guard lock{mutex_};
        return record_;
    }
    bool is_waiting() const { return status()["status"] == "waiting"; }

    Json cancel() {
        const std::lock_guard lock{mutex_};
        if (record_["status"] == "waiting") {
            record_["status"] = "cancelled";
            thread_.request_stop();
        }
        return record_;
    }

  private:
    void complete_sign_in(const App& app, const std::function<void(const Json& reply)>& save_reply,
                          const std::stop_token& stop) {
        try {
            const Json reply = exchange_code(app, wait_for_code(stop), verifier_, stop);
            const std::lock_guard lock{mutex_};  // keeps cancel() out while the tokens are saved
            if (stop.stop_requested()) return;
            save_reply(reply);
            record_["status"] = "connected";
        } catch (const std::exception& failure) {
            const std::lock_guard lock{mutex_};
            if (record_["status"] == "waiting")
                record_.update({{"status", "failed"}, {"error", failure.what()}});
        }
    }

    steady_clock::time_point answered_at() const {
        const std::lock_guard lock{mutex_};
        return answer_time_;
    }

    std::string wait_for_code(const std::stop_token& stop) {
        std::unique_lock lock{mutex_};
        if (!changed_.wait_for(lock, stop, std::chrono::minutes{5},
                               [&]() NEEDS_LOCK(mutex_) { return is_answered_; }))
            throw Failure{"Authorization timed out; try connecting again"};
        if (code_.empty()) throw Failure{"Authorization was declined"};
        return code_;
    }

    // Answers requests to the callback address. Any program on this computer can send one, but only the
    // redirect from the service contains our `state`, and it counts only once.
    net::ServerResponse handle_callback(const net::ServerRequest& request) {
        constexpr std::size_t max_query_length = 8192;
        if (request.method != "GET") return {.status = 405};
        const net::Fields fields = net::decode_fields(request.query);
        const bool is_expected = request.path == callback_path && request.query.size() < max_query_length &&
                                 values(fields, "state") == std::vector{state_};
        const bool is_declined = !values(fields, "error").empty();
        const std::vector<std::string> codes = values(fields, "code");
        if (!is_expected || (!is_declined && (codes.size() != 1 || codes[0].empty()))) return {.status = 400};
        const std::lock_guard lock{mutex_};
        if (is_answered_) return {.status = 400};
        is_answered_ = true;
        if (!is_declined) code_ = codes[0];
        answer_time_ = steady_clock::now();
        changed_.notify_all();
        return text_response(is_declined ? "Authorization was declined. Return to Tavrel."
                                         : "Authorization received. Return to Tavrel to see the result.");
    }

    const std::string state_ = new_secret();
    const std::string verifier_ = new_secret();
    mutable std::mutex mutex_;
    std::condition_variable_any changed_;
    Json record_ GUARDED_BY(mutex_){{"id", base::new_uuid()}, {"status", "waiting"}};
    bool is_answered_ GUARDED_BY(mutex_) = false;
    std::string code_ GUARDED_BY(mutex_);  // empty if the user declined
    steady_clock::time_point answer_time_ GUARDED_BY(mutex_);
    std::optional<net::Server> server_;
    std::jthread thread_;  // last, because it uses the members above
};

BrowserSignIns::BrowserSignIns(store::Profile& profile) : profile_(profile) {}
BrowserSignIns::~BrowserSignIns() = default;

Json BrowserSignIns::connect(std::string_view id) {
    const std::lock_guard lock{mutex_};
    const store::Record before = load_account(*profile_.workspace.lock(), id);
    Json account = *before;
    if (base::text(account, "clientId").empty())
        throw Failure{"Configure the service's application client ID first"};
    const App app = app_of(account);
    auto sign_in = begin();
    // The new revision keeps an earlier sign-in from saving its tokens.
    account.erase("tokens");
    account.update({{"revision", base::new_uuid()}, {"status", "not-connected"}});
    save_record(*profile_.workspace.lock(), store::Table::settings, account);
    try {
        return open_browser(
            std::move(sign_in), account, app,
            [account](store::Connection& db, const Json& reply) { save_tokens(db, account, reply); });
    } catch (const Failure&) {
        save_record(*profile_.workspace.lock(), store::Table::settings, *before);
        throw;
    }
}

Json BrowserSignIns::connect_channel(const Json& channel) {
    const std::lock_guard lock{mutex_};
    const App app = app_of_channel(*profile_.workspace.lock(), channel);
    return open_browser(begin(), channel, app, [channel](store::Connection& db, const Json& reply) {
        save_signed_in_channel(db, channel, reply);
    });
}

Json BrowserSignIns::status(std::string_view id) {
    const std::lock_guard lock{mutex_};
    return find(id).status();
}

Json BrowserSignIns::cancel(std::string_view id) {
    const std::lock_guard lock{mutex_};
    return find(id).cancel();
}

std::unique_ptr<BrowserSignIns::SignIn> BrowserSignIns::begin() {
    if (last_ && !last_->is_waiting()) last_.reset();  // also frees the port
    return std::make_unique<SignIn>();
}

Json BrowserSignIns::open_browser(std::unique_ptr<SignIn> sign_in, const Json& account, const App& app,
                                  SaveTokens save_reply) {
    last_ = std::move(sign_in);
    const Json waiting = last_->start(account, app, [this, save = std::move(save_reply)](const Json& reply) {
        save(*profile_.workspace.lock(), reply);
    });
    try {
        platform::open_url(profile_.desktop, last_->browser_url(app));
    } catch (const Failure&) {
        last_.reset();  // no response will come, and the next sign-in needs the port
        throw;
    }
    return waiting;
}

BrowserSignIns::SignIn& BrowserSignIns::find(std::string_view id) {
    if (!last_ || last_->status()["id"] != id) throw Failure{"Authorization session expired"};
    return *last_;
}

}  // namespace connected_accounts
