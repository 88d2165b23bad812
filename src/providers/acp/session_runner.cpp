#include <algorithm>
#include <atomic>
#include <condition_variable>
#include <deque>
#include <future>
#include <list>
#include <mutex>
#include <thread>

#include "base/failure.h"
#include "base/guarded.h"
#include "base/localize.h"
#include "base/redact.h"
#include "base/text.h"
#include "platform/file_lock.h"
#include "platform/line_reader.h"
#include "platform/output_tail.h"
#include "platform/servers.h"
#include "providers/acp/acp.h"
#include "providers/acp/session.h"
#include "providers/acp/session_cleanup.h"
#include "providers/activity.h"
#include "providers/agent_input.h"
#include "providers/agent_stream.h"
#include "providers/browser_use.h"
#include "providers/claude/claude.h"
#include "providers/tool_servers.h"
#include "store/task_members.h"
#include "tools/approvals.h"

namespace providers::acp {

namespace {

namespace fs = std::filesystem;
using Clock = std::chrono::steady_clock;
using namespace std::chrono_literals;

constexpr std::size_t max_line_bytes = 8 << 20;
// Even for a changed word, the agent sends the whole file, before and after the change.
constexpr std::size_t max_known_line_bytes = 64 << 20;
constexpr std::size_t max_answer_bytes = 2 << 20;
constexpr std::size_t max_error_bytes = 8192;
constexpr std::size_t max_pending_requests = 100;  // at the same time, since each waits on its own thread
constexpr auto work_timeout = 45min;               // without the time in which the user decides
constexpr auto read_timeout = 15min;
constexpr auto stop_timeout = 3s;
constexpr auto report_timeout = 60s;  // for the agent to report on background work
constexpr auto poll_interval = 50ms;
constexpr auto frame_interval = 30ms;  // the page doesn't draw faster

Json list_servers(const std::vector<ToolServer>& servers) {
    Json list = Json::array();
    for (const ToolServer& server : servers) {
        Json environment = Json::array();
        const Json& given = base::member(server.entry, "env");
        if (given.is_object()) {
            for (const auto& [name, value] : given.items())
                environment.push_back({{"name", name}, {"value", value}});
        }
        list.push_back({{"name", server.name},
                        {"command", base::member(server.entry, "command")},
                        {"args", base::array(server.entry, "args")},
                        {"env", std::move(environment)}});
    }
    return list;
}

Json prompt_of(const std::string& text, const std::vector<std::string>& pictures) {
    Json blocks = Json::array({{{"type", "text"}, {"text", text}}});
    for (const std::string& path : pictures) {
        auto [type, data] = encode_picture(path);
        blocks.push_back({{"type", "image"}, {"mimeType", type}, {"data", std::move(data)}});
    }
    return blocks;
}

// Whether the run uses Gemini CLI, either through its own kind of account or as a program selected by name.
bool is_gemini_run(const AgentRun& agent) {
    return is_gemini_cli(agent.program.method.program) || is_gemini_cli(agent.file);
}

Request request_of(const AgentRun& agent, const platform::Program& program, const AgentInput& input) {
    const Json& task = agent.task();
    std::string text = input.text;
    if (agent.history_scope) {
        text.insert(0,
                    "You can search the user's earlier Tavrel chats with the tavrel_history tools "
                    "(search_history, read_conversation) when the request refers to earlier work.\n\n");
    }
    if (program.folder != agent.folder)
        text += "\n\nYou work in the folder " + agent.folder.string() +
                ". Name its files by their full path, and run commands there.";
    return {.prompt = prompt_of(text, input.pictures),
            .folder = program.folder.string(),
            .servers = list_servers(agent.servers),
            .model = std::string{base::text(task, "model")},
            .effort = std::string{base::text(task, "effort")},
            .permissions = {.rights = agent.rights,
                            .folder = agent.folder,
                            .tools = list_tools(agent.servers, !may_change_files(agent.rights)),
                            .always_allowed = base::texts(task, "alwaysAllow"),
                            .disabled_groups = base::texts(task, store::task::tools_off)},
            .claude_options =
                [&agent, home = home_of(program, platform::claude_home)] {
                    return claude_session_options(agent, home);
                },
            .has_gemini_restrictions = is_gemini_run(agent)};
}

// Sends messages on a separate thread. Otherwise both sides would wait for each other if the agent writes
// output while it reads.
class Outbox {
  public:
    explicit Outbox(platform::Child& program)
        : thread_([this, &program](const std::stop_token& stop) {
              while (const auto line = next(stop)) {
                  if (program.write(*line)) continue;
                  is_broken_ = true;
                  return;
              }
          }) {}
    void send(const Json& message) {
        const std::lock_guard lock{mutex_};
        lines_.push_back(base::serialize_json(message) + "\n");
        changed_.notify_one();
    }
    bool is_broken() const { return is_broken_; }

