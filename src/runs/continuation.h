#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "runs/preparation.h"
#include "runs/request_text.h"

// Work that goes on where an earlier run stopped.
namespace runs {

// The prompt of the next part; nothing when the request has had ten already.
std::optional<std::string> continuation_prompt(std::string_view prompt, std::string_view output);

// Whether the answer quotes an obstacle that the run before had reported already.
bool reports_same_obstacle(std::string_view prompt, std::string_view output);

// The members of a task that tell who asked for it, if not the person, and what its agent was given. That
// stays the same in its next part, and when it is tried again.
Json asked_with(const Json& task);

// The members of a task that lead to what its answer has said before it, and those of the next one.
Json parts_before(const Json& task);
Json parts_before_next(const Json& task, const FollowUp& wish);
FindTask stored_in(store::Connection& db);

// The run that gave the last part so far of the answer that began with this one; null while another part is
// only being prepared.
store::Record last_part(store::Connection& db, store::Record run);

// What the agent asked for at the end of its answer: another part, or the same again with more tools. Nothing
// where it asked for neither, or would only get as far as before.
std::optional<Request> next_request(const Json& task);

// Lets the task that is being prepared go on with the earlier one. Fails when that was removed or belongs to
// another conversation.
void continue_earlier(Json& task, const Earlier& earlier);

}  // namespace runs
