// Commands for files that the user is about to send.
#include "app/commands/areas.h"
#include "app/services.h"
#include "app/session.h"
#include "attachments/previews.h"
#include "base/failure.h"

namespace app {

namespace {

Json inspect_attachments(Session&, const Arguments& arguments) {
    return base::or_fail("Could not look at the files",
                         [&] { return attachments::describe(arguments.texts("paths")); });
}

Json file_cards(Session&, const Arguments& arguments) {
    return attachments::file_cards(arguments.texts("paths"),
                                   arguments.optional_boolean("folders").value_or(false));
}

template <Json (*work)(const std::filesystem::path&)>
Json with_path(Session&, const Arguments& arguments) {
    return work(arguments.text("path"));
}

Json image_preview(Session&, const Arguments& arguments) {
    return attachments::picture_preview(arguments.text("path"),
                                        arguments.optional_boolean("small").value_or(false));
}

// Deletes old pasted files, except those that unsent drafts use.
void remove_old_pasted(Session& session) {
    try {
        store::LocalState* const state = session.local_state();
        const auto entries = state ? state->load() : std::map<std::string, std::string>{};
        const auto drafts = entries.find("chatDrafts");
        attachments::remove_old_pasted_files(session.folder(), drafts == entries.end() ? "" : drafts->second);
    } catch (const Failure&) {
        // Without the drafts, nothing tells which files are still needed.
    }
}

Json save_pasted_image(Session& session, const Arguments& arguments) {
    remove_old_pasted(session);
    return attachments::save_pasted_picture(session.folder(), arguments.text("mediaType"),
                                            arguments.text("data"),
                                            arguments.optional_text("madeOf").value_or(""))
        .string();
}

Json save_pasted_text(Session& session, const Arguments& arguments) {
    remove_old_pasted(session);
    return attachments::save_pasted_text(session.folder(), arguments.text("text"), arguments.text("name"))
        .string();
}

}  // namespace

std::vector<Command> attachment_commands() {
    return {
        {"inspect_attachments", {{"paths", Kind::texts}}, inspect_attachments},
        {"file_cards", {{"paths", Kind::texts}, {"folders", Kind::optional_boolean}}, file_cards},
        {"svg_preview", {{"path", Kind::text}}, with_path<attachments::svg_preview>},
        {"image_preview", {{"path", Kind::text}, {"small", Kind::optional_boolean}}, image_preview},
        {"image_to_convert", {{"path", Kind::text}}, with_path<attachments::picture_to_convert>},
        {"save_pasted_image",
         {{"mediaType", Kind::text}, {"data", Kind::text}, {"madeOf", Kind::optional_text}},
         save_pasted_image},
        {"save_pasted_text", {{"text", Kind::text}, {"name", Kind::text}}, save_pasted_text},
    };
}

}  // namespace app
