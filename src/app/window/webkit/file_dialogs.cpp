#include "app/window/webkit/file_dialogs.h"

#include "app/window/webkit/signals.h"

namespace window {
namespace {

GtkFileChooserAction action(platform::FileDialog::Kind kind) {
    switch (kind) {
        case platform::FileDialog::open_folder:
            return GTK_FILE_CHOOSER_ACTION_SELECT_FOLDER;
        case platform::FileDialog::save_file:
            return GTK_FILE_CHOOSER_ACTION_SAVE;
        default:
            return GTK_FILE_CHOOSER_ACTION_OPEN;
    }
}

// Returns a pattern such as "*.[pP][nN][gG]", since the dialog's patterns are case-sensitive.
std::string pattern(const std::string& extension) {
    std::string text = "*.";
    for (const char c : extension)
        if (g_ascii_isalpha(c))
            text.append({'[', g_ascii_tolower(c), g_ascii_toupper(c), ']'});
        else
            text += c;
    return text;
}

void set_filter(GtkFileChooser* chooser, const platform::FileDialog& dialog) {
    if (dialog.extensions.empty()) return;
    auto* filter = gtk_file_filter_new();
    if (!dialog.filter_name.empty()) gtk_file_filter_set_name(filter, dialog.filter_name.c_str());
    for (const auto& extension : dialog.extensions)
        gtk_file_filter_add_pattern(filter, pattern(extension).c_str());
    gtk_file_chooser_add_filter(chooser, filter);
}

std::vector<std::filesystem::path> chosen_paths(GtkFileChooser* chooser) {
    std::vector<std::filesystem::path> paths;
    auto* names = gtk_file_chooser_get_filenames(chooser);
    for (auto* name = names; name; name = name->next)
        paths.emplace_back(static_cast<const char*>(name->data));
    g_slist_free_full(names, g_free);
    return paths;
}

}  // namespace

FileDialogs::~FileDialogs() {
    for (auto* dialog : open_)
        g_object_unref(dialog);
}

void FileDialogs::open(GtkWindow* parent, const platform::FileDialog& dialog, Shell::OnChosen on_chosen) {
    auto* native = gtk_file_chooser_native_new(dialog.title.empty() ? nullptr : dialog.title.c_str(), parent,
                                               action(dialog.kind), nullptr, nullptr);
    auto* chooser = GTK_FILE_CHOOSER(native);
    gtk_file_chooser_set_select_multiple(chooser, dialog.kind == platform::FileDialog::open_files);
    gtk_file_chooser_set_do_overwrite_confirmation(chooser, TRUE);
    if (dialog.kind == platform::FileDialog::save_file)
        gtk_file_chooser_set_current_name(chooser, dialog.file_name.c_str());
    // For folders, `file_name` is the path of the folder in which the dialog starts.
    const bool has_start_folder =
        dialog.kind == platform::FileDialog::open_folder && !dialog.file_name.empty();
    gtk_file_chooser_set_current_folder(chooser,
                                        has_start_folder ? dialog.file_name.c_str() : last_folder_.c_str());
    set_filter(chooser, dialog);

    auto* shown = GTK_NATIVE_DIALOG(native);
    gtk_native_dialog_set_modal(shown, TRUE);
    open_.push_back(shown);
    on<void(gint)>(shown, "response", [this, shown, chooser, chosen = std::move(on_chosen)](gint response) {
        std::vector<std::filesystem::path> paths;
        if (response == GTK_RESPONSE_ACCEPT) paths = chosen_paths(chooser);
        if (!paths.empty()) last_folder_ = paths.front().parent_path();
        chosen(std::move(paths));
        std::erase(open_, shown);
        g_object_unref(shown);
    });
    gtk_native_dialog_show(shown);
}

}  // namespace window
