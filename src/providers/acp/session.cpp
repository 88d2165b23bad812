#include "providers/acp/session.h"

#include <algorithm>

#include "base/failure.h"
#include "base/text.h"
#include "providers/acp/acp.h"
#include "providers/acp/models.h"
#include "providers/agent_input.h"
#include "providers/steps.h"

namespace providers::acp {

namespace {

constexpr int initialize = 1, new_session = 2, prompt = 3, set_mode = 4, set_model = 5, set_effort = 6;
constexpr const char* not_offered =
    R"({"jsonrpc":"2.0","error":{"code":-32601,"message":"Not offered by Tavrel"}})";
constexpr std::size_t most_steps = 30;
constexpr std::size_t longest_step = 160;

Json count(const Json& usage, const char* name) {
    const Json& value = base::member(usage, name);
    return value.is_number_integer() && value >= 0 ? value : Json{};
}

// Whether the input tokens include those read from the cache. Programs reveal this only by their total.
bool includes_cache(const Json& usage) {
    const auto number = [&](const char* name) {
        return std::max<std::int64_t>(base::integer(usage, name), 0);
    };
    const std::int64_t cached = number("cachedReadTokens");
    return cached == 0 || number("totalTokens") < number("inputTokens") + cached + number("outputTokens");
}

Json usage_record(const Json& result, const std::string& agent) {
    const Json& usage = base::member(result, "usage");
    if (!usage.is_object()) return nullptr;
    Json record{{"inputTokens", count(usage, "inputTokens")},
                {"outputTokens", count(usage, "outputTokens")},
                {"cacheReadTokens", count(usage, "cachedReadTokens")},
                {"cacheWriteTokens", count(usage, "cachedWriteTokens")},
                {"reasoningTokens", count(usage, "thoughtTokens")},
                {"totalTokens", count(usage, "totalTokens")},
                {"cacheIncludedInInput", includes_cache(usage)},
                {"schemaVersion", 1},
                {"source", agent + " over ACP"},
                {"coverage", "complete"}};
    const Json& models = base::array(base::member(base::member(result, "_meta"), "quota"), "model_usage");
    if (models.size() == 1) record["actualModel"] = base::member(models[0], "model");
    return record;
}

Json read_plan(const Json& update) {
    Json plan = Json::array();
    for (const Json& entry : base::array(update, "entries")) {
        if (plan.size() == most_steps) break;
        const std::string_view status = base::text(entry, "status");
        const bool is_known = status == "in_progress" || status == "completed";
        plan.push_back({{"text", base::shorten(base::collapse(base::text(entry, "content")), longest_step)},
                        {"status", is_known ? status : "pending"}});
    }
    return plan;
}

// Whether the text is only Gemini CLI's message about a changed mode.
bool is_remark_on_mode(std::string_view text) {
    return text.starts_with("[MODE_UPDATE] ") && text.find('\n') == std::string_view::npos;
}

std::optional<Background> background_of(const Json& call, const Json& told) {
    const Json& answer =
        base::member(base::member(base::member(told, "_meta"), "claudeCode"), "toolResponse");
    auto output = base::optional_text(answer, "backgroundOutputPath");
    if (!output) return std::nullopt;
    return Background{std::string{base::text(call, "title", "command")}, std::move(*output)};
}

Json reply(const Json& id, Json outcome) {
    return {{"jsonrpc", "2.0"}, {"id", id}, {"result", {{"outcome", std::move(outcome)}}}};
}

Json request(int id, const char* method, Json params) {
    return {{"jsonrpc", "2.0"}, {"id", id}, {"method", method}, {"params", std::move(params)}};
}

// Returns what the user sees before the decision.
Json wish_of(const Json& call, const std::optional<Tool>& tool, const Limits& limits) {
    const auto kind = kind_to_keep(call, tool, limits.folder);
    Json input = {{"title", base::member(call, "title")},
                  {"kind", base::member(call, "kind")},
                  {"input", base::member(call, "rawInput")},
                  {"locations", base::member(call, "locations")}};
    if (const Json& changes = base::array(call, "content"); !changes.empty()) {
        input["changes"] = changes;
        if (kind == "edit") input["input"] = nullptr;  // repeats the changes, often as the whole file
    }
    return {{"tool_name", kind ? Json(*kind) : Json()}, {"input", std::move(input)}};
}

}  // namespace

Json Session::for_session(std::string_view method, Json params) const {
    params["sessionId"] = id_;
    return {{"jsonrpc", "2.0"}, {"method", method}, {"params", std::move(params)}};
}

Json Session::begin() const {
    return initialize_request();
}

void Session::open(Heard& heard, const Json& initialized) {
    check_version(initialized);
    manner_ = manner_of(initialized);
    const Json& info = base::member(initialized, "agentInfo");
    agent_ = base::text(info, "title", base::text(info, "name", "Agent"));
    program_ = base::lower(base::text(info, "name"));
    const Json& takes = base::member(base::member(initialized, "agentCapabilities"), "promptCapabilities");
    if (!base::flag(takes, "image"))
        request_.prompt.erase(request_.prompt.begin() + 1, request_.prompt.end());
    const bool is_free = request_.limits.rights == store::Rights::everything;
    if (manner_ && manner_->sign == "gemini" && !request_.is_prepared_as_gemini && !is_free)
        throw Failure{
            "Gemini CLI keeps to what it may do only when it is chosen by name. Choose Gemini CLI for this "
            "account."};
    Json params{{"cwd", request_.folder}, {"mcpServers", request_.servers}};
    if (manner_ && manner_->sign == "claude") {
        Json parts = in_harmless_parts(base::text(request_.prompt[0], "text"));
        parts.insert(parts.end(), request_.prompt.begin() + 1, request_.prompt.end());
        request_.prompt = std::move(parts);
        if (const Json options = request_.claude ? request_.claude() : Json(); !options.empty())
            params["_meta"] = {{"claudeCode", {{"options", options}}}};
    }
    heard.replies.push_back(request(new_session, "session/new", std::move(params)));
}

void Session::settle(Heard& heard, const Json& session) {
    id_ = base::text(session, "sessionId");
    if (id_.empty()) throw Failure{"The agent did not open a session"};
    offered_ = session;
    // If the user has switched off some tools, the agent must ask before using any, even if nothing else is
    // refused.
    const bool is_free = request_.limits.rights == store::Rights::everything && request_.limits.off.empty();
    const store::Rights rights = request_.limits.rights == store::Rights::everything && !is_free
                                     ? store::Rights::asks
                                     : request_.limits.rights;
    const std::string mode = choose_mode(manner_, session, rights);
    const bool must_hold = manner_ && manner_->decides_at_first && !is_free;
    if (mode.empty() && must_hold) throw Failure{not_kept};
    if (!mode.empty()) add_request(heard, set_mode, "session/set_mode", {{"modeId", mode}});
    if (must_hold)
        awaited_ = set_mode;
    else
        select_model(heard);
}

void Session::add_request(Heard& heard, int id, std::string_view method, Json params) {
    Json message = for_session(method, std::move(params));
    message["id"] = id;
    heard.replies.push_back(std::move(message));
}

// The message has to wait for the model: Codex would answer it with the previous one, and only a selected
// model reports its efforts.
void Session::select_model(Heard& heard) {
    const auto choice = choose_model(offered_, request_.model, request_.effort);
    if (!choice) return ask(heard);
    add_request(heard, set_model, base::text(*choice, "method"), (*choice)["params"]);
    const bool is_older = base::is_text(*choice, "method", "session/set_model");
    if (is_older && !(manner_ && manner_->sign == "codex")) return ask(heard);  // may never be answered
    awaited_ = set_model;
}

void Session::ask(Heard& heard) {
    if (const auto choice = choose_effort(offered_, request_.effort))
        add_request(heard, set_effort, base::text(*choice, "method"), (*choice)["params"]);
    add_request(heard, prompt, "session/prompt", {{"prompt", std::move(request_.prompt)}});
}

// Continues once the agent has answered the request on which the next one depends.
void Session::continue_with(Heard& heard, const Json& result, bool has_failed) {
    const int answered = *std::exchange(awaited_, std::nullopt);
    if (is_stopping_) throw Failure{"Run cancelled"};
    if (answered == set_mode) {
        if (has_failed) throw Failure{not_kept};
        return select_model(heard);
    }
    if (const Json& options = base::array(result, "configOptions"); !options.empty())
        offered_["configOptions"] = options;
    ask(heard);
}

Heard Session::hear(const Json& message) {
    Heard heard;
    const auto method = base::optional_text(message, "method");
    const Json& id = base::member(message, "id");
    if (method && !id.is_null()) {
        if (*method == "session/request_permission") {
            permit(heard, message);
        } else {
            Json refusal = *base::read_json(not_offered);
            refusal["id"] = id;
            heard.replies.push_back(std::move(refusal));
        }
        return heard;
    }
    if (method) {
        if (*method == "session/update")
            update(heard, base::member(base::member(message, "params"), "update"));
        return heard;
    }
    if (!id.is_number_integer()) return heard;
    const Json& error = base::member(message, "error");
    const Json& result = base::member(message, "result");
    if (awaited_ && id == *awaited_) continue_with(heard, result, !error.is_null());
    if (id != initialize && id != new_session && id != prompt) return heard;
    if (!error.is_null()) refuse(error);
    if (id == initialize) open(heard, result);
    if (id == new_session) settle(heard, result);
    if (id == prompt) end(heard, result);
    return heard;
}

void Session::say(Heard& heard, const Json& told) {
    const Json& content = base::member(told, "content");
    const std::string_view text = base::text(content, "text");
    if (!base::is_text(content, "type", "text") || text.empty() || is_remark_on_mode(text)) return;
    if (complaint_) {
        *complaint_ += text;
        return;
    }
    const Json& part = base::member(told, "messageId");
    const bool is_other = begins_part_ || (!part.is_null() && !part_.is_null() && part != part_);
    if (is_other && said_ > 0 && !last_words_.ends_with("\n\n")) heard.text = "\n\n";
    if (begins_part_) last_words_.clear();
    begins_part_ = false;
    if (!part.is_null()) part_ = part;
    heard.text += text;
    last_words_ += last_words_.empty() ? std::string{text} : heard.text;
    said_ += heard.text.size();
    has_words_ = has_words_ || !base::trim(text).empty();
}

// Detects that the service has refused the request. Codex reports this like an answer, with the service's
// message as its text.
void Session::notice_state(const Json& told) {
    const Json& codex = base::member(base::member(told, "_meta"), "codex");
    const std::string_view state = base::text(base::member(codex, "threadStatus"), "type");
    if (state == "systemError") complaint_.emplace();
    if (state == "active") complaint_.reset();
}

void Session::update(Heard& heard, const Json& told) {
    const std::string_view kind = base::text(told, "sessionUpdate");
    if (kind == "agent_message_chunk") {
        say(heard, told);
        heard.activity = calls_.steps(manner_, true);
    } else if (kind == "plan") {
        heard.plan = read_plan(told);
    } else if (kind == "tool_call" || kind == "tool_call_update") {
        if (kind == "tool_call") heard.activity = calls_.steps(manner_, true);
        const Json& call = calls_.add(told);
        if (const auto tool = tool_of(manner_, call); tool && tool->name == "show_steps") {
            const Json& input = base::member(call, "rawInput");
            const Json& arguments = base::member(input, "arguments");
            if (Json steps = shown_steps(arguments.is_object() ? arguments : input); !steps.empty())
                heard.plan = std::move(steps);
        }
        heard.background = background_of(call, told);
        for (Json& step : calls_.steps(manner_, false))
            heard.activity.push_back(std::move(step));
        heard.printed = outcome_of(told);
        begins_part_ = true;
    } else if (kind == "session_info_update") {
        notice_state(told);
    } else if (kind == "usage_update") {
        const Json& origin = base::member(base::member(told, "_meta"), "_claude/origin");
        heard.is_over = has_ended_ && base::is_text(origin, "kind", "task-notification");
    }
}

void Session::permit(Heard& heard, const Json& request) {
    const Json& params = base::member(request, "params");
    const Json call = calls_.add(base::member(params, "toolCall"));
    heard.activity = calls_.steps(manner_, true);
    const std::optional<Tool> tool = tool_of(manner_, call);
    const Verdict verdict = is_stopping_ ? Verdict::deny : judge(request_.limits, call, tool);
    Question question{base::member(request, "id"), base::array(params, "options"), nullptr};
    if (verdict != Verdict::ask) {
        heard.replies.push_back(answer(question, verdict == Verdict::allow));
        return;
    }
    question.wish = wish_of(call, tool, request_.limits);
    heard.question = std::move(question);
}

Json Session::answer(const Question& question, bool allow) {
    if (is_stopping_) return reply(question.id, {{"outcome", "cancelled"}});
    was_refused_ = was_refused_ || !allow;
    return reply(question.id, choose_option(question.options, allow));
}

std::optional<Json> Session::stop() {
    if (id_.empty()) return std::nullopt;
    is_stopping_ = true;
    return for_session("session/cancel");
}

void Session::end(Heard& heard, const Json& result) {
    heard.activity = calls_.steps(manner_, true);
    heard.is_over = has_ended_ = begins_part_ = true;
    usage_ = usage_record(result, agent_);
    if (complaint_ && !is_stopping_) {
        const Json said = base::read_json(*complaint_).value_or(Json());
        refuse({{"message", base::text(base::member(said, "error"), "message", base::trim(*complaint_))}});
    }
    const std::string_view reason = base::text(result, "stopReason", "end_turn");
    if (reason == "refusal" && !has_words_) throw Failure{"The agent refused this request"};
    // Some programs also end their turn after a refused permission.
    if (is_stopping_ || (reason == "cancelled" && !was_refused_)) throw Failure{"Run cancelled"};
    if (!has_words_ && !was_refused_) throw Failure{"The agent finished without an answer"};
}

}  // namespace providers::acp
