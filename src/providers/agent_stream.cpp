#include "providers/agent_stream.h"

#include <map>
#include <thread>

#include "accounts/observation.h"
#include "accounts/token_usage.h"
#include "base/failure.h"
#include "base/redact.h"
#include "base/text.h"
#include "platform/line_reader.h"
#include "platform/output_tail.h"
#include "platform/servers.h"
#include "providers/activity.h"
#include "providers/agent_events.h"
#include "providers/browser_use.h"
#include "store/records.h"
#include "store/rights.h"
#include "store/task_members.h"

namespace providers {

namespace {

using Clock = std::chrono::steady_clock;

constexpr std::size_t max_line_bytes = 64 << 20;  // a PDF that Claude Code reads is included whole, twice
constexpr std::size_t max_answer_bytes = 2 << 20;
constexpr std::size_t max_error_bytes = 64 << 10;
constexpr std::chrono::milliseconds poll_interval{100};
constexpr std::chrono::seconds server_check_interval{1};
constexpr std::chrono::hours run_timeout{6};
constexpr std::chrono::minutes silence_timeout{15};
constexpr std::chrono::minutes work_silence_timeout{45};  // for builds and questions to the user
constexpr std::chrono::seconds exit_timeout{10};          // for the program to exit after its answer

constexpr const char* not_sent = "Cannot send prompt to CLI";

// Writes the program's input on a separate thread. Otherwise both sides would wait for each other if the
// program writes output before it has read everything.
class InputWriter {
  public:
    InputWriter(platform::Child& program, const AgentInput& input, Mailbox* mailbox)
        : thread_([this, &program, &text = input.text, mailbox] { write(program, text, mailbox); }) {}

    const char* failure() const { return failure_; }

  private:
    void write(platform::Child& program, const std::string& text, Mailbox* mailbox) {
        if (!program.write(text)) failure_ = not_sent;
        while (mailbox && !failure_) {
            const auto message = mailbox->next();
            if (!message) break;
            if (!program.write(message_line(*message))) failure_ = "Cannot send a message to the CLI";
        }
        program.close_input();
    }

    std::atomic<const char*> failure_ = nullptr;
    std::jthread thread_;
};

class AgentStream {
  public:
    AgentStream(AgentRun& agent, platform::Child program, const AgentInput& input)
        : agent_(agent),
          run_(agent.run),
          program_(std::move(program)),
          errors_(program_.errors(), max_error_bytes),
          usage_(agent.program.method.name, agent.session.resumes()) {
        writer_.emplace(program_, input, agent.mailbox.get());
    }
    ~AgentStream() {
        if (agent_.mailbox) agent_.mailbox->close();
        program_.stop();  // first, because the writer may be waiting for it
    }

    Turn run() {
        try {
            const bool has_ended = read();
            return is_at_browser_limit_ ? stop_at_browser_limit() : finish(has_ended);
        } catch (...) {
            append_interim_text();
            save_usage();
            throw;
        }
    }

  private:
    // Reads events until the run is over. Returns true if the program has closed its output, false if it
    // still has to be stopped.
    bool read() {
        platform::LineReader lines{program_.output(), max_line_bytes};
        std::string_view line;
        while (true) {
            switch (lines.next(line, poll_interval, run_.stop())) {
                case platform::LineReader::line:
                    handle_line(line);
                    break;
                case platform::LineReader::timed_out:
                    program_.wait_for({});  // if only its keeper has died, this stops the rest
                    if (is_unsaved_) save_if_due();
                    break;
                case platform::LineReader::end:
                    return true;
                case platform::LineReader::too_long:
                    throw Failure{"CLI event exceeded limit"};
                case platform::LineReader::stopped:
                    if (is_waiting_for_background()) return false;
                    throw Failure{"Run cancelled"};
            }
            if (is_over()) return false;
        }
    }

    // Whether to stop reading although the program still runs.
    bool is_over() {
        if (is_fatal_ || is_at_browser_limit_) return true;
        const auto now = Clock::now();
        const auto silence = now - last_event_at_;
        const bool waits = is_waiting_for_background();
        if (answered_at_ && !is_answering_again_ && !waits && now - *answered_at_ > exit_timeout) return true;
        if (waits && !is_answering_again_ && only_servers_remain()) {
            run_.task()["leftServers"] = background_names();
            return true;
        }
        const bool is_work = store::may_change_files(store::rights_of_run(run_.task()));
        const Clock::duration timeout = waits     ? Clock::duration{background_timeout.load()}
                                        : is_work ? work_silence_timeout
                                                  : silence_timeout;
        if (now - started_ > run_timeout || silence > timeout) {
            if (!answered_at_) throw Failure{"Provider timed out"};
            if (waits) run_.task()["leftRunning"] = background_names();
            return true;
        }
        // Waits a second before failing: a program that has exited reports the reason, one that has only
        // closed its input doesn't.
        if (const char* const failure = writer_->failure(); failure && silence > std::chrono::seconds{1})
            throw Failure{failure};
        return false;
    }

