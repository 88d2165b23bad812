#pragma once

#include <functional>
#include <glib-object.h>
#include <string>
#include <utility>

namespace window {

template <class Function>
struct SignalCall;

template <class Result, class... Arguments>
struct SignalCall<Result(Arguments...)> {
    static Result run(gpointer, Arguments... arguments, gpointer handler) {
        return (*static_cast<std::function<Result(Arguments...)>*>(handler))(arguments...);
    }
};

// Calls the handler with the signal's arguments, without its object, as long as the object exists:
//   on<gboolean(GdkEvent*)>(window, "delete-event", [](GdkEvent*) { return FALSE; });
template <class Function>
void on(gpointer object, const char* signal, std::function<Function> handler) {
    g_signal_connect_data(
        object, signal, G_CALLBACK(SignalCall<Function>::run),
        new std::function<Function>(std::move(handler)),
        [](gpointer function, GClosure*) { delete static_cast<std::function<Function>*>(function); },
        GConnectFlags{});
}

struct Unref {
    void operator()(gpointer object) const { g_object_unref(object); }
};
template <class Type>
using Object = std::unique_ptr<Type, Unref>;

struct Free {
    void operator()(gpointer memory) const { g_free(memory); }
};
using Text = std::unique_ptr<char, Free>;

}  // namespace window
