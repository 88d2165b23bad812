#include "runs/notes.h"

#include "base/failure.h"
#include "store/chats/conversations.h"
#include "store/chats/messages.h"
#include "store/purposes.h"
#include "store/tasks.h"

namespace runs {

void post_note(store::Connection& db, const Json& task, const std::string& text, const Json& more) {
    const Json& chat = store::chat_of(task);
    const std::string conversation = chat.is_string() ? chat.get<std::string>() : "";
    if (!store::purpose_of(task).answers_in_chat || !store::conversation_exists(db, conversation)) return;
    Json metadata = {
        {"taskId", base::member(task, "id")}, {"model", base::member(task, "model")}, {"tavrelNote", true}};
    if (more.is_object()) metadata.update(more);
    store::append_message(db, conversation, "assistant", text, metadata);
}

void post_note(store::Profile& profile, const Json& task, const std::string& text, const Json& more) {
    try {
        const auto db = profile.workspace.lock();
        post_note(*db, task, text, more);
    } catch (const Failure&) {
        // The note only informs the user, so the run goes on without it.
    }
}

}  // namespace runs
