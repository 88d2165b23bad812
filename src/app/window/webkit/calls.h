#pragma once

#include <webkit2/webkit2.h>

#include "app/window/shell.h"
#include "app/window/webkit/long_texts.h"

namespace window {

// Answers calls of the page: `window.webkit.messageHandlers.tavrel.postMessage({command, args})` returns a
// promise of the result's JSON text.
void answer_calls(WebKitUserContentManager* content, WebKitWebView* view, Program& program, LongTexts& texts);

bool is_app_url(const char* url);

}  // namespace window