    // Whether all background tasks are servers, so that waiting for them is useless. Checks only once a
    // second, and not before server_grace_period has passed.
    bool only_servers_remain() {
        const auto now = Clock::now();
        if (now - *answered_at_ < server_grace_period.load() ||
            now - servers_checked_at_ < server_check_interval)
            return false;
        servers_checked_at_ = now;
        const auto servers = platform::outputs_of_servers(program_.id());
        return std::ranges::all_of(background_, [&](const BackgroundTask& task) {
            // Each task's output file is named after its id.
            return std::ranges::any_of(servers, [&](const auto& output) { return output.stem() == task.id; });
        });
    }

    bool is_waiting_for_background() const { return answered_at_ && !background_.empty(); }

    void handle_line(std::string_view line) {
        if (line.ends_with('\r')) line.remove_suffix(1);
        auto event = base::parse_json(line);
        if (event && base::text_equals(*event, "type", agent_.program.heartbeat)) return;
        last_event_at_ = Clock::now();
        if (!event) {
            if (!base::is_utf8(line)) throw Failure{"CLI stream failed"};
            return;  // not an event, such as a warning
        }
        // After the answer, only answers to messages that the user has added meanwhile and results of
        // background tasks are of interest.
        if (answered_at_ && follow_ups_.empty() && !had_background_) return;
        is_answering_again_ = answered_at_.has_value();
        if (agent_.program.convert_session_usage)
            agent_.program.convert_session_usage(*event, agent_.session);
        AgentEvent read = agent_.program.read_event(*event, base::member(run_.task(), "plan"));
        if (!read.reply.is_null()) program_.write(base::serialize_json(read.reply) + '\n');
        const int max_steps = agent_.program.max_browser_steps;
        is_at_browser_limit_ = browser_.add(read.activity) >= max_steps && max_steps > 0;
        if (is_at_browser_limit_) return;
        if (read.is_delta) {
            add_streamed_text(read);
        } else {
            log(*event);
            if (usage_.add(*event)) is_unsaved_ = true;
            apply(std::move(read));
        }
        if (run_.answer().size() > max_answer_bytes) throw Failure{"Provider response exceeded limit"};
        if (is_unsaved_) save_if_due();
    }

    void log(const Json& event) {
        std::string entry{base::text(event, "type", "event")};
        if (const auto item = base::optional_text(base::member(event, "item"), "type")) entry += ":" + *item;
        run_.add_log(std::move(entry));
    }

    void apply(AgentEvent event) {
        Json& task = run_.task();
        if (!event.session.empty()) agent_.session.id = event.session;
        if (!event.error_message.empty()) error_message_ = base::redacted_summary(event.error_message);
        is_fatal_ = event.is_fatal;
        if (!event.limit.is_null()) save_limit(event.limit);
        if (!event.text.empty()) save_last_text(event.text, event.is_for_user);
        run_.add_activity(event.activity);
        for (const ToolResult& result : event.tool_results)
            run_.add_tool_result(result);
        if (!event.activity.empty() || !event.tool_results.empty()) is_unsaved_ = true;
        if (event.plan) {
            task["plan"] = std::move(*event.plan);
            run_.emit({{"plan", task["plan"]}});
            is_unsaved_ = true;
        }
        if (!event.model.empty()) usage_.set_model(event.model);
        if (!event.usage.is_null()) usage_.set_total(std::move(event.usage));
        if (event.context_tokens > 0) context_tokens_ = event.context_tokens;
        if (event.failure) {
            // The text before the failure often contains the reason.
            if (event.answer && !interim_text_.ends_with(*event.answer)) save_last_text(*event.answer);
            throw Failure{*event.failure, event.is_limit ? limit_reached : ""};
        }
        if (event.completes_text) {
            complete_size_ = run_.answer().size();
            has_partial_text_ = false;
        }
        if (event.background) update_background(std::move(*event.background));
        if (const auto command = run_.command_of(event.started_task.call))
            commands_[event.started_task.id] = *command;
        if (event.answer) {
            if (!event.answer->empty()) interim_text_.clear();
            has_partial_text_ = false;
            add_complete_text(*event.answer);
        }
        if (event.ends_turn) end_turn();
    }

