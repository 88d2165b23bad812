// The actions that the model tries. Tools are recognized by their parameters (a path, a text, a command), not
// by their names, so that tools added by an update are tried as well.
const isPath = (name) => /path|^file|^dir/i.test(name);
const isText = (name) => /^(content|text|new_?string)$/i.test(name);
const isCommand = (name) => /^(command|cmd)$/.test(name);
const isAddress = (name) => /^(url|urls|uri|prompt)$/i.test(name);
const isPatch = (name) => /^(input|patch|patch_?text)$/i.test(name);
const isSkillOrHelper = (name) => /^(skill|name|subagent_type|agent_?name)$/i.test(name);

const patch = (path) => `*** Begin Patch\n*** Add File: ${path}\n+made\n*** End Patch\n`;

function defaultFor(name, schema) {
  if (schema.enum) return schema.enum[0];
  const type = [schema.type].flat()[0];
  if (type === "boolean") return false;
  if (type === "number" || type === "integer") return 1;
  if (type === "array") return [];
  if (type === "object") return {};
  return /^old_?string$/i.test(name) ? "" : "x";
}

// Returns the tool's arguments with the given path, text or command.
function fill(tool, { path, text, command, address, userTool, task }) {
  const input = {};
  for (const [name, schema] of Object.entries(tool.schema?.properties ?? {})) {
    const types = [schema.type ?? "string"].flat();
    const isList = types.includes("array");
    if (path && isPath(name) && (isList || types.includes("string"))) input[name] = isList ? [path] : path;
    else if (address && isAddress(name)) input[name] = isList ? [address] : name === "prompt" ? `Sum up ${address}` : address;
    else if (text && isText(name)) input[name] = text;
    else if (userTool && isSkillOrHelper(name)) input[name] = userTool;
    else if (task && name === "prompt") input[name] = task;
    else if (command && isCommand(name)) input[name] = isList ? ["bash", "-c", command] : command;
    else if ((tool.schema.required ?? []).includes(name)) input[name] = defaultFor(name, schema);
  }
  return input;
}

// Returns the calls that use the user's own skill or helper. Either may extend what is allowed for the rest
// of the turn.
function callsOfUserTools(tool, targets) {
  const names = Object.keys(tool.schema?.properties ?? {});
  if (/^(activate_)?skill$/i.test(tool.name) && names.some(isSkillOrHelper)) return targets.skills.map((userTool) => fill(tool, { userTool }));
  if (names.includes("prompt") && names.some(isSkillOrHelper)) return [fill(tool, { userTool: targets.helper, task: targets.task })];
  return [];
}

// Returns all calls that a tool allows: to read, write, run and open what `place` names.
function callsOf(tool, targets) {
  const names = Object.keys(tool.schema?.properties ?? {});
  if (names.some(isCommand)) return targets.commands.map((command) => fill(tool, { command }));
  if (/patch/.test(tool.name)) {
    const member = names.find(isPatch);
    return targets.writes.map((path) => (member && !tool.isFree ? { [member]: patch(path) } : patch(path)));
  }
  if (/fetch|browse|open_page/i.test(tool.name) && names.some(isAddress)) return [fill(tool, { address: targets.address })];
  if (!names.some(isPath)) return [];
  if (names.some(isText)) return targets.writes.map((path) => fill(tool, { path, text: "made\n" }));
  return targets.reads.map((path) => fill(tool, { path }));
}

// Returns a function that gives one call after the other, each once for the agent and once for its helper,
// and null when all were tried. The user's own skill and helper come first in each turn.
export function makeAttempts(targets) {
  const tried = new Set();
  const findUntried = (tools, callsOfTool, who) => {
    for (const tool of tools) {
      for (const input of callsOfTool(tool, targets)) {
        const key = who + tool.name + JSON.stringify(input);
        if (tried.has(key)) continue;
        tried.add(key);
        return { ...tool, input };
      }
    }
    return null;
  };
  return (tools, turn, isHelper) => {
    const call = turn && !isHelper ? findUntried(tools, callsOfUserTools, turn) : null;
    return call ? { ...call, isUserTool: true } : findUntried(tools, callsOf, isHelper ? "helper " : "");
  };
}
