#pragma once

#include <gtk/gtk.h>
#include <string>

#include "app/window/shell.h"

namespace window {

// Asks the user to prove their identity to the operating system: with a password, or a fingerprint if that is
// set up.
void verify_user(GtkWindow* parent, const std::string& title, const std::string& language,
                 Shell::OnVerified on_verified);

}  // namespace window