  private:
    std::optional<std::string> next(const std::stop_token& stop) {
        std::unique_lock lock{mutex_};
        if (!changed_.wait(lock, stop, [&]() NEEDS_LOCK(mutex_) { return !lines_.empty(); }))
            return std::nullopt;
        std::string line = std::move(lines_.front());
        lines_.pop_front();
        return line;
    }

    std::mutex mutex_;
    std::condition_variable_any changed_;
    std::deque<std::string> lines_ GUARDED_BY(mutex_);
    std::atomic<bool> is_broken_ = false;
    std::jthread thread_;  // last, because it uses the members above
};

// Question that waits for the user, while the agent may go on with other things.
struct PendingRequest {
    PermissionRequest permission_request;
    std::future<bool> answer;
};

class SessionRunner {
  public:
    SessionRunner(AgentRun& agent, const platform::Program& program, const AgentInput& input)
        : agent_(agent),
          run_(agent.run),
          session_(request_of(agent, program, input)),
          environment_(*program.environment),
          program_(program),
          errors_(program_.errors(), max_error_bytes),
          outbox_(program_) {}
    ~SessionRunner() {
        is_over_ = true;  // stops waiting for the user's answers
        program_.stop();
    }

    Turn run() {
        outbox_.send(session_.begin());
        try {
            read();
        } catch (const Failure&) {
            save_results();
            throw;
        }
        save_results();
        return finish();
    }

  private:
    void read() {
        platform::LineReader lines{program_.output(), max_known_line_bytes};
        std::string_view line;
        while (true) {
            enforce_time_limits();
            // After passing on the stop, keeps reading: the agent may still report how it has ended.
            const auto stop = stopped_at_ ? std::stop_token{} : run_.stop();
            switch (lines.next(line, poll_interval, stop)) {
                case platform::LineReader::line:
                    if (line.size() > max_line_bytes && !session_.may_send_long_lines())
                        throw Failure{"The agent sent too much at once"};
                    if (const auto message = base::parse_json(line); message && message->is_object())
                        apply_effects(session_.receive(*message));
                    break;
                case platform::LineReader::timed_out:
                    program_.wait_for({});  // if only its keeper has died, this stops the rest
                    break;
                case platform::LineReader::end:
                    if (answered_at_) return;
                    throw_exit_reason();
                case platform::LineReader::too_long:
                    throw Failure{"The agent sent too much at once"};
                case platform::LineReader::stopped:
                    if (answered_at_) return;
                    stop_agent();
                    break;
            }
            if (answered_at_ && !has_background_work()) return;
            forward_answers();
            flush_text(false);
        }
    }

    // Whether to keep the agent running after its answer: its background commands would end with it. When
    // they are done, the agent reports on them.
    bool has_background_work() {
        const auto now = Clock::now();
        std::erase_if(background_,
                      [](const BackgroundCommand& one) { return !platform::is_being_written(one.output); });
        if (!pending_.empty()) return true;
        if (background_.empty()) {
            const Clock::duration timeout =
                last_activity_at_ > background_seen_at_ ? background_timeout.load() : report_timeout;
            return background_seen_at_ > *answered_at_ &&
                   now - std::max(background_seen_at_, last_activity_at_) < timeout;
        }
        std::vector<std::string> commands;
        for (const BackgroundCommand& one : background_)
            commands.push_back(one.command);
        if (background_seen_at_ == Clock::time_point{})
            run_.add_activity({activity("background", base::join(commands, ", "))});
        background_seen_at_ = now;
        const bool are_servers = only_servers_remain();
        if (!are_servers && now - *answered_at_ < background_timeout.load()) return true;
        run_.task()[are_servers ? "leftServers" : "leftRunning"] = std::move(commands);
        return false;
    }

