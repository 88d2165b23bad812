#pragma once

#include <webkit2/webkit2.h>

#include "app/window/shell.h"
#include "app/window/webkit/long_texts.h"

namespace window {

// `window.webkit.messageHandlers.tavrel.postMessage({command, args})` gives the page a promise of the
// answer's JSON text.
void answer_calls(WebKitUserContentManager* content, WebKitWebView* view, Program& program, LongTexts& texts);

bool is_own_address(const char* address);

}  // namespace window
