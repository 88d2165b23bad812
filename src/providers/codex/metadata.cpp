// Account data from Codex, through the server that it offers to editors. No model is asked.
#include <tavrel_version.h>

#include "accounts/observation.h"
#include "accounts/record.h"
#include "accounts/reports.h"
#include "base/failure.h"
#include "base/text.h"
#include "platform/line_reader.h"
#include "platform/output_tail.h"
#include "providers/agent_process.h"
#include "providers/codex/codex.h"
#include "store/chats/efforts.h"

namespace providers {

namespace {

using accounts::short_text;
using std::chrono::milliseconds;
using std::chrono::seconds;
using Clock = std::chrono::steady_clock;

constexpr const char* not_signed_in = "The selected Codex profile is not authenticated";
constexpr std::size_t max_line_bytes = 2 << 20;
constexpr std::size_t max_response_bytes = 8 << 20;

// Sends one request at a time to the server and refuses the server's own requests.
class AppServer {
  public:
    AppServer(const platform::Program& program, const std::stop_token& stop)
        : child_(base::or_fail("Cannot launch official Codex metadata service",
                               [&] { return platform::Child{program}; })),
          lines_(child_.output(), max_line_bytes),
          errors_(child_.errors(), 1024),
          stop_(stop) {}

    Json call(int id, const char* method, const Json& parameters, milliseconds limit = milliseconds::max()) {
        send({{"id", id}, {"method", method}, {"params", parameters}});
        const Clock::time_point begin = Clock::now();
        std::size_t read = 0;
        for (;;) {
            const auto remaining =
                limit == milliseconds::max()
                    ? limit
                    : limit - std::chrono::duration_cast<milliseconds>(Clock::now() - begin);
            const std::string_view line = next_line(std::min<milliseconds>(remaining, seconds{8}));
            read += line.size() + 1;
            if (read > max_response_bytes) throw Failure{"CLI metadata exceeded size limit"};
            const Json message = base::parse_json(line).value_or(Json{});
            const Json& message_id = base::member(message, "id");
            if (message_id.is_number_unsigned() && message_id == id) return result_of(message);
            if (message.contains("id") && message.contains("method")) refuse(message_id);
        }
    }

    void send(const Json& message) {
        if (!child_.write(base::serialize_json(message) + "\n"))
            throw Failure{"CLI metadata input unavailable"};
    }

  private:
    static Json result_of(const Json& answer) {
        const Json& error = base::member(answer, "error");
        if (error.is_null()) return base::member(answer, "result");
        // Example: "… your refresh token has expired. Please log out and sign in again."
        if (base::text(error, "message").find("sign in again") != std::string_view::npos)
            throw Failure{not_signed_in, accounts::signed_out};
        throw Failure{"Official CLI did not provide this metadata method"};
    }
    void refuse(const Json& id) {
        send({{"error", {{"code", -32601}, {"message", "Metadata-only client; actions disabled"}}},
              {"id", id}});
    }
    std::string_view next_line(milliseconds wait) {
        using Result = platform::LineReader::Result;
        std::string_view line;
        switch (lines_.next(line, std::max(wait, milliseconds{0}), stop_)) {
            case Result::line:
                if (!base::is_utf8(line)) throw Failure{"CLI metadata stream failed"};
                return line;
            case Result::end:
                throw Failure{"CLI metadata stream closed"};
            case Result::too_long:
                throw Failure{"CLI metadata exceeded size limit"};
            case Result::timed_out:
            case Result::stopped:
                break;
        }
        throw Failure{"CLI metadata method timed out"};
    }

