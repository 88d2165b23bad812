#include "providers/sign_in.h"

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <poll.h>
#include <unistd.h>

#include "accounts/record.h"
#include "base/combined_stop.h"
#include "base/failure.h"
#include "base/running_task.h"
#include "base/text.h"
#include "platform/deadline.h"
#include "platform/opener.h"
#include "providers/agent_process.h"
#include "providers/agent_programs.h"
#include "providers/antigravity.h"
#include "providers/sign_in_output.h"
#include "store/records.h"

namespace providers {

namespace {

using Clock = std::chrono::steady_clock;
using namespace std::chrono_literals;

constexpr auto sign_in_timeout = 20min;
constexpr auto code_check_timeout = 90s;
constexpr auto quiet_period = 300ms;  // without output for this long, the text is complete

constexpr const char* refused_code = "The sign-in no longer accepts the code; start it again";

void append(platform::Program& program, const std::vector<std::string>& arguments) {
    program.arguments.insert(program.arguments.end(), arguments.begin(), arguments.end());
}

// Returns the program for a terminal window in which the user signs in. Paths are passed as arguments, so
// that the shell doesn't interpret their special characters.
platform::Program terminal_sign_in(store::Profile& profile, const Json& account) {
    static constexpr const char* steps =
        "\"$0\" \"$1\" \"$2\"; echo; echo '---- Current sign-in status ----'; \"$0\" \"$3\" \"$4\"; echo; "
        "echo 'Press Enter to close this window.'; echo 'Return to Tavrel and press Check connection.'; read "
        "-r _";
    static constexpr const char* interactive =
        "echo \"$1\"; echo; \"$0\"; echo; echo 'Press Enter to close this window.'; echo 'Return to Tavrel "
        "and press Check connection.'; read -r _";
    static constexpr const char* antigravity =
        "echo 'Sign in with Google: open the link, sign in, paste the code here.'; \"$0\" acp --login; echo; "
        "echo 'Press Enter to close this window, then press Connect and try in Tavrel.'; read -r _";
    const auto in_shell = [](platform::Program program, const char* script) {
        program.arguments.insert(program.arguments.begin(), {"/bin/sh", "-c", script});
        return program;
    };
    if (accounts::is_antigravity_account(account)) return in_shell(antigravity_program(), antigravity);
    const AgentProgram* const agent = find_agent_program(base::text(account, "method"));
    if (!agent) throw Failure{"This account has no CLI sign-in"};
    platform::Program program = prepare_program(profile, account);
    if (agent->sign_in.empty()) {
        program.arguments.emplace_back(agent->sign_in_hint);
        return in_shell(std::move(program), interactive);
    }
    append(program, agent->sign_in);
    append(program, agent->status);
    return in_shell(std::move(program), steps);
}

std::string validate_code(std::string_view pasted) {
    const std::string_view code = base::trim(pasted);
    const auto is_digit = [](char c) { return c >= '0' && c <= '9'; };
    if (!code.empty() && code.size() <= 12 && std::ranges::all_of(code, is_digit))
        throw Failure{
            "This is an email verification code. Enter it on the original browser sign-in page, finish "
            "authorization, then paste the long authorization code here."};
    const auto fits = [&](char c) {
        return is_digit(c) || ((c | 0x20) >= 'a' && (c | 0x20) <= 'z') ||
               std::string_view{"#+-./=_~"}.find(c) != std::string_view::npos;
    };
    if (code.size() < 20 || code.size() > 600 || !std::ranges::all_of(code, fits))
        throw Failure{
            "Paste the final authorization code from the browser, not an email code or a web address."};
    return std::string{code};
}

// One of the program's two output streams. They are read separately, because an address never continues from
// one in the other.
class Stream {
  public:
    explicit Stream(int descriptor) : descriptor_(descriptor) {}
    int descriptor() const { return descriptor_; }  // -1 after its end

    void read() {
        char bytes[4096];
        const ssize_t count = ::read(descriptor_, bytes, sizeof bytes);
        if (count < 0 && (errno == EINTR || errno == EAGAIN)) return;
        if (count <= 0) {
            descriptor_ = -1;
            return;
        }
        constexpr std::size_t max_bytes = 8192;
        size_ += static_cast<std::size_t>(count);
        text_.append(bytes, static_cast<std::size_t>(count));
        if (text_.size() > max_bytes) text_.erase(0, text_.size() - max_bytes);
    }

    std::string text(bool may_continue = false) const {
        return readable_output(text_, may_continue && descriptor_ >= 0);
    }

    std::size_t size() const { return size_; }  // bytes received in total
    std::string text_after(std::size_t size) const {
        return readable_output(base::last_bytes(text_, size_ - size), false);
    }

