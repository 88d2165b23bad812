#include "app/window/webkit/calls.h"

#include <memory>

#include "app/window/webkit/signals.h"

namespace window {
namespace {

// A promise of the page. Only used on the window's thread.
struct Promise {
    Object<JSCContext> context;
    WebKitScriptMessageReply* reply;

    Promise(JSCValue* message, WebKitScriptMessageReply* webkit_reply)
        : context(JSC_CONTEXT(g_object_ref(jsc_value_get_context(message)))),
          reply(webkit_script_message_reply_ref(webkit_reply)) {}
    ~Promise() { webkit_script_message_reply_unref(reply); }
    Promise(const Promise&) = delete;
    Promise& operator=(const Promise&) = delete;

    void resolve(CallResult answer, LongTexts& texts) const {
        if (answer.failed)
            return webkit_script_message_reply_return_error_message(reply, answer.text.c_str());
        const Object<JSCValue> text{
            jsc_value_new_string(context.get(), texts.store_if_long(std::move(answer.text)).c_str())};
        webkit_script_message_reply_return_value(reply, text.get());
    }
};

// Callback for the answer, which may come on any thread. Settles the promise on the window's thread, or drops
// it there if no answer comes.
class Reply {
  public:
    Reply(Promise* promise, Program& program, LongTexts& texts)
        : promise_(promise), program_(program), texts_(texts) {}
    ~Reply() {
        if (promise_) program_.post([promise = promise_] { delete promise; });
    }
    Reply(const Reply&) = delete;
    Reply& operator=(const Reply&) = delete;

    void answer(CallResult answer) {
        program_.post([promise = std::exchange(promise_, nullptr), answer = std::move(answer),
                       &texts = texts_]() mutable {
            promise->resolve(std::move(answer), texts);
            delete promise;
        });
    }

  private:
    Promise* promise_;
    Program& program_;
    LongTexts& texts_;
};

std::string text_of(JSCValue* value) {
    return Text{jsc_value_to_string(value)}.get();
}

std::string json_of(JSCValue* value) {
    const Text json{jsc_value_to_json(value, 0)};
    return json ? json.get() : "{}";
}

}  // namespace

bool is_app_url(const char* url) {
    const std::string_view text = url ? url : "";
    return text.starts_with(assets::origin) && text.substr(assets::origin.size()).starts_with('/');
}

void answer_calls(WebKitUserContentManager* content, WebKitWebView* view, Program& program,
                  LongTexts& texts) {
    on<gboolean(JSCValue*, WebKitScriptMessageReply*)>(
        content, "script-message-with-reply-received::tavrel",
        [view, &program, &texts](JSCValue* message, WebKitScriptMessageReply* webkit_reply) {
            const Object<JSCValue> name{jsc_value_object_get_property(message, "command")};
            const Object<JSCValue> arguments{jsc_value_object_get_property(message, "args")};
            auto command = text_of(name.get());
            const auto reply = std::make_shared<Reply>(new Promise{message, webkit_reply}, program, texts);
            if (is_app_url(webkit_web_view_get_uri(view)))
                program.call(std::move(command), json_of(arguments.get()),
                             [reply](CallResult answer) { reply->answer(std::move(answer)); });
            else
                reply->answer({"Command " + command + " not allowed by ACL", true});
            return TRUE;
        });
    webkit_user_content_manager_register_script_message_handler_with_reply(content, "tavrel", nullptr);
}

}  // namespace window
