#pragma once

#include "runs/preparation.h"
#include "runs/routing.h"

namespace runs {

// A request while it becomes a task. Its steps read what they need here and add members and context to the
// task; one that fails refuses the request, and nothing of it stays.
struct Preparation {
    store::Connection& db;
    const std::filesystem::path& profile;
    const Request& request;
    const Route route;
    const Json conversation;    // {header, organization}, with the messages that may go along
    const store::Record agent;  // JSON null without one
    Json task;

    std::string_view project() const;  // empty: none
    std::string_view method() const { return base::text(*route.account, "method"); }
    bool is_work() const { return base::is_text(task, "executionMode", "work"); }
    void add_context(std::string_view text);
};
using PreparationStep = void (*)(Preparation&);

// What the rooms above this one add, each at its place in the order of preparation.cpp. Handed over once,
// before the first request; an empty place adds nothing.
struct PreparationSteps {
    PreparationStep business = nullptr;  // the user's business profile
    PreparationStep history = nullptr;   // passages of imported chats, where the request includes them
    PreparationStep environments = nullptr;
    PreparationStep connections = nullptr;
    PreparationStep skills = nullptr;
    PreparationStep marketing = nullptr;
    PreparationStep publishing = nullptr;
};
void set_preparation_steps(const PreparationSteps& steps);

}  // namespace runs
