#include "app/window/webkit/pages.h"

#include "app/window/webkit/signals.h"

namespace window {
namespace {

struct Request {
    Program& program;
    std::string path;
    assets::Response response;
};

// Runs on a worker thread: decompressing a large script takes milliseconds, which would delay the window.
void load_response(GTask* task, gpointer, gpointer data, GCancellable*) {
    auto& request = *static_cast<Request*>(data);
    request.response = request.program.page(request.path);
    g_task_return_boolean(task, TRUE);
}

void finish_request(GObject* source, GAsyncResult* result, gpointer) {
    auto& request = *static_cast<Request*>(g_task_get_task_data(G_TASK(result)));
    respond(WEBKIT_URI_SCHEME_REQUEST(source), std::move(request.response));
}

void serve(WebKitURISchemeRequest* request, gpointer program) {
    const std::string_view url = webkit_uri_scheme_request_get_uri(request);
    const bool is_own = url.starts_with(assets::origin);
    const Object<GTask> task{g_task_new(request, nullptr, finish_request, nullptr)};
    g_task_set_task_data(task.get(),
                         new Request{*static_cast<Program*>(program),
                                     std::string{is_own ? url.substr(assets::origin.size()) : ""},
                                     {}},
                         [](gpointer data) { delete static_cast<Request*>(data); });
    g_task_run_in_thread(task.get(), load_response);
}

}  // namespace

void respond(WebKitURISchemeRequest* request, assets::Response response) {
    auto* bytes = new std::string{std::move(response.body)};
    const Object<GInputStream> stream{
        g_memory_input_stream_new_from_data(bytes->data(), static_cast<gssize>(bytes->size()), nullptr)};
    g_object_set_data_full(G_OBJECT(stream.get()), "bytes", bytes,
                           [](gpointer body) { delete static_cast<std::string*>(body); });

    const Object<WebKitURISchemeResponse> reply{
        webkit_uri_scheme_response_new(stream.get(), static_cast<gint64>(bytes->size()))};
    webkit_uri_scheme_response_set_status(reply.get(), static_cast<guint>(response.status), nullptr);
    webkit_uri_scheme_response_set_content_type(reply.get(), response.type.c_str());
    auto* headers = soup_message_headers_new(SOUP_MESSAGE_HEADERS_RESPONSE);
    soup_message_headers_append(headers, "Access-Control-Allow-Origin", std::string{assets::origin}.c_str());
    if (!response.policy.empty())
        soup_message_headers_append(headers, "Content-Security-Policy", response.policy.c_str());
    if (response.may_change) soup_message_headers_append(headers, "Cache-Control", "no-store");
    webkit_uri_scheme_response_set_http_headers(reply.get(), headers);
    webkit_uri_scheme_request_finish_with_response(request, reply.get());
}

void register_scheme(WebKitWebContext* context, const char* scheme, WebKitURISchemeRequestCallback serve,
                     gpointer data) {
    auto* security = webkit_web_context_get_security_manager(context);
    webkit_security_manager_register_uri_scheme_as_secure(security, scheme);
    webkit_security_manager_register_uri_scheme_as_cors_enabled(security, scheme);
    webkit_web_context_register_uri_scheme(context, scheme, serve, data, nullptr);
}

void serve_pages(WebKitWebContext* context, Program& program) {
    const std::string scheme{assets::origin.substr(0, assets::origin.find(':'))};
    register_scheme(context, scheme.c_str(), serve, &program);
}

}  // namespace window
