#include "tools/approvals.h"

#include <algorithm>
#include <poll.h>
#include <set>
#include <thread>

#include "base/failure.h"
#include "base/files.h"
#include "base/ids.h"
#include "base/text.h"
#include "base/time.h"
#include "store/records.h"
#include "tools/server.h"

namespace tools {

namespace {

using std::chrono::steady_clock;
using store::Table;

constexpr std::size_t max_input_bytes = 512 << 10;
constexpr std::size_t max_file_bytes = 8 << 20;  // leaves room for escaping the input in JSON
constexpr std::chrono::minutes decision_timeout{30};
constexpr std::chrono::milliseconds poll_interval{500};
constexpr std::string_view request_extension = ".request.json";

constexpr const char* no_request = "This request no longer exists";
constexpr const char* not_saved = "Cannot save the decision";
constexpr const char* no_decision = "No decision in Tavrel within 30 minutes; the action was not performed";

bool is_valid_name(std::string_view name, std::size_t max_length, std::string_view extra_characters) {
    return !name.empty() && name.size() <= max_length && std::all_of(name.begin(), name.end(), [&](char c) {
        const int letter = c | 0x20;
        return (letter >= 'a' && letter <= 'z') || (c >= '0' && c <= '9') ||
               extra_characters.find(c) != std::string_view::npos;
    });
}

std::filesystem::path request_file(const std::filesystem::path& folder, std::string_view id) {
    return folder / (std::string{id} + std::string{request_extension});
}
std::filesystem::path decision_file(const std::filesystem::path& folder, std::string_view id) {
    return folder / (std::string{id} + ".decision.json");
}

// Returns nullopt if the file is missing or unreadable, and JSON null if it contains no valid JSON.
std::optional<Json> read_record(const std::filesystem::path& file) {
    try {
        return base::parse_json(base::read_file(file, max_file_bytes, false)).value_or(nullptr);
    } catch (const Failure&) {
        return std::nullopt;
    }
}

std::vector<std::string> always_allowed(const std::filesystem::path& folder) {
    const Json list = read_record(folder / "always.json").value_or(nullptr);
    const auto is_text = [](const Json& item) { return item.is_string(); };
    if (!list.is_array() || !std::all_of(list.begin(), list.end(), is_text)) return {};
    return list.get<std::vector<std::string>>();
}

Json deny(const char* reason) {
    return {{"behavior", "deny"}, {"message", reason}};
}

Json wait_for_decision(const std::filesystem::path& file, const Json& input,
                       const std::function<bool()>& is_over) {
    const auto end = steady_clock::now() + decision_timeout;
    while (steady_clock::now() <= end && !is_over()) {
        if (const auto decision = read_record(file)) {
            if (decision->is_null()) return deny(no_decision);
            if (!base::flag(*decision, "allow")) return deny(declined);
            return {{"behavior", "allow"}, {"updatedInput", input}};
        }
        std::this_thread::sleep_for(poll_interval);
    }
    return deny(no_decision);
}

// The mutex keeps two simultaneous answers from overwriting each other's tool.
void allow_in_run(const std::filesystem::path& folder, const std::string& tool) {
    static std::mutex mutex;
    const std::lock_guard lock{mutex};
    std::vector<std::string> allowed = always_allowed(folder);
    if (std::find(allowed.begin(), allowed.end(), tool) != allowed.end()) return;
    allowed.push_back(tool);
    base::or_fail(not_saved,
                  [&] { base::write_file(folder / "always.json", base::serialize_json(allowed)); });
}

void allow_for_agent(store::Connection& db, std::string_view run_id, const std::string& tool) {
    const store::Record task = store::load_record(db, Table::tasks, run_id);
    const store::Record agent =
        store::load_record(db, Table::agents, task ? base::text(*task, "agentId") : std::string_view{});
    if (!agent) return;
    std::vector<std::string> allowed = base::texts(*agent, "alwaysAllow");
    if (std::find(allowed.begin(), allowed.end(), tool) != allowed.end()) return;
    allowed.push_back(tool);
    Json changed = *agent;
    changed["alwaysAllow"] = allowed;
    store::save_record(db, Table::agents, changed);
}

std::string tool_to_allow(const std::filesystem::path& folder, std::string_view request_id) {
    const auto request = read_record(request_file(folder, request_id));
    if (!request) throw Failure{no_request};
    std::string tool{base::text(*request, "tool")};
    if (!is_valid_name(tool, 120, "-_")) {
        throw Failure{"This tool cannot be allowed for good; allow it once"};
    }
    return tool;
}

// Returns the text that a Write call would replace, so that the user sees it before the decision. Returns
// nullopt if there is none, or if it is too long or not a text.
std::optional<std::string> replaced_text(const Json& tool, const Json& input) {
    constexpr std::size_t max_compared_bytes = 128 << 10;
    const std::filesystem::path file = base::text(input, "file_path");
    if (tool != "Write" || !file.is_absolute()) return std::nullopt;
    try {
        std::string text = base::read_file(file, max_compared_bytes, false);
        const bool is_shown = base::is_utf8(text) && text.find('\0') == std::string::npos;
        return is_shown ? std::optional{std::move(text)} : std::nullopt;
    } catch (const std::exception&) {
        return std::nullopt;  // usually a new file
    }
}

// Whether the agent program has closed the connection, as when it is stopped. Doesn't read from the socket.
bool is_client_disconnected() {
    pollfd input{STDIN_FILENO, POLLRDHUP, 0};
    return ::poll(&input, 1, 0) > 0 && (input.revents & (POLLHUP | POLLRDHUP | POLLERR | POLLNVAL)) != 0;
}

}  // namespace

std::filesystem::path approval_folder(const std::filesystem::path& profile, std::string_view run_id) {
    if (!is_valid_name(run_id, 64, "-")) throw Failure{"Invalid run"};
    return profile / "tool-approvals" / run_id;
}

Json ask_for_approval(const std::filesystem::path& folder, const Json& arguments,
                      const std::function<bool()>& is_over) {
    const Json& tool = base::member(arguments, "tool_name");
    const Json& input = base::member(arguments, "input");
    const std::vector<std::string> allowed = always_allowed(folder);
    if (tool.is_string() && std::ranges::count(allowed, tool.get_ref<const std::string&>()) > 0) {
        return {{"behavior", "allow"}, {"updatedInput", input}};
    }
    std::string shown = input.dump(2, ' ', false, Json::error_handler_t::replace);
    if (shown.size() > max_input_bytes) {
        return deny(
            "This action is too long to review in Tavrel, so it was not performed. Split it into smaller "
            "steps.");
    }
    const std::string id = base::new_uuid();
    try {
        base::make_private_folder(folder);
        Json request{{"id", id}, {"tool", tool}, {"input", std::move(shown)}, {"at", base::now_seconds()}};
        if (auto before = replaced_text(tool, input)) request["before"] = std::move(*before);
        base::write_file(request_file(folder, id), base::serialize_json(request));
    } catch (const std::exception&) {
        return deny("Tavrel could not record the approval request");
    }
    Json answer = wait_for_decision(decision_file(folder, id), input, is_over);
    std::error_code ignored;
    if (!std::filesystem::exists(decision_file(folder, id), ignored))
        std::filesystem::remove(request_file(folder, id), ignored);  // nobody would receive the decision
    return answer;
}

void delete_requests(const std::filesystem::path& profile, std::string_view run_id) {
    try {
        std::filesystem::remove_all(approval_folder(profile, run_id));
    } catch (const std::exception&) {
        // The next start removes the remaining files.
    }
}

std::vector<Json> waiting_requests(const std::filesystem::path& profile, std::string_view run_id) {
    const std::filesystem::path folder = approval_folder(profile, run_id);
    std::set<std::string> names;
    std::error_code error;
    for (std::filesystem::directory_iterator at{folder, error}, end; !error && at != end;
         at.increment(error)) {
        names.insert(at->path().filename().string());
    }
    std::vector<Json> waiting;
    for (const std::string& name : names) {
        if (!name.ends_with(request_extension)) continue;
        const std::string id = name.substr(0, name.size() - request_extension.size());
        if (names.contains(decision_file({}, id).string())) continue;
        const auto request = read_record(folder / name);
        if (request && !request->is_null()) waiting.push_back(*request);
    }
    const auto time = [](const Json& request) {
        const Json& at = base::member(request, "at");
        return at.is_number_unsigned() ? at.get<std::int64_t>() : -1;
    };
    std::stable_sort(waiting.begin(), waiting.end(),
                     [&](const Json& a, const Json& b) { return time(a) < time(b); });
    return waiting;
}

void answer_request(store::Workspace& workspace, const std::filesystem::path& profile,
                    std::string_view run_id, std::string_view request_id, Answer answer) {
    const std::filesystem::path folder = approval_folder(profile, run_id);
    if (!is_valid_name(request_id, 64, "-") || !std::filesystem::exists(request_file(folder, request_id))) {
        throw Failure{no_request};
    }
    const bool is_permanent = answer.allow && answer.always;
    const std::string tool = is_permanent ? tool_to_allow(folder, request_id) : std::string{};
    if (is_permanent) allow_in_run(folder, tool);
    base::or_fail(not_saved, [&] {
        base::write_file(decision_file(folder, request_id), base::serialize_json({{"allow", answer.allow}}));
    });
    if (is_permanent) allow_for_agent(*workspace.lock(), run_id, tool);
}

void serve_approvals(const std::filesystem::path& profile, std::string_view run_id) {
    const std::filesystem::path folder = approval_folder(profile, run_id);
    const Json schema = {{"type", "object"},
                         {"properties",
                          {{"tool_name", {{"type", "string"}}},
                           {"input", {{"type", "object"}}},
                           {"tool_use_id", {{"type", "string"}}}}},
                         {"required", {"tool_name", "input"}}};
    const Json descriptor = {{"name", "approve"},
                             {"description", "Ask the Tavrel user to allow or deny one tool use."},
                             {"inputSchema", schema}};
    const auto approve = [&](const Json& arguments) {
        const std::string answer =
            base::serialize_json(ask_for_approval(folder, arguments, is_client_disconnected));
        return Json{{"content", {{{"type", "text"}, {"text", answer}}}}};
    };
    // The answer repeats the input, which can contain a whole file.
    serve(approval_server, {{.descriptor = descriptor, .run = approve, .is_long = true}});
}

}  // namespace tools
