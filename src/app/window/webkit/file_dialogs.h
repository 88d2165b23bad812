#pragma once

#include <filesystem>
#include <gtk/gtk.h>
#include <vector>

#include "app/window/shell.h"

namespace window {

// The open file dialogs. Those still open at the end are closed without an answer.
class FileDialogs {
  public:
    ~FileDialogs();
    void open(GtkWindow* parent, const platform::FileDialog& dialog, Shell::OnChosen on_chosen);

  private:
    std::vector<GtkNativeDialog*> open_;
    // Folder of the last choice. Without one, GTK starts with an empty list of recent files.
    std::filesystem::path last_folder_ = g_get_home_dir();
};

}  // namespace window
