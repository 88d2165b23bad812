#pragma once

#include <filesystem>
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
    // Where the person chose last. Left to itself, GTK begins with an empty list of recent files.
    std::filesystem::path folder_ = g_get_home_dir();
};

}  // namespace window
