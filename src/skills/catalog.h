#pragma once

#include "base/json.h"

// What the person has set up for Claude Code, Codex and others in their own home: plugins, skills, tool
// servers. Looked at, never run; what can't be read is left out.
namespace skills {

Json list_own_setup();

// The tool servers that Claude Code and Codex start for the person, with what the person's own setting needs
// of them: [{name, from, command, args, env}].
Json own_tool_servers();

// The plugins that are switched on in Claude Code, by their full names.
Json own_claude_plugins();

// Has Claude Code install a plugin of its official marketplace.
void install_claude_plugin(const std::string& name);

// What that marketplace offers: [{id, name, description, installs}].
Json offered_claude_plugins();

}  // namespace skills
