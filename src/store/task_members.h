#pragma once

// Members of a task's record that several rooms read. It stays JSON, so that members which nobody here knows
// live on.
namespace store::task {

// What was chosen for the run
inline constexpr const char* account = "accountSnapshot";  // as it was then
inline constexpr const char* mode = "executionMode";       // "chat", "project-read" or "work"
inline constexpr const char* access = "access";            // of work: "folder", "ask" or "full"
inline constexpr const char* work_folder = "workingFolderCanonical";
inline constexpr const char* work_copy = "sandbox";  // of that folder, where the agent works instead
inline constexpr const char* tools_off = "toolsOff";
inline constexpr const char* allowed_programs = "allowedCommands";
inline constexpr const char* own_setup = "personalSetup";  // the person's own plugins and skills go along
inline constexpr const char* browser = "agentBrowser";
inline constexpr const char* history = "historyScope";    // earlier chats to search: a project's, or "*"
inline constexpr const char* sources = "projectSources";  // folders that the person opened to agents
inline constexpr const char* packages = "nativeSkills";   // reviewed skills, with their files

inline constexpr const char* chosen_files = "chosenFiles";  // their paths, until they are stored for it

// What is sent
inline constexpr const char* messages = "requestMessages";
inline constexpr const char* earlier_messages = "contextSnapshot";  // of the conversation
inline constexpr const char* given = "given";  // what an earlier run was told beside its message

// What became of it
inline constexpr const char* restore_point = "checkpoint";
inline constexpr const char* follow_ups = "followUps";          // what the person added while it ran
inline constexpr const char* partial_answer = "partialOutput";  // what had come when it failed
inline constexpr const char* last_answer = "finalOutput";       // without the notes on the way
inline constexpr const char* late_steps = "lateSteps";  // the last ones that `activity` has no room for
inline constexpr const char* is_private = "private";    // its answer stays in its chat (private_answers.h)
inline constexpr const char* tried_accounts = "triedAccounts";
inline constexpr const char* attempts = "attempts";  // of other accounts or models, before the present one

// Runs that follow another by themselves
inline constexpr const char* continued = "continued";
inline constexpr const char* part_before = "partBefore";      // the run that gave the answer's part before
inline constexpr const char* earlier_parts = "earlierParts";  // earlier versions kept all that was said there
inline constexpr const char* for_task = "switchedForTask";    // with what the agent asked for

}  // namespace store::task
