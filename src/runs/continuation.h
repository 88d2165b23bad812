#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "runs/preparation.h"
#include "runs/request_text.h"

// Runs that continue where an earlier run stopped.
namespace runs {

// Returns the prompt of the next part, nullopt after ten parts.
std::optional<std::string> continuation_prompt(std::string_view prompt, std::string_view output);

// Whether the answer quotes a problem that the previous run had already reported.
bool repeats_problem(std::string_view prompt, std::string_view output);

// Returns the members of a task that tell who asked for it, if not the user, and what its agent received with
// the message. The next part and a retry keep them.
Json request_origin(const Json& task);

// Return the members of a task that refer to the earlier parts of its answer: for the task itself, and for
// the next part.
Json earlier_parts(const Json& task);
Json earlier_parts_for_next(const Json& task, const Continuation& requested);
FindTask task_loader(store::Connection& db);

// Returns the run with the latest part of the answer that began with `run`. null while another part is being
// prepared.
store::Record last_part(store::Connection& db, store::Record run);

// Returns the request for what the agent asked for at the end of its answer: another part, or the same
// request with more tools. nullopt if it asked for neither, or would not get any further.
std::optional<Request> next_request(const Json& task);

// Makes a task that is being prepared continue an earlier one. Throws if that one was deleted or belongs to
// another conversation.
void continue_earlier(Json& task, const EarlierWork& earlier);

}  // namespace runs