    platform::Child child_;
    platform::LineReader lines_;
    platform::OutputTail errors_;  // drained, so that the program never blocks on it
    std::stop_token stop_;
};

// Returns nullopt if the program doesn't report the data, or not in time.
template <class Work>
std::optional<Json> call_or_none(Work&& work) {
    try {
        return work();
    } catch (const Failure&) {
        return std::nullopt;
    }
}

Json efforts_of(const Json& model) {
    Json efforts = Json::array();
    for (const Json& effort : base::array(model, "supportedReasoningEfforts")) {
        const std::string_view word = base::text(effort, "reasoningEffort");
        if (std::ranges::count(store::efforts, word) > 0) efforts.push_back(word);
    }
    return efforts;
}

bool is_model_id(std::string_view id) {
    constexpr std::size_t max_length = 179;
    if (id.empty() || id.size() > max_length) return false;
    while (!id.empty()) {
        if (base::is_control(base::next_character(id))) return false;
    }
    return true;
}

void add_models(Json& models, const Json& page) {
    constexpr std::size_t limit = 100;
    const Json& reported = base::array(page, "data");
    for (std::size_t i = 0; i < std::min(reported.size(), limit); ++i) {
        const std::string_view id = base::text(reported[i], "model", base::text(reported[i], "id"));
        const bool is_known = std::ranges::any_of(
            models, [&](const Json& model) { return base::text_equals(model, "id", id); });
        if (!is_model_id(id) || is_known || base::flag(reported[i], "hidden")) continue;
        models.push_back({{"id", id},
                          {"name", short_text(reported[i], "displayName")},
                          {"isDefault", base::flag(reported[i], "isDefault")},
                          {"efforts", efforts_of(reported[i])},
                          {"defaultEffort", short_text(reported[i], "defaultReasoningEffort")}});
    }
}

// Returns the available models, null if not even the first page was received.
Json read_models(AppServer& server) {
    constexpr int max_pages = 5;
    Json models;
    Json cursor;
    for (int page = 0; page < max_pages; ++page) {
        const auto reported = call_or_none([&] {
            return server.call(10 + page, "model/list",
                               {{"cursor", cursor}, {"includeHidden", false}, {"limit", 100}});
        });
        if (!reported) break;
        if (models.is_null()) models = Json::array();
        add_models(models, *reported);
        cursor = base::member(*reported, "nextCursor");
        if (cursor.is_null()) break;
    }
    return models;
}

Json limits_in(const Json& reported) {
    Json limits = Json::array();
    const Json& by_id = base::member(reported, "rateLimitsByLimitId");
    const Json& single = base::member(reported, "rateLimits");
    const Json buckets = by_id.is_object()    ? accounts::first_rate_limit_values(by_id)
                         : single.is_object() ? Json::array({single})
                                              : Json::array();
    for (const Json& bucket : buckets) {
        limits.push_back({{"id", short_text(bucket, "limitId")},
                          {"name", short_text(bucket, "limitName")},
                          {"plan", short_text(bucket, "planType")},
                          {"primary", accounts::normalize_limit_window(base::member(bucket, "primary"))},
                          {"secondary", accounts::normalize_limit_window(base::member(bucket, "secondary"))},
                          {"reached", short_text(bucket, "rateLimitReachedType")}});
    }
    return limits;
}

Json activity_in(const Json& reported) {
    Json activity = Json::object();
    for (const char* const name : {"lifetimeTokens", "peakDailyTokens"}) {
        const Json& count = base::member(base::member(reported, "summary"), name);
        activity[name] = count.is_number_unsigned() ? count : Json{};
    }
    return activity;
}

platform::Program app_server(const std::filesystem::path& profile_folder, const Json& account) {
    platform::Program program = prepare_agent(profile_folder, account);
    program.folder = metadata_folder(profile_folder);
    std::vector<std::string>& arguments = program.arguments;
    arguments.insert(arguments.end(), {"app-server", "--listen", "stdio://"});
    for (const char* const feature : {"hooks", "plugins", "apps", "code_mode_host", "multi_agent"})
        arguments.insert(arguments.end(), {"--disable", feature});
    arguments.insert(arguments.end(), {"-c", "mcp_servers={}"});
    return program;
}

Json ask_for_account(AppServer& server) {
    server.call(1, "initialize", {{"clientInfo", {{"name", "tavrel"}, {"version", platform::version}}}});
    base::or_fail("CLI metadata handshake failed", [&] { server.send({{"method", "initialized"}}); });
    return server.call(2, "account/read", {{"refreshToken", false}});
}

bool asks_for_sign_in(const Json& reported) {
    return base::flag(reported, "requiresOpenaiAuth", true);
}

}  // namespace

bool codex_needs_sign_in(const std::filesystem::path& profile_folder, const Json& account,
                         const std::stop_token& stop) {
    try {
        AppServer server{app_server(profile_folder, account), stop};
        return asks_for_sign_in(ask_for_account(server));
    } catch (const Failure&) {
        return true;  // older versions don't report it
    }
}

Json observe_codex(const std::filesystem::path& profile_folder, const Json& account,
                   const std::stop_token& stop) {
    constexpr seconds timeout{3};  // the limits come from a remote server
    AppServer server{app_server(profile_folder, account), stop};
    const Json reported = ask_for_account(server);
    const Json& user = base::member(reported, "account");
    if (user.is_null() && asks_for_sign_in(reported)) throw Failure{not_signed_in, accounts::signed_out};

    const Json models = read_models(server);
    const auto limits =
        call_or_none([&] { return server.call(3, "account/rateLimits/read", Json::object(), timeout); });
    const auto activity =
        call_or_none([&] { return server.call(30, "account/usage/read", Json::object(), timeout); });

    const Json& email = base::member(user, "email");
    Json organisation = base::member(base::member(reported, "workspaceRouting"), "chatgptAccountId");
    if (organisation.is_null()) organisation = base::member(limits.value_or(Json{}), "accountId");
    return {{"plan", short_text(user, "planType")},
            {"identityGroup", accounts::identity_group("codex", {email, organisation})},
            {"identityIsPartial", organisation.is_null() && !limits},
            {"identityEmail", short_text(user, "email")},
            {"limits", limits_in(limits.value_or(Json{}))},
            {"limitsStatus", limits ? "reported" : "not-reported"},
            {"models", models.is_null() ? Json::array() : models},
            {"modelCatalogStatus", models.is_null() ? "not-reported" : "catalog-only-access-not-verified"},
            {"activity", activity ? activity_in(*activity) : Json{}},
            {"source",
             "Official Codex app-server account/read, account/rateLimits/read, model/list and "
             "account/usage/read"}};
}

}  // namespace providers