    // Records that the agent has answered, and closes its input unless background tasks are running. A
    // message sent during a turn is often handled within it and gets no answer of its own, so there is no
    // point in waiting for one. A program that still has something to answer continues by itself.
    void end_turn() {
        answered_at_ = Clock::now();
        is_answering_again_ = false;
        if (background_.empty()) {
            follow_ups_ = close_mailbox(agent_);
            return;
        }
        run_.add_activity({activity("background", base::join(background_names(), ", "))});
    }

    // Updates the list of background tasks. While any are running, the agent still takes messages. It answers
    // once more when they have ended.
    void update_background(std::vector<BackgroundTask> background) {
        background_ = std::move(background);
        had_background_ = had_background_ || !background_.empty();
        if (answered_at_ && background_.empty()) follow_ups_ = close_mailbox(agent_);
    }

    // Returns the commands of the background tasks, which the user can repeat, or the agent's descriptions if
    // the commands are unknown.
    std::vector<std::string> background_names() const {
        std::vector<std::string> names;
        for (const BackgroundTask& task : background_) {
            const auto command = commands_.find(task.id);
            names.push_back(command == commands_.end() ? task.name : command->second);
        }
        return names;
    }

    // Shows streamed text as part of the answer. It is removed if the agent goes on to something else,
    // because then it was not the answer.
    void add_streamed_text(const AgentEvent& event) {
        if (event.begins_text) {
            run_.truncate_answer(complete_size_);
            has_partial_text_ = false;
        }
        if (event.delta.empty()) return;
        run_.add_answer(run_.answer().size() == complete_size_ ? separator() + event.delta : event.delta);
        has_partial_text_ = is_unsaved_ = true;
    }

    std::string separator() const { return complete_size_ == 0 ? "" : "\n\n"; }
    std::string_view partial_text() const {
        if (!has_partial_text_) return {};
        return std::string_view{run_.answer()}.substr(complete_size_ + separator().size());
    }

    // Adds a complete text to the answer, in place of what was streamed of it.
    void add_complete_text(std::string_view text) {
        const std::string whole = text.empty() ? "" : separator() + std::string{text};
        if (!whole.starts_with(std::string_view{run_.answer()}.substr(complete_size_)))
            run_.truncate_answer(complete_size_);
        const std::size_t shown = run_.answer().size() - complete_size_;
        if (shown < whole.size()) run_.add_answer(std::string_view{whole}.substr(shown));
        complete_size_ = run_.answer().size();
    }

    void save_last_text(std::string_view text, bool is_for_user = false) {
        // If the text doesn't continue the streamed one, that one was cut off, and this text tells why. Keeps
        // both.
        if (!text.starts_with(partial_text())) add_interim_text(partial_text());
        has_partial_text_ = false;
        const std::string_view shown = base::trim(text);
        if (shown.empty()) return;
        texts_.push_back({std::string{shown}, is_for_user});
        run_.task()[store::task::last_answer] = join_texts(true);
        add_interim_text(text);
    }

    void add_interim_text(std::string_view text) {
        if (!interim_text_.empty() && !text.empty()) interim_text_ += "\n\n";
        interim_text_ += text;
        if (interim_text_.size() > max_answer_bytes)
            interim_text_ = std::string{base::last_bytes(interim_text_, max_answer_bytes / 2)};
    }

    // Adds the texts since the last answer to the answer. If the agent doesn't get to an answer, they are all
    // that the user has of the run.
    void append_interim_text() {
        add_interim_text(partial_text());
        has_partial_text_ = false;
        add_complete_text(interim_text_);
        interim_text_.clear();
    }

    void save_limit(const Json& reported) {
        try {
            const auto db = run_.profile().workspace.lock();
            store::force_save_record(*db, store::Table::settings,
                                     accounts::limit_record(agent_.account, reported));
        } catch (const Failure&) {
            // Ignored: the next event reports the limit again.
        }
    }

    void save_usage() {
        if (Json record = usage_.record(); !record.is_null()) run_.task()["usage"] = std::move(record);
    }
    void save_if_due() {
        if (!run_.is_save_due()) return;
        save_usage();
        run_.save_if_due();
        is_unsaved_ = false;
    }

