#pragma once

#include "base/json.h"

// Reads what the user has set up for Claude Code, Codex and other agents in their home: plugins, skills
// and tool servers. Runs none of it, and omits what can't be read.
namespace skills {

Json list_user_setup();

// Returns the tool servers that Claude Code and Codex start for the user, with the data that Tavrel
// needs to add them: [{name, from, command, args, env}].
Json user_tool_servers();

// Returns the full names of the plugins that are enabled in Claude Code.
Json enabled_claude_plugins();

// Lets Claude Code install a plugin from its official marketplace.
void install_claude_plugin(const std::string& name);

// Returns the plugins in that marketplace: [{name, description, installs}].
Json available_claude_plugins();

}  // namespace skills
