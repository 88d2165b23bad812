#pragma once

#include "phone/request.h"

// Handlers for what the user creates on the phone. They return the new record's id and name; save_todo(),
// which also changes existing to-dos, returns the whole to-do.
namespace phone {

Json create_project(store::Connection& db, const Request& request);
Json create_agent(Computer& computer, const Request& request);
Json save_todo(store::Connection& db, const Request& request);

}  // namespace phone
