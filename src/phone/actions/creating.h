#pragma once

#include "phone/request.h"

// What a person begins on the phone. The answers tell its id and name; of a task all of it.
namespace phone {

Json create_project(store::Connection& db, const Request& request);
Json create_agent(Computer& computer, const Request& request);
Json save_todo(store::Connection& db, const Request& request);

}  // namespace phone
