#include <X11/Xlib.h>

#include "driver.h"

namespace driver {

void Screen::close_windows() const {
    Display* const display = ::XOpenDisplay(display_.c_str());
    if (!display) return;
    Window root = 0;
    Window parent = 0;
    Window* windows = nullptr;
    unsigned count = 0;
    ::XQueryTree(display, DefaultRootWindow(display), &root, &parent, &windows, &count);
    for (unsigned i = 0; i < count; ++i) {
        XEvent event{};
        event.xclient.type = ClientMessage;
        event.xclient.window = windows[i];
        event.xclient.message_type = ::XInternAtom(display, "WM_PROTOCOLS", False);
        event.xclient.format = 32;
        event.xclient.data.l[0] = static_cast<long>(::XInternAtom(display, "WM_DELETE_WINDOW", False));
        XWindowAttributes attributes{};
        if (::XGetWindowAttributes(display, windows[i], &attributes) && attributes.map_state == IsViewable)
            ::XSendEvent(display, windows[i], False, NoEventMask, &event);
    }
    if (windows) ::XFree(windows);
    ::XCloseDisplay(display);
}

}  // namespace driver
