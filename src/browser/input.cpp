#include "browser/input.h"

#include <cmath>

#include "base/failure.h"
#include "base/text.h"
#include "browser_texts.h"

namespace browser {

namespace {

using Clock = std::chrono::steady_clock;

constexpr std::chrono::seconds recent{3};
constexpr std::chrono::milliseconds timeout{400};  // after this time, a busy page gets the click unchecked

// Copies the members of an event that have the same name in the DevTools protocol.
Json copy_members(const Json& event, std::initializer_list<const char*> names) {
    Json copied = Json::object();
    for (const char* const name : names)
        if (event.contains(name)) copied[name] = event[name];
    return copied;
}

void send_pointer(DevTools& devtools, const std::string& session, const Json& event, const char* type) {
    Json sent =
        copy_members(event, {"x", "y", "button", "buttons", "clickCount", "modifiers", "deltaX", "deltaY"});
    sent["type"] = type;
    devtools.send("Input.dispatchMouseEvent", std::move(sent), session);
}

void send_key(DevTools& devtools, const std::string& session, const Json& event) {
    Json sent = copy_members(
        event, {"key", "code", "windowsVirtualKeyCode", "modifiers", "text", "autoRepeat", "location"});
    const bool writes = !base::text(event, "text").empty();
    sent["type"] = base::flag(event, "down") ? writes ? "keyDown" : "rawKeyDown" : "keyUp";
    devtools.send("Input.dispatchKeyEvent", std::move(sent), session);
}

void send_text(DevTools& devtools, const std::string& session, const Json& event) {
    const std::string_view text = base::text(event, "text");
    if (!base::flag(event, "unfinished")) return devtools.send("Input.insertText", {{"text", text}}, session);
    const std::size_t end = base::count_characters(text);
    devtools.send("Input.imeSetComposition", {{"text", text}, {"selectionStart", end}, {"selectionEnd", end}},
                  session);
}

Json call_on_element(DevTools& devtools, const std::string& session, const Json& node,
                     std::string_view function, Json arguments = Json::array()) {
    const Json object = devtools.call("DOM.resolveNode", {{"backendNodeId", node}}, session, timeout);
    const Json answer = devtools.call("Runtime.callFunctionOn",
                                      {{"objectId", base::member(base::member(object, "object"), "objectId")},
                                       {"functionDeclaration", function},
                                       {"arguments", std::move(arguments)},
                                       {"returnByValue", true},
                                       {"userGesture", true}},
                                      session, timeout);
    return base::member(base::member(answer, "result"), "value");
}

}  // namespace

Json Input::send(DevTools& devtools, const std::string& session, const Json& events) {
    for (const Json& event : events) {
        const std::string_view kind = base::text(event, "kind");
        if (kind == "press" || kind == "key") record_activity();
        if (kind == "move") send_pointer(devtools, session, event, "mouseMoved");
        if (kind == "wheel") send_pointer(devtools, session, event, "mouseWheel");
        if (kind == "release") send_pointer(devtools, session, event, "mouseReleased");
        if (kind == "key") send_key(devtools, session, event);
        if (kind == "text") send_text(devtools, session, event);
        if (kind != "press") continue;
        const bool is_left_button = base::text_equals(event, "button", "left");
        auto list = is_left_button
                        ? select_at(devtools, session, base::number(event, "x"), base::number(event, "y"))
                        : std::nullopt;
        Json shown = list ? read_options(devtools, *list) : Json();
        if (shown.is_null()) {
            send_pointer(devtools, session, event, "mousePressed");
            continue;
        }
        devtools.send("DOM.focus", {{"backendNodeId", list->node}}, list->session);
        const std::lock_guard lock{mutex_};
        select_ = std::move(list);
        return shown;
    }
    return nullptr;
}

Json Input::read_options(DevTools& devtools, const Element& list) {
    try {
        return call_on_element(devtools, list.session, list.node, texts::read_menu);
    } catch (const Failure&) {
        return nullptr;
    }
}

std::optional<Input::Element> Input::select_at(DevTools& devtools, const std::string& session, double x,
                                               double y) const {
    try {
        devtools.call("DOM.getDocument", {{"depth", 0}}, session, timeout);
        const Json found = devtools.call("DOM.getNodeForLocation",
                                         {{"x", std::lround(x)}, {"y", std::lround(y)}}, session, timeout);
        const Json node_reference{{"backendNodeId", base::member(found, "backendNodeId")}};
        const Json element =
            base::member(devtools.call("DOM.describeNode", node_reference, session, timeout), "node");
        if (base::text_equals(element, "nodeName", "SELECT"))
            return Element{session, node_reference["backendNodeId"]};
        if (!base::text_equals(element, "nodeName", "IFRAME")) return std::nullopt;
        const std::string inner = find_frame_(base::text(element, "frameId"));
        if (inner.empty()) return std::nullopt;
        const Json box =
            base::member(devtools.call("DOM.getBoxModel", node_reference, session, timeout), "model");
        const Json& corners = base::array(box, "content");
        return select_at(devtools, inner, x - corners.at(0).get<double>(), y - corners.at(1).get<double>());
    } catch (const std::exception&) {
        return std::nullopt;  // the element gets the click itself
    }
}

void Input::choose_option(DevTools& devtools, int index) {
    std::optional<Element> list;
    {
        const std::lock_guard lock{mutex_};
        list.swap(select_);
    }
    if (list)
        call_on_element(devtools, list->session, list->node, texts::choose,
                        Json::array({{{"value", index}}}));
}

void Input::record_activity() {
    const std::lock_guard lock{mutex_};
    last_activity_ = Clock::now();
}

bool Input::has_just_acted() const {
    const std::lock_guard lock{mutex_};
    return Clock::now() - last_activity_ < recent;
}

}  // namespace browser
