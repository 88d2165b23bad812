#pragma once

#include <webkit2/webkit2.h>

namespace window {

// Enables spell checking with the dictionaries of the user's languages. Does nothing if none is installed.
void check_spelling(WebKitWebContext* context);

}  // namespace window
