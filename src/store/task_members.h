#pragma once

// Members of a task's record that several folders use. The record stays JSON, so that unknown members are
// preserved.
namespace store::task {

// Settings of the run
inline constexpr const char* account = "accountSnapshot";  // the account at that time
inline constexpr const char* mode = "executionMode";       // "chat", "project-read" or "work"
inline constexpr const char* access = "access";            // for "work": "folder", "ask" or "full"
inline constexpr const char* work_folder = "workingFolderCanonical";
inline constexpr const char* work_copy = "sandbox";  // copy of that folder in which the agent works
inline constexpr const char* tools_off = "toolsOff";
inline constexpr const char* allowed_programs = "allowedCommands";
inline constexpr const char* personal_setup = "personalSetup";  // includes the user's own plugins and skills
inline constexpr const char* browser = "agentBrowser";
inline constexpr const char* history = "historyScope";         // earlier chats to search: a project's, or "*"
inline constexpr const char* sources = "projectSources";       // folders that the user shares with agents
inline constexpr const char* skill_packages = "nativeSkills";  // reviewed skills, with their files

inline constexpr const char* chosen_files = "chosenFiles";  // paths of attached files until they are stored

// Request
inline constexpr const char* messages = "requestMessages";
inline constexpr const char* earlier_messages = "contextSnapshot";  // earlier messages of the conversation
// Context that an earlier run received with its message.
inline constexpr const char* received_context = "given";

// Result
inline constexpr const char* restore_point = "checkpoint";
inline constexpr const char* follow_ups = "followUps";          // messages that the user added while it ran
inline constexpr const char* partial_answer = "partialOutput";  // text received before it failed
inline constexpr const char* last_answer = "finalOutput";       // without intermediate messages
inline constexpr const char* last_steps = "lateSteps";  // the last ones, for which `activity` has no space
inline constexpr const char* is_private = "private";    // the answer stays in its chat (private_answers.h)
inline constexpr const char* tried_accounts = "triedAccounts";
inline constexpr const char* attempts = "attempts";  // earlier attempts, with other accounts or models

// Runs that automatically continue another one
inline constexpr const char* continued = "continued";
inline constexpr const char* previous_part = "partBefore";    // the run with the previous part of the answer
inline constexpr const char* earlier_parts = "earlierParts";  // all previous parts, in runs of old versions
// Restarted with what the agent asked for.
inline constexpr const char* restarted_for_task = "switchedForTask";

}  // namespace store::task