    // Stops the run at the limit of browser steps, because each step sends all pages again that the agent has
    // read. The caller that finishes the run handles `browserStopped`.
    Turn stop_at_browser_limit() {
        program_.stop();
        close_mailbox(agent_);
        run_.task()["browserStopped"] = browser_.add({});
        append_interim_text();
        save_usage();
        return {run_.answer(), usage_.record()};
    }

    // Returns the exit code, nullopt if the program had to be stopped.
    std::optional<int> end_program(bool has_ended) {
        const auto deadline = Clock::now() + exit_timeout;
        while (answered_at_ && has_ended && !run_.is_stopped() && Clock::now() < deadline) {
            if (const auto code = program_.wait_for(poll_interval)) return code;
        }
        program_.stop();
        return std::nullopt;
    }

    Turn finish(bool has_ended) {
        const std::optional<int> code = end_program(has_ended);
        if (run_.is_stopped() && !is_waiting_for_background()) throw Failure{"Run cancelled"};
        const bool has_succeeded = answered_at_ && code.value_or(0) == 0 && complete_size_ > 0;
        if (!has_succeeded) throw Failure{describe_failure(code)};
        if (run_.is_stopped()) append_interim_text();
        run_.truncate_answer(complete_size_);
        if (agent_.session.is_persistent)
            run_.task()["cliSession"] = describe_session(agent_.session, context_tokens_);
        save_usage();
        return {answer(), usage_.record()};
    }

    // Joins the texts that the user has to see, always with the last one, or all others.
    std::string join_texts(bool for_user) const {
        std::vector<std::string> selected;
        for (const Text& text : texts_)
            if ((text.is_for_user || &text == &texts_.back()) == for_user) selected.push_back(text.content);
        return base::join(selected, "\n\n");
    }

    // Returns the answer. If it has a question in its middle, the question is moved to the end, because the
    // chat collapses everything before the last words.
    std::string answer() const {
        const std::string last = join_texts(true);
        const bool has_question = std::ranges::any_of(texts_, &Text::is_for_user);
        if (!has_question || base::trim_end(run_.answer()).ends_with(last)) return run_.answer();
        return join_texts(false) + "\n\n" + last;
    }

    std::string describe_failure(std::optional<int> code) {
        std::string message = base::redacted_summary(errors_.wait());
        if (!error_message_.empty()) message = error_message_ + (message.empty() ? "" : " | " + message);
        if (!answered_at_ && message.empty() && writer_->failure()) return writer_->failure();
        return "Official CLI exited with " + (code ? "code " + std::to_string(*code) : "no exit code") +
               " and " +
               (!answered_at_         ? "did not confirm completion"
                : complete_size_ == 0 ? "returned no answer"
                                      : "reported failure") +
               "." +
               (message.empty() ? " Check account authentication, model access and CLI diagnostics."
                                : " CLI said: " + message);
    }

    AgentRun& agent_;
    Run& run_;
    platform::Child program_;
    platform::OutputTail errors_;
    std::optional<InputWriter> writer_;
    std::vector<std::string> follow_ups_;  // messages that the user has added meanwhile

    accounts::RunUsage usage_;
    std::int64_t context_tokens_ = 0;
    std::size_t complete_size_ = 0;  // length of the answer's final part; streamed text follows it
    bool has_partial_text_ = false;  // the streamed text is incomplete
    std::string interim_text_;       // texts of the agent since its last answer
    struct Text {
        std::string content;
        bool is_for_user;  // shown even if the agent writes more
    };
    std::vector<Text> texts_;  // everything that the agent has written
    bool is_unsaved_ = false;
    BrowserUse browser_{run_};
    bool is_at_browser_limit_ = false;  // has taken the maximum number of browser steps
    std::string error_message_;         // the program's latest error message
    bool is_fatal_ = false;
    const Clock::time_point started_ = Clock::now();
    Clock::time_point last_event_at_ = started_;
    std::optional<Clock::time_point> answered_at_;
    bool is_answering_again_ = false;  // something came after the last answer
    std::vector<BackgroundTask> background_;
    std::map<std::string, std::string> commands_;  // of background tasks, by their ids
    bool had_background_ = false;
    Clock::time_point servers_checked_at_{};  // last check for servers
};

}  // namespace

std::atomic<std::chrono::milliseconds> background_timeout{std::chrono::minutes{20}};
std::atomic<std::chrono::milliseconds> server_grace_period{std::chrono::seconds{10}};

Turn run_agent_stream(AgentRun& agent, platform::Child program, const AgentInput& input) {
    return AgentStream{agent, std::move(program), input}.run();
}

}  // namespace providers
