#include "browser/input.h"

#include <cmath>

#include "base/failure.h"
#include "base/text.h"
#include "browser_texts.h"

namespace browser {

namespace {

using Clock = std::chrono::steady_clock;

constexpr std::chrono::seconds just_now{3};
constexpr std::chrono::milliseconds patience{400};  // after this time, a busy page gets the click unchecked

// Copies the members of an event that have the same name in the DevTools protocol.
Json keep(const Json& event, std::initializer_list<const char*> names) {
    Json kept = Json::object();
    for (const char* const name : names)
        if (event.contains(name)) kept[name] = event[name];
    return kept;
}

void send_pointer(DevTools& devtools, const std::string& session, const Json& event, const char* type) {
    Json sent = keep(event, {"x", "y", "button", "buttons", "clickCount", "modifiers", "deltaX", "deltaY"});
    sent["type"] = type;
    devtools.tell("Input.dispatchMouseEvent", std::move(sent), session);
}

void send_key(DevTools& devtools, const std::string& session, const Json& event) {
    Json sent =
        keep(event, {"key", "code", "windowsVirtualKeyCode", "modifiers", "text", "autoRepeat", "location"});
    const bool writes = !base::text(event, "text").empty();
    sent["type"] = base::flag(event, "down") ? writes ? "keyDown" : "rawKeyDown" : "keyUp";
    devtools.tell("Input.dispatchKeyEvent", std::move(sent), session);
}

void send_text(DevTools& devtools, const std::string& session, const Json& event) {
    const std::string_view text = base::text(event, "text");
    if (!base::flag(event, "unfinished")) return devtools.tell("Input.insertText", {{"text", text}}, session);
    const std::size_t end = base::count_characters(text);
    devtools.tell("Input.imeSetComposition", {{"text", text}, {"selectionStart", end}, {"selectionEnd", end}},
                  session);
}

Json on_element(DevTools& devtools, const std::string& session, const Json& node, std::string_view function,
                Json arguments = Json::array()) {
    const Json object = devtools.ask("DOM.resolveNode", {{"backendNodeId", node}}, session, patience);
    const Json answer = devtools.ask("Runtime.callFunctionOn",
                                     {{"objectId", base::member(base::member(object, "object"), "objectId")},
                                      {"functionDeclaration", function},
                                      {"arguments", std::move(arguments)},
                                      {"returnByValue", true},
                                      {"userGesture", true}},
                                     session, patience);
    return base::member(base::member(answer, "result"), "value");
}

}  // namespace

Json Input::send(DevTools& devtools, const std::string& session, const Json& events) {
    for (const Json& event : events) {
        const std::string_view kind = base::text(event, "kind");
        if (kind == "press" || kind == "key") note_act();
        if (kind == "move") send_pointer(devtools, session, event, "mouseMoved");
        if (kind == "wheel") send_pointer(devtools, session, event, "mouseWheel");
        if (kind == "release") send_pointer(devtools, session, event, "mouseReleased");
        if (kind == "key") send_key(devtools, session, event);
        if (kind == "text") send_text(devtools, session, event);
        if (kind != "press") continue;
        const bool is_first = base::is_text(event, "button", "left");
        auto list = is_first ? list_at(devtools, session, base::number(event, "x"), base::number(event, "y"))
                             : std::nullopt;
        Json shown = list ? read_list(devtools, *list) : Json();
        if (shown.is_null()) {
            send_pointer(devtools, session, event, "mousePressed");
            continue;
        }
        devtools.tell("DOM.focus", {{"backendNodeId", list->node}}, list->session);
        const std::lock_guard held{mutex_};
        list_ = std::move(list);
        return shown;
    }
    return nullptr;
}

Json Input::read_list(DevTools& devtools, const Element& list) {
    try {
        return on_element(devtools, list.session, list.node, texts::read_menu);
    } catch (const Failure&) {
        return nullptr;
    }
}

std::optional<Input::Element> Input::list_at(DevTools& devtools, const std::string& session, double x,
                                             double y) const {
    try {
        devtools.ask("DOM.getDocument", {{"depth", 0}}, session, patience);
        const Json found = devtools.ask("DOM.getNodeForLocation",
                                        {{"x", std::lround(x)}, {"y", std::lround(y)}}, session, patience);
        const Json place{{"backendNodeId", base::member(found, "backendNodeId")}};
        const Json element = base::member(devtools.ask("DOM.describeNode", place, session, patience), "node");
        if (base::is_text(element, "nodeName", "SELECT")) return Element{session, place["backendNodeId"]};
        if (!base::is_text(element, "nodeName", "IFRAME")) return std::nullopt;
        const std::string inner = find_frame_(base::text(element, "frameId"));
        if (inner.empty()) return std::nullopt;
        const Json box = base::member(devtools.ask("DOM.getBoxModel", place, session, patience), "model");
        const Json& corners = base::array(box, "content");
        return list_at(devtools, inner, x - corners.at(0).get<double>(), y - corners.at(1).get<double>());
    } catch (const std::exception&) {
        return std::nullopt;  // the element gets the click itself
    }
}

void Input::choose(DevTools& devtools, int index) {
    std::optional<Element> list;
    {
        const std::lock_guard held{mutex_};
        list.swap(list_);
    }
    if (list)
        on_element(devtools, list->session, list->node, texts::choose, Json::array({{{"value", index}}}));
}

void Input::note_act() {
    const std::lock_guard held{mutex_};
    acted_ = Clock::now();
}

bool Input::has_just_acted() const {
    const std::lock_guard held{mutex_};
    return Clock::now() - acted_ < just_now;
}

}  // namespace browser