  private:
    int descriptor_;
    std::size_t size_ = 0;
    std::string text_;
};

}  // namespace

struct SignIns::Session {
    const std::string account;
    const AgentProgram* agent = nullptr;  // set before the program starts
    std::stop_source stop;
    accounts::AccountLocks::Lock account_lock;
    std::mutex mutex;
    std::shared_ptr<platform::Child> program;  // null after its end
    std::optional<Clock::time_point> code_sent;
    Json status = {
        {"status", "starting"}, {"method", nullptr}, {"url", nullptr}, {"code", nullptr}, {"error", nullptr}};
    bool is_over = false;

    Json current_status() {
        const std::lock_guard lock{mutex};
        return status;
    }
    bool is_code_check_overdue() {
        const std::lock_guard lock{mutex};
        return code_sent && Clock::now() - *code_sent >= code_check_timeout;
    }
    void set(const char* member, const Json& value) {
        const std::lock_guard lock{mutex};
        status[member] = value;
    }
    bool is_checking() {
        const std::lock_guard lock{mutex};
        return code_sent.has_value();
    }
    void request_new_code(const std::string& reason) {
        const std::lock_guard lock{mutex};
        status["status"] = "waiting";
        status["error"] = reason;
        code_sent.reset();
    }
    // Ends the session. Releases the account before the new status is visible, so that the caller can use it
    // at once.
    void end(const char* final_status, const Json& error = nullptr) {
        const std::lock_guard lock{mutex};
        status["status"] = final_status;
        status["error"] = error;
        program = nullptr;
        account_lock = {};
        is_over = true;
    }
    bool has_ended() {
        const std::lock_guard lock{mutex};
        return is_over;
    }
};

SignIns::~SignIns() {
    shutdown_.request_stop();
    const std::lock_guard lock{mutex_};
    for (const auto& [account, session] : sessions_)
        session->stop.request_stop();
}

accounts::AccountLocks::Lock SignIns::lock_account(const std::string& account) {
    auto account_lock = locks_.try_lock(account);
    if (!account_lock) throw Failure{"This account is busy; wait for its current check or sign-in to finish"};
    return account_lock;
}

Json SignIns::load_account(const std::string& account) {
    const store::Record found =
        store::load_record_strict(*profile_.workspace.lock(), store::Table::accounts, account);
    if (!found) throw Failure{"Account not found"};
    return *found;
}

std::shared_ptr<SignIns::Session> SignIns::find(const std::string& account) {
    const std::lock_guard lock{mutex_};
    const auto found = sessions_.find(account);
    if (found == sessions_.end() || found->second->stop.stop_requested())
        throw Failure{"No sign-in is running for this account"};
    return found->second;
}

void SignIns::run_in_background(std::function<void()> work) {
    const std::lock_guard lock{mutex_};
    std::erase_if(running_, [](const auto& each) { return each.wait_for(0s) == std::future_status::ready; });
    running_.push_back(std::async(std::launch::async, [work = std::move(work)] {
        const base::RunningTask entry{"a sign-in"};
        work();
    }));
}

// Replaces and cancels the account's last session. Returns that one if it is still ending, otherwise null.
std::shared_ptr<SignIns::Session> SignIns::replace_last_session(const std::shared_ptr<Session>& session) {
    const std::lock_guard lock{mutex_};
    const std::shared_ptr<Session> last = std::exchange(sessions_[session->account], session);
    if (!last || last->has_ended()) return nullptr;
    last->stop.request_stop();
    return last;
}

Json SignIns::start(const std::string& id) {
    // Registered before the preparation, so that cancel() finds it.
    const auto session = std::make_shared<Session>(id);
    const bool replaces_session = replace_last_session(session) != nullptr;
    try {
        session->account_lock = replaces_session ? locks_.lock(id) : lock_account(id);
        start_program(*session);
    } catch (...) {
        session->end("failed");
        const std::lock_guard lock{mutex_};
        if (const auto found = sessions_.find(id); found != sessions_.end() && found->second == session)
            sessions_.erase(found);
        throw;
    }
    if (session->program)
        run_in_background([this, session] { run(*session); });
    else
        session->end("cancelled");
    return session->current_status();
}

void SignIns::start_program(Session& session) {
    const Json account = load_account(session.account);
    session.agent = find_agent_program(base::text(account, "method"));
    if (!session.agent || session.agent->sign_in.empty())
        throw Failure{"This account signs in through its own window"};
    platform::Program program = prepare_program(profile_, account);
    append(program, session.agent->sign_in);
    program.folder = profile_.folder;
    // Not an existing program, so that the page opens only once.
    (*program.environment)["BROWSER"] = "tavrel-opens-the-sign-in-page";

    const std::lock_guard lock{session.mutex};
    session.status["method"] = session.agent->method.name;
    if (session.stop.stop_requested()) return;  // not started, since some programs begin by signing out
    session.program = base::or_fail("The official sign-in could not start",
                                    [&] { return std::make_shared<platform::Child>(program); });
}

void SignIns::run(Session& session) {
    const std::shared_ptr<platform::Child> program = session.program;
    const base::CombinedStop ending{session.stop.get_token(), session.account_lock.stop()};
    const platform::StopDescriptor stop{ending.token()};
    const platform::Deadline deadline{sign_in_timeout};
    Stream output{program->output()};
    Stream errors{program->errors()};
    std::size_t errors_before_code = 0;
    for (;;) {
        pollfd events[] = {{output.descriptor(), POLLIN, 0},
                           {errors.descriptor(), POLLIN, 0},
                           {stop.get(), POLLIN, 0},
                           {program->end(), POLLIN, 0}};
        const bool is_quiet = ::poll(events, 4, quiet_period.count()) == 0;
        if (events[2].revents) {
            program->stop();
            return session.end("cancelled");
        }
        if (deadline.passed() || session.is_code_check_overdue()) {
            program->stop();
            return session.end(
                "failed",
                "Sign-in timed out. Start again and paste the final authorization code, not the email "
                "verification code.");
        }
        if (events[0].revents) output.read();
        if (events[1].revents) errors.read();
        process_output(session, output.text(!is_quiet) + errors.text(!is_quiet));
        // After a wrong code the program doesn't end: it prints the reason and waits for another one.
        if (!session.is_checking()) {
            errors_before_code = errors.size();
        } else if (is_quiet && errors.size() > errors_before_code) {
            session.request_new_code(sign_in_failure(errors.text_after(errors_before_code)));
        }
        if (events[3].revents && !events[0].revents && !events[1].revents) break;
    }
    if (program->wait() == 0) {
        delete_previous_sign_in_data(session.account);
        return session.end("done");
    }
    session.end("failed", sign_in_failure(output.text() + errors.text()));
}

// Removes what was known from the previous sign-in, which may have been to another account of the service.
void SignIns::delete_previous_sign_in_data(const std::string& id) {
    try {
        const auto db = profile_.workspace.lock();
        accounts::delete_observation(*db, {{"id", id}});
        const store::Record stored = store::load_record(*db, store::Table::accounts, id);
        if (!stored || base::member(*stored, "duplicateOf").is_null()) return;
        Json account = *stored;
        account["duplicateOf"] = nullptr;
        store::save_record(*db, store::Table::accounts, account);
    } catch (const Failure&) {
        // Ignored: the next refresh replaces the data.
    }
}

void SignIns::process_output(Session& session, const std::string& output) {
    const Json known = session.current_status();
    if (known["code"].is_null() && session.agent->method.signin != "code") {
        if (const auto code = find_device_code(output)) session.set("code", *code);
    }
    if (!known["url"].is_null()) return;
    const std::optional<std::string> page = find_sign_in_page(output);
    if (!page) return;
    session.set("url", *page);
    session.set("status", "waiting");
    try {
        platform::open_url(profile_.desktop, *page);
    } catch (const Failure& failure) {
        session.set("browserError", failure.what());  // the page can still be opened by hand
    }
}

Json SignIns::status(const std::string& account) {
    return find(account)->current_status();
}

Json SignIns::open_page(const std::string& account) {
    const std::shared_ptr<Session> session = find(account);
    const Json page = session->current_status()["url"];
    if (!page.is_string()) throw Failure{"The sign-in address is not ready yet"};
    platform::open_url(profile_.desktop, page);
    return session->current_status();
}

Json SignIns::send_code(const std::string& account, std::string_view pasted) {
    const std::string code = validate_code(pasted);
    const std::shared_ptr<Session> session = find(account);
    std::shared_ptr<platform::Child> program;
    {
        const std::lock_guard lock{session->mutex};
        if (session->status["status"] != "waiting" || !session->program ||
            session->agent->method.signin != "code")
            throw Failure{"This sign-in is not waiting for an authorization code"};
        program = session->program;
        session->code_sent = Clock::now();
        session->status["status"] = "checking";
        session->status["error"] = nullptr;
    }
    if (!program->write(code + "\n")) {
        const std::lock_guard lock{session->mutex};
        if (!session->program) throw Failure{"This sign-in already ended; start it again"};
        session->status["status"] = "failed";
        session->status["error"] = refused_code;
        throw Failure{refused_code};
    }
    return session->current_status();
}

void SignIns::cancel(const std::string& account) {
    const std::lock_guard lock{mutex_};
    const auto found = sessions_.find(account);
    if (found != sessions_.end()) found->second->stop.request_stop();
}

void SignIns::open_terminal(const std::string& id) {
    auto account_lock = std::make_shared<accounts::AccountLocks::Lock>(lock_account(id));
    const Json account = load_account(id);
    const platform::Program program = terminal_sign_in(profile_, account);
    const char* const error_message = accounts::is_antigravity_account(account)
                                          ? "Cannot open Antigravity CLI sign-in"
                                          : "Cannot open official CLI sign-in";
    const auto closed = std::make_shared<std::future<int>>(
        platform::open_in_terminal(program, error_message, account_lock->stop()));
    run_in_background([this, account_lock, closed] {
        const auto held = std::move(*account_lock);
        while (!shutdown_.stop_requested() && closed->wait_for(quiet_period) != std::future_status::ready)
            continue;
    });
}

}  // namespace providers
