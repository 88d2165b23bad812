#pragma once

#include <gtk/gtk.h>
#include <vector>

#include "app/window/shell.h"

namespace window {

// The file dialogs that are open. Those left at the end are dropped unanswered.
class Dialogs {
  public:
    ~Dialogs();
    void open(GtkWindow* parent, const platform::FileDialog& dialog, Shell::Chosen chosen);

  private:
    std::vector<GtkNativeDialog*> open_;
};

}  // namespace window