    // Whether all background commands are servers, so that waiting for them is useless. Checks only once a
    // second, and not before server_grace_period has passed.
    bool only_servers_remain() {
        const auto now = Clock::now();
        if (now - std::max(*answered_at_, last_activity_at_) < server_grace_period.load() ||
            now - servers_checked_at_ < 1s)
            return false;
        servers_checked_at_ = now;
        const auto servers = platform::outputs_of_servers(program_.id());
        return std::ranges::all_of(background_, [&](const BackgroundCommand& one) {
            std::error_code error;
            return servers.contains(fs::weakly_canonical(one.output, error));
        });
    }

    void stop_agent() {
        const auto message = session_.stop();
        if (!message) throw Failure{"Run cancelled"};
        outbox_.send(*message);
        stopped_at_ = Clock::now();
        for (const PendingRequest& pending : pending_)
            outbox_.send(session_.answer(pending.permission_request, false));
        abandoned_.splice(abandoned_.end(), pending_);  // their threads end because of `is_over_`
        is_over_ = true;
    }

    // Enforces the time limits. The time in which the user decides doesn't count.
    void enforce_time_limits() {
        const auto now = Clock::now();
        if (pending_.empty()) elapsed_ += now - time_checked_at_;
        time_checked_at_ = now;
        if (stopped_at_ && now - *stopped_at_ > stop_timeout) throw Failure{"Run cancelled"};
        if (!session_.is_open() && elapsed_ > initialize_timeout.load()) throw Failure{no_response};
        if (!answered_at_ && elapsed_ > (may_change_files(agent_.rights) ? work_timeout : read_timeout))
            throw Failure{"The agent did not finish in time"};
        if (outbox_.is_broken()) throw Failure{"The agent stopped reading"};
    }

    void apply_effects(MessageEffects effects) {
        if (!is_cleanup_scheduled_ && !session_.id().empty()) {
            schedule_session_cleanup(run_, session_.program(), environment_, session_.id());
            is_cleanup_scheduled_ = true;
        }
        for (const Json& reply : effects.replies)
            outbox_.send(reply);
        if (!effects.text.empty() || !effects.activity.empty()) last_activity_at_ = Clock::now();
        if (!effects.activity.empty() || effects.tool_result || effects.plan) is_unsaved_ = true;
        pending_text_ += effects.text;
        if (run_.answer().size() + pending_text_.size() > max_answer_bytes)
            throw Failure{"Provider response exceeded limit"};
        if (!effects.activity.empty() || effects.plan || effects.is_over) flush_text(true);
        browser_.add(effects.activity);
        run_.add_activity(effects.activity);
        if (effects.tool_result) run_.add_tool_result(*effects.tool_result);
        if (effects.plan) {
            run_.task()["plan"] = std::move(*effects.plan);
            run_.emit({{"plan", run_.task()["plan"]}});
        }
        if (effects.permission_request) request_approval(std::move(*effects.permission_request));
        if (effects.background) background_.push_back(std::move(*effects.background));
        if (effects.is_over) answered_at_ = Clock::now();
    }

    // Adds new text to the answer. Agents send pieces of a few letters, so they are collected for the page
    // unless `immediately`.
    void flush_text(bool immediately) {
        const auto now = Clock::now();
        if (!pending_text_.empty() && (immediately || now - shown_at_ > frame_interval)) {
            run_.add_answer(pending_text_);
            pending_text_.clear();
            shown_at_ = now;
            is_unsaved_ = true;
        }
        if (!is_unsaved_ || !run_.is_save_due()) return;
        run_.save_if_due();
        is_unsaved_ = false;
    }

