#pragma once

#include <gtk/gtk.h>
#include <string>

#include "app/window/shell.h"

namespace window {

// Lets the person at the computer prove who they are, as the system itself asks them: with a password, or a
// finger where that is set up.
void ask_for_proof(GtkWindow* parent, const std::string& title, const std::string& language,
                   Shell::Proved proved);

}  // namespace window
