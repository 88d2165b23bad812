// Commands for file dialogs, and for files that a chat refers to.
#include <algorithm>

#include "app/commands/areas.h"
#include "app/session.h"
#include "chat/files_view.h"
#include "chat/open_files.h"

namespace app {

namespace {

using platform::FileDialog;

struct Purpose {
    std::string_view name;
    FileDialog dialog;
};

const std::vector<std::string> export_extensions = {"zip", "json", "jsonl"};

FileDialog dialog_for(std::string_view purpose) {
    static const Purpose purposes[] = {
        {"image", {.filter_name = "Images", .extensions = {"png", "jpg", "jpeg", "webp", "gif"}}},
        {"media",
         {.filter_name = "Media",
          .extensions = {"jpg", "jpeg", "png", "webp", "heic", "heif", "avif", "mp4", "mov", "webm"}}},
        {"photo",
         {.filter_name = "Images",
          .extensions = {"png", "jpg", "jpeg", "webp", "gif", "heic", "heif", "avif"}}},
        {"document",
         {.filter_name = "Documents",
          .extensions = {"pdf", "docx", "txt", "md", "markdown", "csv", "json", "html", "htm"}}},
        {"folder", {.kind = FileDialog::open_folder}},
        {"attachment", {}},
        {"executable", {}},  // programs have no file extension on Linux
    };
    const Purpose* const found = std::ranges::find(purposes, purpose, &Purpose::name);
    if (found != std::end(purposes)) return found->dialog;
    return {.filter_name = "Conversation exports", .extensions = export_extensions};
}

Json choose_file(Session& session, const Arguments& arguments) {
    FileDialog dialog = dialog_for(arguments.text("purpose"));
    dialog.file_name = arguments.optional_text("from").value_or("");
    const auto chosen = session.desktop.choose(dialog);
    return chosen.empty() ? Json() : Json(chosen.front().string());
}

Json choose_multiple(Session& session, std::string_view purpose) {
    FileDialog dialog = dialog_for(purpose);
    dialog.kind = FileDialog::open_files;
    Json paths = Json::array();
    for (const auto& path : session.desktop.choose(dialog))
        paths.push_back(path.string());
    return paths;
}

Json choose_files(Session& session, const Arguments& arguments) {
    return choose_multiple(session, arguments.text("purpose"));
}

Json choose_import_files(Session& session, const Arguments&) {
    return choose_multiple(session, "import");
}

Json open_local(Session& session, const Arguments& arguments) {
    chat::open_local(session.desktop, arguments.text("path"),
                     arguments.optional_boolean("folder").value_or(false));
    return nullptr;
}

Json reveal_file(Session& session, const Arguments& arguments) {
    chat::reveal_file(session.desktop, arguments.text("path"));
    return nullptr;
}

Json reveal_attachment(Session& session, const Arguments& arguments) {
    chat::reveal_attachment(session.desktop, session.folder(), arguments.text("path"));
    return nullptr;
}

template <Json (*work)(const store::Profile&, const Json&)>
Json with_profile(Services& services, const Json& payload) {
    return work(services.profile, payload);
}

}  // namespace

std::vector<Command> file_commands() {
    return {
        {"choose_file", {{"purpose", Kind::text}, {"from", Kind::optional_text}}, choose_file},
        {"choose_files", {{"purpose", Kind::text}}, choose_files},
        {"choose_import_files", {}, choose_import_files},
        {"open_local", {{"path", Kind::text}, {"folder", Kind::optional_boolean}}, open_local},
        {"reveal_file", {{"path", Kind::text}}, reveal_file},
        {"reveal_attachment", {{"path", Kind::text}}, reveal_attachment},
        {"files_action", action_and_payload,
         Actions{"Unknown files action",
                 {{"add", with_profile<chat::add_files>},
                  {"list", with_profile<chat::list_files>},
                  {"open", with_profile<chat::open_file>},
                  {"openFolder", with_profile<chat::open_project_folder>},
                  {"preview", with_profile<chat::preview_file>},
                  {"reveal", with_profile<chat::show_file>}}}},
    };
}

}  // namespace app