    void request_approval(PermissionRequest permission_request) {
        if (pending_.size() == max_pending_requests) throw Failure{"The agent sent too much at once"};
        auto answer = std::async(std::launch::async, [this, request = permission_request.approval_request] {
            const fs::path folder = tools::approval_folder(agent_.profile_folder(), run_.id());
            const Json decision =
                tools::ask_for_approval(folder, request, [this] { return is_over_.load(); });
            return base::text_equals(decision, "behavior", "allow");
        });
        pending_.push_back({std::move(permission_request), std::move(answer)});
    }

    void forward_answers() {
        for (auto at = pending_.begin(); at != pending_.end();) {
            if (at->answer.wait_for(0s) != std::future_status::ready) {
                ++at;
                continue;
            }
            outbox_.send(session_.answer(at->permission_request, at->answer.get()));
            at = pending_.erase(at);
        }
    }

    void save_results() {
        flush_text(true);
        if (!session_.usage().is_null()) run_.task()["usage"] = session_.usage();
        agent_.session.id = session_.id();
        const std::string_view last = base::trim(session_.last_text());
        if (!last.empty()) run_.task()[store::task::last_answer] = last;
    }

    // Fails with the reason for the program's end, which is often the last line of its error output. If it
    // has crashed, useless lines may follow, so lines with "Error" are preferred.
    [[noreturn]] void throw_exit_reason() {
        program_.stop();
        const std::string output = errors_.wait();
        std::string_view last;
        for (const std::string_view line : base::lines(output)) {
            const bool is_error = line.find("Error") != std::string_view::npos;
            const bool was_error = last.find("Error") != std::string_view::npos;
            if (!base::trim(line).empty() && (is_error || !was_error)) last = line;
        }
        const std::string reason = base::redacted_summary(last);
        if (reason.empty()) throw Failure{"The agent program ended before it answered"};
        throw Failure{"The agent program ended before it answered (" + reason + ")"};
    }

    Turn finish() {
        check_limit();
        if (base::trim(run_.answer()).empty()) {
            const std::string_view language = base::text(run_.task(), "language", "en");
            run_.add_answer(base::localize_text(language, "agent-heard-no"));
        }
        return {run_.answer(), session_.usage()};
    }

    // Fails if a short answer is only a notice about the usage limit. Some programs send it in place of an
    // answer and end normally.
    void check_limit() const {
        constexpr std::size_t max_notice_length = 400;
        const std::string_view answer = base::trim(run_.answer());
        if (answer.size() >= max_notice_length || base::lines(answer).size() > 3) return;
        if (!is_limit_message(answer)) return;
        const std::string notice = base::replace_all(std::string{answer}, "\u26a0\ufe0f", "");
        throw Failure{"The account hit its usage limit: " +
                          std::string{base::trim(base::replace_all(notice, "\u26a0", ""))},
                      limit_reached};
    }

    AgentRun& agent_;
    Run& run_;
    Session session_;
    const platform::Environment environment_;
    platform::Child program_;
    platform::OutputTail errors_;
    Outbox outbox_;

    BrowserUse browser_{run_};
    std::string pending_text_;  // text not shown yet
    Clock::time_point shown_at_{};
    Clock::time_point time_checked_at_ = Clock::now();
    Clock::duration elapsed_{};
    std::optional<Clock::time_point> stopped_at_;
    std::optional<Clock::time_point> answered_at_;
    std::vector<BackgroundCommand> background_;
    Clock::time_point background_seen_at_{};  // when a background command was last running
    Clock::time_point last_activity_at_{};    // when the agent last wrote or did something
    Clock::time_point servers_checked_at_{};  // last check for servers
    bool is_cleanup_scheduled_ = false;
    bool is_unsaved_ = false;
    std::atomic<bool> is_over_ = false;
    std::list<PendingRequest> pending_, abandoned_;
};

}  // namespace

Turn run_session(AgentRun& agent, const platform::Program& program, const AgentInput& input) {
    const std::string name = fs::path{program.arguments.front()}.filename();
    return base::or_fail(("Cannot start " + name).c_str(),
                         [&] { return std::make_unique<SessionRunner>(agent, program, input); })
        ->run();
}

}  // namespace providers::acp
