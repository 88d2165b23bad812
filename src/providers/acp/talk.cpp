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
#include "providers/acp/kept_talks.h"
#include "providers/acp/session.h"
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

constexpr std::size_t longest_line = 8 << 20;
// Even for a changed word, the agent sends the whole file, before and after the change.
constexpr std::size_t longest_known_line = 64 << 20;
constexpr std::size_t longest_answer = 2 << 20;
constexpr std::size_t most_errors = 8192;
constexpr std::size_t most_questions = 100;  // at the same time, since each waits on its own thread
constexpr auto longest_work = 45min;         // without the time in which the user decides
constexpr auto longest_look = 15min;
constexpr auto patience_after_stop = 3s;
constexpr auto time_to_tell = 60s;  // for the agent to report on background work
constexpr auto between_looks = 50ms;
constexpr auto between_pictures = 30ms;  // the page doesn't draw faster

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
    return starts_gemini(agent.program.method.program) || starts_gemini(agent.file);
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
            .limits = {.rights = agent.rights,
                       .folder = agent.folder,
                       .tools = list_tools(agent.servers, !may_change_files(agent.rights)),
                       .always = base::texts(task, "alwaysAllow"),
                       .off = base::texts(task, store::task::tools_off)},
            .claude =
                [&agent, home = home_of(program, platform::claude_home)] {
                    return claude_session_options(agent, home);
                },
            .is_prepared_as_gemini = is_gemini_run(agent)};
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
        const std::lock_guard held{mutex_};
        lines_.push_back(base::write_json(message) + "\n");
        changed_.notify_one();
    }
    bool is_broken() const { return is_broken_; }

  private:
    std::optional<std::string> next(const std::stop_token& stop) {
        std::unique_lock held{mutex_};
        if (!changed_.wait(held, stop, [&]() NEEDS_LOCK(mutex_) { return !lines_.empty(); }))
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
struct Waiting {
    Question question;
    std::future<bool> answer;
};

class Talk {
  public:
    Talk(AgentRun& agent, const platform::Program& program, const AgentInput& input)
        : agent_(agent),
          run_(agent.run),
          session_(request_of(agent, program, input)),
          environment_(*program.environment),
          program_(program),
          errors_(program_.errors(), most_errors),
          outbox_(program_) {}
    ~Talk() {
        is_over_ = true;  // stops waiting for the user's answers
        program_.stop();
    }

    Turn follow() {
        outbox_.send(session_.begin());
        try {
            read();
        } catch (const Failure&) {
            note();
            throw;
        }
        note();
        return finish();
    }

  private:
    void read() {
        platform::LineReader lines{program_.output(), longest_known_line};
        std::string_view line;
        while (true) {
            keep_time();
            // After passing on the stop, keeps reading: the agent may still report how it has ended.
            const auto stop = stopped_at_ ? std::stop_token{} : run_.stop();
            switch (lines.next(line, between_looks, stop)) {
                case platform::LineReader::line:
                    if (line.size() > longest_line && !session_.has_unusual_lines())
                        throw Failure{"The agent sent too much at once"};
                    if (const auto message = base::read_json(line); message && message->is_object())
                        take(session_.hear(*message));
                    break;
                case platform::LineReader::timed_out:
                    program_.wait_for({});  // if only its keeper has died, this stops the rest
                    break;
                case platform::LineReader::end:
                    if (answered_at_) return;
                    tell_end();
                case platform::LineReader::too_long:
                    throw Failure{"The agent sent too much at once"};
                case platform::LineReader::stopped:
                    if (answered_at_) return;
                    stop_agent();
                    break;
            }
            if (answered_at_ && !goes_on()) return;
            pass_on_answers();
            show_text(false);
        }
    }

    // Whether to keep the agent running after its answer: its background commands would end with it. When
    // they are done, the agent reports on them.
    bool goes_on() {
        const auto now = Clock::now();
        std::erase_if(background_,
                      [](const Background& one) { return !platform::is_being_written(one.output); });
        if (!waiting_.empty()) return true;
        if (background_.empty()) {
            const Clock::duration patience = told_at_ > worked_at_ ? longest_background.load() : time_to_tell;
            return worked_at_ > *answered_at_ && now - std::max(worked_at_, told_at_) < patience;
        }
        std::vector<std::string> left;
        for (const Background& one : background_)
            left.push_back(one.command);
        if (worked_at_ == Clock::time_point{})
            run_.add_activity({activity("background", base::join(left, ", "))});
        worked_at_ = now;
        const bool are_servers = left_only_servers();
        if (!are_servers && now - *answered_at_ < longest_background.load()) return true;
        run_.task()[are_servers ? "leftServers" : "leftRunning"] = std::move(left);
        return false;
    }

    // Whether all background commands are servers, so that waiting for them is useless. Checks only once a
    // second, and not before patience_with_servers has passed.
    bool left_only_servers() {
        const auto now = Clock::now();
        if (now - std::max(*answered_at_, told_at_) < patience_with_servers.load() || now - searched_at_ < 1s)
            return false;
        searched_at_ = now;
        const auto servers = platform::outputs_of_servers(program_.id());
        return std::ranges::all_of(background_, [&](const Background& one) {
            std::error_code error;
            return servers.contains(fs::weakly_canonical(one.output, error));
        });
    }

    void stop_agent() {
        const auto message = session_.stop();
        if (!message) throw Failure{"Run cancelled"};
        outbox_.send(*message);
        stopped_at_ = Clock::now();
        for (const Waiting& waiting : waiting_)
            outbox_.send(session_.answer(waiting.question, false));
        left_.splice(left_.end(), waiting_);  // their threads end because of `is_over_`
        is_over_ = true;
    }

    // Enforces the time limits. The time in which the user decides doesn't count.
    void keep_time() {
        const auto now = Clock::now();
        if (waiting_.empty()) spent_ += now - looked_at_;
        looked_at_ = now;
        if (stopped_at_ && now - *stopped_at_ > patience_after_stop) throw Failure{"Run cancelled"};
        if (!session_.is_open() && spent_ > time_to_open.load()) throw Failure{silent};
        if (!answered_at_ && spent_ > (may_change_files(agent_.rights) ? longest_work : longest_look))
            throw Failure{"The agent did not finish in time"};
        if (outbox_.is_broken()) throw Failure{"The agent stopped reading"};
    }

    void take(Heard heard) {
        if (!is_noted_ && !session_.id().empty()) {
            forget_talk_later(run_, session_.program(), environment_, session_.id());
            is_noted_ = true;
        }
        for (const Json& reply : heard.replies)
            outbox_.send(reply);
        if (!heard.text.empty() || !heard.activity.empty()) told_at_ = Clock::now();
        if (!heard.activity.empty() || heard.printed || heard.plan) is_unsaved_ = true;
        growing_ += heard.text;
        if (run_.answer().size() + growing_.size() > longest_answer)
            throw Failure{"Provider response exceeded limit"};
        if (!heard.activity.empty() || heard.plan || heard.is_over) show_text(true);
        browser_.add(heard.activity);
        run_.add_activity(heard.activity);
        if (heard.printed) run_.add_printed(*heard.printed);
        if (heard.plan) {
            run_.task()["plan"] = std::move(*heard.plan);
            run_.emit({{"plan", run_.task()["plan"]}});
        }
        if (heard.question) ask(std::move(*heard.question));
        if (heard.background) background_.push_back(std::move(*heard.background));
        if (heard.is_over) answered_at_ = Clock::now();
    }

    // Adds new text to the answer. Agents send pieces of a few letters, so they are collected for the page
    // unless `at_once`.
    void show_text(bool at_once) {
        const auto now = Clock::now();
        if (!growing_.empty() && (at_once || now - shown_at_ > between_pictures)) {
            run_.add_answer(growing_);
            growing_.clear();
            shown_at_ = now;
            is_unsaved_ = true;
        }
        if (!is_unsaved_ || !run_.is_save_due()) return;
        run_.save_soon();
        is_unsaved_ = false;
    }

    void ask(Question question) {
        if (waiting_.size() == most_questions) throw Failure{"The agent sent too much at once"};
        auto answer = std::async(std::launch::async, [this, wish = question.wish] {
            const fs::path folder = tools::approval_folder(agent_.profile_folder(), run_.id());
            const Json told = tools::ask_for_approval(folder, wish, [this] { return is_over_.load(); });
            return base::is_text(told, "behavior", "allow");
        });
        waiting_.push_back({std::move(question), std::move(answer)});
    }

    void pass_on_answers() {
        for (auto at = waiting_.begin(); at != waiting_.end();) {
            if (at->answer.wait_for(0s) != std::future_status::ready) {
                ++at;
                continue;
            }
            outbox_.send(session_.answer(at->question, at->answer.get()));
            at = waiting_.erase(at);
        }
    }

    void note() {
        show_text(true);
        if (!session_.usage().is_null()) run_.task()["usage"] = session_.usage();
        agent_.session.id = session_.id();
        const std::string_view last = base::trim(session_.last_words());
        if (!last.empty()) run_.task()[store::task::last_answer] = last;
    }

    // Fails with the reason for the program's end, which is often the last line of its error output. If it
    // has crashed, useless lines may follow, so lines with "Error" are preferred.
    [[noreturn]] void tell_end() {
        program_.stop();
        const std::string said = errors_.wait();
        std::string_view last;
        for (const std::string_view line : base::lines(said)) {
            const bool tells = line.find("Error") != std::string_view::npos;
            const bool told = last.find("Error") != std::string_view::npos;
            if (!base::trim(line).empty() && (tells || !told)) last = line;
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
        constexpr std::size_t longest_notice = 400;
        const std::string_view answer = base::trim(run_.answer());
        if (answer.size() >= longest_notice || base::lines(answer).size() > 3) return;
        if (!tells_limit(answer)) return;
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
    std::string growing_;  // text not shown yet
    Clock::time_point shown_at_{};
    Clock::time_point looked_at_ = Clock::now();
    Clock::duration spent_{};
    std::optional<Clock::time_point> stopped_at_;
    std::optional<Clock::time_point> answered_at_;
    std::vector<Background> background_;
    Clock::time_point worked_at_{};    // when a background command was last running
    Clock::time_point told_at_{};      // when the agent last wrote or did something
    Clock::time_point searched_at_{};  // last check for servers
    bool is_noted_ = false;
    bool is_unsaved_ = false;
    std::atomic<bool> is_over_ = false;
    std::list<Waiting> waiting_, left_;
};

}  // namespace

Turn talk(AgentRun& agent, const platform::Program& program, const AgentInput& input) {
    const std::string name = fs::path{program.arguments.front()}.filename();
    return base::or_say(("Cannot start " + name).c_str(),
                        [&] { return std::make_unique<Talk>(agent, program, input); })
        ->follow();
}

}  // namespace providers::acp
