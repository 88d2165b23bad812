#include "knowledge/ideas/shared_list.h"

#include <algorithm>

#include "base/failure.h"
#include "base/ids.h"
#include "base/text.h"
#include "net/http.h"
#include "net/url.h"

namespace ideas {

namespace {

struct ApiCall {
    const char* method = "GET";
    std::string id;  // of a single idea; empty for the list
    Json body;
};

std::string url_of(const Json& link, const std::string& id) {
    std::string_view url = base::trim(base::text(link, "url"));
    while (url.ends_with('/'))
        url.remove_suffix(1);
    return std::string{url} + "/api/shared-quick-tasks" + (id.empty() ? "" : "/" + id);
}

net::Response send(const Json& link, const ApiCall& call, const std::stop_token& stop) {
    constexpr std::chrono::seconds timeout{10};
    net::Request request{.url = url_of(link, call.id),
                         .method = call.method,
                         .headers = {{"Authorization", "Bearer " + std::string{base::text(link, "token")}},
                                     {"User-Agent", "Tavrel"}},
                         .timeout = timeout,
                         .connect_timeout = timeout,
                         .max_bytes = 512 << 10,
                         .no_retry = !call.body.is_null(),
                         .stop = stop};
    if (!call.body.is_null()) {
        request.headers.emplace_back("Content-Type", "application/json");
        request.body = base::serialize_json(call.body);
    }
    try {
        return net::send(request);
    } catch (const net::HttpFailure& failure) {
        if (failure.reason == net::HttpFailure::too_large)
            throw Failure{"Shared ideas response exceeded 512 KiB"};
        throw Failure{failure.response_started ? "Shared ideas response was interrupted"
                                               : "ZelMail shared ideas are unreachable"};
    }
}

Json call_api(const Json& link, const ApiCall& call, const std::stop_token& stop = {}) {
    check_link(link);
    const net::Response response = send(link, call, stop);
    if (response.status == 401) {
        throw Failure{
            "ZelMail rejected the shared ideas token; use ZELFLOW_SHARED_TASKS_TOKEN, not the ZelBot read "
            "token"};
    }
    if (!response.is_success())
        throw Failure{"ZelMail shared ideas returned HTTP " + std::to_string(response.status)};
    std::optional<Json> answer = base::parse_json(response.body);
    if (!answer) throw Failure{"ZelMail shared ideas response is not valid JSON"};
    return *std::move(answer);
}

Json parse_idea(const Json& entry) {
    const std::string_view id = base::text(entry, "id");
    if (id.size() > 120 || !base::is_plain_id(id)) throw Failure{"Invalid shared task identifier"};
    const std::optional<std::string> title = base::optional_text(entry, "title");
    if (!title || title->size() > 8000) throw Failure{"Invalid shared task title"};
    const Json& done = base::member(entry, "done");
    if (!done.is_boolean()) throw Failure{"Invalid shared task completion state"};
    const std::optional<std::string> created = base::optional_text(entry, "createdAt");
    return {{"id", id},
            {"title", *title},
            {"done", done},
            {"createdAt", created && created->size() < 80 ? Json(*created) : Json()}};
}

}  // namespace

bool is_linked(const store::Record& link) {
    return link && base::flag(*link, "enabled");
}

void check_link(const Json& link) {
    const std::string_view url = base::text(link, "url");
    if (!net::parse_url(url)) throw Failure{"Enter the HTTPS ZelMail address"};
    if (!net::may_receive_key(url))
        throw Failure{"Use an HTTPS address without embedded credentials, query parameters or fragments"};
    const std::string_view token = base::text(link, "token");
    if (token.size() < 8 || token.size() > 500 || token.find_first_of("\r\n") != std::string_view::npos)
        throw Failure{"Enter the separate ZELFLOW_SHARED_TASKS_TOKEN for shared ideas"};
}

std::vector<Json> load_shared(const Json& link, const std::stop_token& stop) {
    constexpr std::size_t max_count = 100;
    const Json answer = call_api(link, {}, stop);
    const Json& tasks = base::member(answer, "tasks");
    if (!tasks.is_array()) throw Failure{"ZelMail did not return a shared tasks list"};
    std::vector<Json> ideas;
    for (std::size_t i = 0; i < std::min(tasks.size(), max_count); ++i) {
        Json idea = parse_idea(tasks[i]);
        const auto is_same = [&](const Json& known) { return known["id"] == idea["id"]; };
        if (std::ranges::none_of(ideas, is_same)) ideas.push_back(std::move(idea));
    }
    return ideas;
}

Json add_shared(const Json& link, const Json& idea) {
    return parse_idea(base::member(call_api(link, {.method = "POST", .body = idea}), "task"));
}

void set_shared_done(const Json& link, const std::string& id, bool done) {
    const Json answer = call_api(link, {.method = "PATCH", .id = id, .body = {{"done", done}}});
    const Json& idea = base::member(answer, "task");
    if (!base::text_equals(idea, "id", id) || base::member(idea, "done") != Json(done))
        throw Failure{"ZelMail did not confirm the idea update"};
}

}  // namespace ideas
