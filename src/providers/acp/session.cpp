#include "providers/acp/session.h"

#include <algorithm>

#include "base/failure.h"
#include "base/text.h"
#include "providers/acp/acp.h"
#include "providers/acp/models.h"
#include "providers/agent_input.h"
#include "providers/plan_steps.h"

namespace providers::acp {

namespace {

constexpr int initialize = 1, new_session = 2, prompt = 3, set_mode = 4, set_model = 5, set_effort = 6;
constexpr const char* not_offered =
    R"({"jsonrpc":"2.0","error":{"code":-32601,"message":"Not offered by Tavrel"}})";
constexpr std::size_t max_steps = 30;
constexpr std::size_t max_step_characters = 160;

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
        if (plan.size() == max_steps) break;
        const std::string_view status = base::text(entry, "status");
        const bool is_known = status == "in_progress" || status == "completed";
        plan.push_back({{"text", base::shorten(base::collapse_spaces(base::text(entry, "content")),
                                               max_step_characters)},
                        {"status", is_known ? status : "pending"}});
    }
    return plan;
}

// Whether the text is only Gemini CLI's message about a changed mode.
bool is_mode_message(std::string_view text) {
    return text.starts_with("[MODE_UPDATE] ") && text.find('\n') == std::string_view::npos;
}

std::optional<BackgroundCommand> background_of(const Json& call, const Json& update) {
    const Json& answer =
        base::member(base::member(base::member(update, "_meta"), "claudeCode"), "toolResponse");
    auto output = base::optional_text(answer, "backgroundOutputPath");
    if (!output) return std::nullopt;
    return BackgroundCommand{std::string{base::text(call, "title", "command")}, std::move(*output)};
}

Json reply(const Json& id, Json outcome) {
    return {{"jsonrpc", "2.0"}, {"id", id}, {"result", {{"outcome", std::move(outcome)}}}};
}

Json request(int id, const char* method, Json params) {
    return {{"jsonrpc", "2.0"}, {"id", id}, {"method", method}, {"params", std::move(params)}};
}

