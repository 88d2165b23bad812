#pragma once

#include <webkit2/webkit2.h>

namespace window {

// Marks words that no dictionary of the person's languages knows. Without such a dictionary it marks nothing.
void check_spelling(WebKitWebContext* context);

}  // namespace window
