#pragma once

#include <gtk/gtk.h>
#include <string>

#include "app/window/shell.h"

namespace window {

// Asks the user to prove their identity to the operating system: with a password, or a fingerprint if that is
// set up.
void ask_for_proof(GtkWindow* parent, const std::string& title, const std::string& language,
                   Shell::Proved proved);

}  // namespace window