// Returns what the user sees before the decision.
Json describe_permission_request(const Json& call, const std::optional<Tool>& tool,
                                 const Permissions& permissions) {
    const auto kind = permission_name(call, tool, permissions.folder);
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

Json Session::make_message(std::string_view method, Json params) const {
    params["sessionId"] = id_;
    return {{"jsonrpc", "2.0"}, {"method", method}, {"params", std::move(params)}};
}

Json Session::begin() const {
    return initialize_request();
}

void Session::open_session(MessageEffects& effects, const Json& initialized) {
    check_version(initialized);
    quirks_ = quirks_of(initialized);
    const Json& info = base::member(initialized, "agentInfo");
    agent_ = base::text(info, "title", base::text(info, "name", "Agent"));
    program_ = base::lower(base::text(info, "name"));
    const Json& capabilities =
        base::member(base::member(initialized, "agentCapabilities"), "promptCapabilities");
    if (!base::flag(capabilities, "image"))
        request_.prompt.erase(request_.prompt.begin() + 1, request_.prompt.end());
    const bool is_unrestricted = request_.permissions.rights == store::Rights::everything;
    if (quirks_ && quirks_->name_part == "gemini" && !request_.has_gemini_restrictions && !is_unrestricted)
        throw Failure{
            "Gemini CLI keeps to what it may do only when it is chosen by name. Choose Gemini CLI for this "
            "account."};
    Json params{{"cwd", request_.folder}, {"mcpServers", request_.servers}};
    if (quirks_ && quirks_->name_part == "claude") {
        Json parts = literal_text_parts(base::text(request_.prompt[0], "text"));
        parts.insert(parts.end(), request_.prompt.begin() + 1, request_.prompt.end());
        request_.prompt = std::move(parts);
        if (const Json options = request_.claude_options ? request_.claude_options() : Json();
            !options.empty())
            params["_meta"] = {{"claudeCode", {{"options", options}}}};
    }
    effects.replies.push_back(request(new_session, "session/new", std::move(params)));
}

void Session::configure_session(MessageEffects& effects, const Json& session) {
    id_ = base::text(session, "sessionId");
    if (id_.empty()) throw Failure{"The agent did not open a session"};
    offered_ = session;
    // If the user has switched off some tools, the agent must ask before using any, even if nothing else is
    // refused.
    const bool is_unrestricted = request_.permissions.rights == store::Rights::everything &&
                                 request_.permissions.disabled_groups.empty();
    const store::Rights rights = request_.permissions.rights == store::Rights::everything && !is_unrestricted
                                     ? store::Rights::asks
                                     : request_.permissions.rights;
    const std::string mode = choose_mode(quirks_, session, rights);
    const bool must_restrict = quirks_ && quirks_->acts_before_mode_is_set && !is_unrestricted;
    if (mode.empty() && must_restrict) throw Failure{cannot_restrict};
    if (!mode.empty()) add_request(effects, set_mode, "session/set_mode", {{"modeId", mode}});
    if (must_restrict)
        awaited_request_ = set_mode;
    else
        select_model(effects);
}

void Session::add_request(MessageEffects& effects, int id, std::string_view method, Json params) {
    Json message = make_message(method, std::move(params));
    message["id"] = id;
    effects.replies.push_back(std::move(message));
}

// The message has to wait for the model: Codex would answer it with the previous one, and only a selected
// model reports its efforts.
void Session::select_model(MessageEffects& effects) {
    const auto choice = choose_model(offered_, request_.model, request_.effort);
    if (!choice) return send_prompt(effects);
    add_request(effects, set_model, base::text(*choice, "method"), (*choice)["params"]);
    const bool is_old_method = base::text_equals(*choice, "method", "session/set_model");
    if (is_old_method && !(quirks_ && quirks_->name_part == "codex"))
        return send_prompt(effects);  // may never be answered
    awaited_request_ = set_model;
}

void Session::send_prompt(MessageEffects& effects) {
    if (const auto choice = choose_effort(offered_, request_.effort))
        add_request(effects, set_effort, base::text(*choice, "method"), (*choice)["params"]);
    add_request(effects, prompt, "session/prompt", {{"prompt", std::move(request_.prompt)}});
}

// Continues once the agent has answered the request on which the next one depends.
void Session::continue_after_response(MessageEffects& effects, const Json& result, bool has_failed) {
    const int answered = *std::exchange(awaited_request_, std::nullopt);
    if (is_stopping_) throw Failure{"Run cancelled"};
    if (answered == set_mode) {
        if (has_failed) throw Failure{cannot_restrict};
        return select_model(effects);
    }
    if (const Json& options = base::array(result, "configOptions"); !options.empty())
        offered_["configOptions"] = options;
    send_prompt(effects);
}

MessageEffects Session::receive(const Json& message) {
    MessageEffects effects;
    const auto method = base::optional_text(message, "method");
    const Json& id = base::member(message, "id");
    if (method && !id.is_null()) {
        if (*method == "session/request_permission") {
            handle_permission_request(effects, message);
        } else {
            Json error_response = *base::parse_json(not_offered);
            error_response["id"] = id;
            effects.replies.push_back(std::move(error_response));
        }
        return effects;
    }
    if (method) {
        if (*method == "session/update")
            handle_update(effects, base::member(base::member(message, "params"), "update"));
        return effects;
    }
    if (!id.is_number_integer()) return effects;
    const Json& error = base::member(message, "error");
    const Json& result = base::member(message, "result");
    if (awaited_request_ && id == *awaited_request_)
        continue_after_response(effects, result, !error.is_null());
    if (id != initialize && id != new_session && id != prompt) return effects;
    if (!error.is_null()) throw_agent_error(error);
    if (id == initialize) open_session(effects, result);
    if (id == new_session) configure_session(effects, result);
    if (id == prompt) finish_turn(effects, result);
    return effects;
}

void Session::add_answer_text(MessageEffects& effects, const Json& update) {
    const Json& content = base::member(update, "content");
    const std::string_view text = base::text(content, "text");
    if (!base::text_equals(content, "type", "text") || text.empty() || is_mode_message(text)) return;
    if (service_error_) {
        *service_error_ += text;
        return;
    }
    const Json& part = base::member(update, "messageId");
    const bool is_other = begins_part_ || (!part.is_null() && !part_.is_null() && part != part_);
    if (is_other && answer_size_ > 0 && !last_text_.ends_with("\n\n")) effects.text = "\n\n";
    if (begins_part_) last_text_.clear();
    begins_part_ = false;
    if (!part.is_null()) part_ = part;
    effects.text += text;
    last_text_ += last_text_.empty() ? std::string{text} : effects.text;
    answer_size_ += effects.text.size();
    has_text_ = has_text_ || !base::trim(text).empty();
}

// Detects that the service has refused the request. Codex reports this like an answer, with the service's
// message as its text.
void Session::detect_service_error(const Json& update) {
    const Json& codex = base::member(base::member(update, "_meta"), "codex");
    const std::string_view state = base::text(base::member(codex, "threadStatus"), "type");
    if (state == "systemError") service_error_.emplace();
    if (state == "active") service_error_.reset();
}

void Session::handle_update(MessageEffects& effects, const Json& update) {
    const std::string_view kind = base::text(update, "sessionUpdate");
    if (kind == "agent_message_chunk") {
        add_answer_text(effects, update);
        effects.activity = calls_.steps(quirks_, true);
    } else if (kind == "plan") {
        effects.plan = read_plan(update);
    } else if (kind == "tool_call" || kind == "tool_call_update") {
        if (kind == "tool_call") effects.activity = calls_.steps(quirks_, true);
        const Json& call = calls_.add(update);
        if (const auto tool = tool_of(quirks_, call); tool && tool->name == "show_steps") {
            const Json& input = base::member(call, "rawInput");
            const Json& arguments = base::member(input, "arguments");
            if (Json steps = read_plan_steps(arguments.is_object() ? arguments : input); !steps.empty())
                effects.plan = std::move(steps);
        }
        effects.background = background_of(call, update);
        for (Json& step : calls_.steps(quirks_, false))
            effects.activity.push_back(std::move(step));
        effects.tool_result = read_tool_result(update);
        begins_part_ = true;
    } else if (kind == "session_info_update") {
        detect_service_error(update);
    } else if (kind == "usage_update") {
        const Json& origin = base::member(base::member(update, "_meta"), "_claude/origin");
        effects.is_over = has_ended_ && base::text_equals(origin, "kind", "task-notification");
    }
}

void Session::handle_permission_request(MessageEffects& effects, const Json& request) {
    const Json& params = base::member(request, "params");
    const Json call = calls_.add(base::member(params, "toolCall"));
    effects.activity = calls_.steps(quirks_, true);
    const std::optional<Tool> tool = tool_of(quirks_, call);
    const Verdict verdict = is_stopping_ ? Verdict::deny : check_permission(request_.permissions, call, tool);
    PermissionRequest permission_request{base::member(request, "id"), base::array(params, "options"),
                                         nullptr};
    if (verdict != Verdict::ask) {
        effects.replies.push_back(answer(permission_request, verdict == Verdict::allow));
        return;
    }
    permission_request.approval_request = describe_permission_request(call, tool, request_.permissions);
    effects.permission_request = std::move(permission_request);
}

Json Session::answer(const PermissionRequest& permission_request, bool allow) {
    if (is_stopping_) return reply(permission_request.id, {{"outcome", "cancelled"}});
    was_permission_denied_ = was_permission_denied_ || !allow;
    return reply(permission_request.id, choose_option(permission_request.options, allow));
}

std::optional<Json> Session::stop() {
    if (id_.empty()) return std::nullopt;
    is_stopping_ = true;
    return make_message("session/cancel");
}

void Session::finish_turn(MessageEffects& effects, const Json& result) {
    effects.activity = calls_.steps(quirks_, true);
    effects.is_over = has_ended_ = begins_part_ = true;
    usage_ = usage_record(result, agent_);
    if (service_error_ && !is_stopping_) {
        const Json error = base::parse_json(*service_error_).value_or(Json());
        throw_agent_error(
            {{"message", base::text(base::member(error, "error"), "message", base::trim(*service_error_))}});
    }
    const std::string_view reason = base::text(result, "stopReason", "end_turn");
    if (reason == "refusal" && !has_text_) throw Failure{"The agent refused this request"};
    // Some programs also end their turn after a refused permission.
    if (is_stopping_ || (reason == "cancelled" && !was_permission_denied_)) throw Failure{"Run cancelled"};
    if (!has_text_ && !was_permission_denied_) throw Failure{"The agent finished without an answer"};
}

}  // namespace providers::acp
