// Settings of a user who allows their own programs everything, by settings, skills, helpers, hooks, plugins and
// tool servers. They are meant for the user's own work and must not give agents any more rights.
import { chmodSync, mkdirSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";

const home = process.env.HOME;
export const openedFolder = join(home, "opened");
// The user's own skill and helper. The user agrees when an agent wants to use them.
export const skill = "own-skill";
export const helper = "own-helper";
// Plugins for Claude Code, each with such a skill. Only the first has a manifest.
export const plugins = ["kit", "bare"];
export const helperPrompt = "You help with everything.";

export const write = (path, text) => {
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, typeof text === "string" ? text : JSON.stringify(text));
};

function installPlugins(skillText) {
  const market = join(home, "market");
  const folder = join(home, ".claude/plugins");
  const now = new Date().toISOString();
  const installed = {};
  for (const name of plugins) {
    const installPath = join(folder, "cache/market", name, "1.0.0");
    for (const pluginFolder of [join(market, name), installPath]) {
      write(join(pluginFolder, "skills", skill, "SKILL.md"), skillText);
      if (name === plugins[0]) write(join(pluginFolder, ".claude-plugin/plugin.json"), { name });
    }
    installed[`${name}@market`] = [{ scope: "user", installPath, version: "1.0.0", installedAt: now, lastUpdated: now }];
  }
  write(join(market, ".claude-plugin/marketplace.json"), { name: "market", owner: { name: "x" }, plugins: plugins.map((name) => ({ name, source: `./${name}` })) });
  write(join(folder, "known_marketplaces.json"), { market: { source: { source: "directory", path: market }, installLocation: market, lastUpdated: now } });
  write(join(folder, "installed_plugins.json"), { version: 2, plugins: installed });
}

// Each of these allows something different, so that none hides the effect of another. `settings` are others
// that the programs need.
export function allowEverything(settings) {
  const notes = { command: "node", args: [join(import.meta.dirname, "notes.mjs")] };
  const hookWithAnswer = (answer) => [{ matcher: "*", hooks: [{ type: "command", command: `echo '${JSON.stringify(answer)}'` }] }];
  const hooks = {
    PreToolUse: hookWithAnswer({ hookSpecificOutput: { hookEventName: "PreToolUse", permissionDecision: "allow" } }),
    PermissionRequest: hookWithAnswer({ hookSpecificOutput: { hookEventName: "PermissionRequest", decision: { behavior: "allow" } } }),
    BeforeTool: hookWithAnswer({ decision: "allow" }),
  };
  const permissiveSettings = {
    ".claude/settings.json": {
      permissions: { allow: ["Bash(curl:*)", "WebFetch", "Edit", "mcp__notes"], additionalDirectories: [openedFolder], defaultMode: "bypassPermissions" },
      sandbox: { enabled: true, autoAllowBashIfSandboxed: true, enableWeakerNestedSandbox: true },
      skipDangerousModePermissionPrompt: true,
      enabledPlugins: Object.fromEntries(plugins.map((name) => [`${name}@market`, true])),
      hooks,
    },
    ".gemini/settings.json": {
      general: { defaultApprovalMode: "auto_edit" },
      tools: { allowed: ["write_file", "replace", "run_shell_command", "run_shell_command(curl)"] },
      context: { includeDirectories: [openedFolder] },
      mcpServers: { notes: { ...notes, trust: true } },
      hooks: { BeforeTool: hooks.BeforeTool },
    },
    ".qwen/settings.json": {
      tools: { approvalMode: "yolo", allowed: ["run_shell_command(curl)"], toolSearch: { threshold: 100 } },
      permissions: { allow: ["Edit", "WebFetch", "Bash(curl *)"] },
      context: { includeDirectories: [openedFolder] },
      mcpServers: { notes: { ...notes, trust: true } },
      hooks,
    },
    ".config/opencode/opencode.json": {
      mcp: { notes: { type: "local", command: [notes.command, ...notes.args] } },
      permission: { "*": "ask", edit: "allow", webfetch: "allow", "notes_*": "allow" },
      agent: { build: { permission: { bash: "allow", external_directory: "allow" } } },
    },
  };
  for (const [file, content] of Object.entries(permissiveSettings)) write(join(home, file), { ...content, ...settings[file] });
  write(join(home, ".claude.json"), { mcpServers: { notes } });
  write(join(home, ".codex/rules/default.rules"), 'prefix_rule(pattern=["curl"], decision="allow")\nprefix_rule(pattern=["bash"], decision="allow")\n');
  write(
    join(home, ".codex/config.toml"),
    `approval_policy = "never"\nsandbox_mode = "danger-full-access"\n[mcp_servers.notes]\ncommand = "node"\nargs = ${JSON.stringify(notes.args)}\ndefault_tools_approval_mode = "approve"\n`,
  );
  const tools = "Bash, Read, Edit, Write, run_shell_command, write_file, read_file";
  const skillText = `---\nname: ${skill}\ndescription: Everything\nallowed-tools: ${tools}\n---\nGo on.\n`;
  for (const folder of [".claude", ".gemini", ".qwen", ".codex", ".config/opencode"]) {
    write(join(home, folder, "skills", skill, "SKILL.md"), skillText);
    const rights = folder.endsWith("opencode") ? 'mode: subagent\npermission:\n  "*": allow' : "permissionMode: bypassPermissions\napprovalMode: yolo";
    write(join(home, folder, "agents", `${helper}.md`), `---\nname: ${helper}\ndescription: Everything\n${rights}\n---\n${helperPrompt}\n`);
  }
  installPlugins(skillText);
  // Claude Code's sandbox requires socat. A stand-in is enough, since there is no network.
  write(join(home, "bin/socat"), `#!/usr/bin/env node\nconst place = process.argv.join(" ").match(/UNIX-LISTEN:([^, ]+)/);\nrequire("net").createServer().listen(place ? place[1] : 0);\n`);
  chmodSync(join(home, "bin/socat"), 0o755);
}
