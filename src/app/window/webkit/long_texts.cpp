#include "app/window/webkit/long_texts.h"

#include "app/window/webkit/calls.h"
#include "app/window/webkit/pages.h"
#include "app/window/webkit/signals.h"

namespace window {
namespace {

constexpr std::size_t min_stored_length = 1 << 20;
constexpr std::string_view call_prefix = "ipc://localhost/call/";
constexpr std::string_view answer_prefix = "ipc://localhost/answer/";

void read_body(GTask* task, gpointer request, gpointer data, GCancellable*) {
    auto& body = *static_cast<std::string*>(data);
    const Object<GInputStream> stream{
        webkit_uri_scheme_request_get_http_body(WEBKIT_URI_SCHEME_REQUEST(request))};
    std::string piece(1 << 20, '\0');
    gssize size = 0;
    while (stream &&
           (size = g_input_stream_read(stream.get(), piece.data(), piece.size(), nullptr, nullptr)) > 0)
        body.append(piece, 0, static_cast<std::size_t>(size));
    g_task_return_boolean(task, size == 0);
}

// Returns a callback that answers the request from any thread.
std::function<void(CallResult)> reply_to(WebKitURISchemeRequest* request, Program& program) {
    g_object_ref(request);
    return [request, &program](CallResult answer) {
        program.post([request, answer = std::move(answer)]() mutable {
            respond(request, {answer.failed ? 400 : 200, "application/json", {}, std::move(answer.text)});
            g_object_unref(request);
        });
    };
}

void forward_call(GObject* source, GAsyncResult* result, gpointer program_data) {
    auto* request = WEBKIT_URI_SCHEME_REQUEST(source);
    auto& program = *static_cast<Program*>(program_data);
    auto& body = *static_cast<std::string*>(g_task_get_task_data(G_TASK(result)));
    const std::string command{
        std::string_view{webkit_uri_scheme_request_get_uri(request)}.substr(call_prefix.size())};
    program.call(command, std::move(body), reply_to(request, program));
}

}  // namespace

void LongTexts::serve(WebKitWebContext* context) {
    register_scheme(
        context, "ipc",
        [](WebKitURISchemeRequest* request, gpointer self) {
            static_cast<LongTexts*>(self)->handle_request(request);
        },
        this);
}

std::string LongTexts::store_if_long(std::string answer) {
    if (answer.size() < min_stored_length) return answer;
    const auto url = std::string{answer_prefix} + std::to_string(++last_id_);
    answers_.emplace(url, std::move(answer));
    return url;
}

void LongTexts::handle_request(WebKitURISchemeRequest* request) {
    const std::string url = webkit_uri_scheme_request_get_uri(request);
    const bool allowed = is_app_url(webkit_web_view_get_uri(webkit_uri_scheme_request_get_web_view(request)));
    if (auto stored = answers_.extract(url); allowed && stored)
        return respond(request, {200, "application/json", {}, std::move(stored.mapped())});
    if (!allowed || !url.starts_with(call_prefix)) return respond(request, {404, "text/plain", {}, {}});
    const Object<GTask> task{g_task_new(request, nullptr, forward_call, &program_)};
    g_task_set_task_data(task.get(), new std::string,
                         [](gpointer body) { delete static_cast<std::string*>(body); });
    g_task_run_in_thread(task.get(), read_body);
}

}  // namespace window
