import { t } from "../texts";
import { type FileDiff, diffReplacement } from "./diff";

/** A tool request prepared for the user's approval. Its members contain the complete input. */
interface ToolRequestDetails {
  action: string;
  /** The subject: a path, a URL, or the server and its tool. */
  target?: string;
  /** The agent's own description, which may be wrong. */
  agentDescription?: string;
  code?: { text: string; language: string };
  changes?: FileDiff[];
  /** Approval also applies to the same request in the future. */
  isLasting?: boolean;
  /** All other input of the tool. */
  input?: Record<string, unknown>;
}

/** Returns the subject as text, for screen readers. */
export const subjectOf = ({ target, changes, code }: ToolRequestDetails) =>
  target || changes?.map(({ path }) => path).join(", ") || code?.text || "";

type Input = Record<string, unknown>;

function parse(input: string): Input | undefined {
  try {
    const value: unknown = JSON.parse(input);
    return typeof value === "object" && value !== null && !Array.isArray(value) ? (value as Input) : undefined;
  } catch {
    return undefined;
  }
}

export function toolName(tool: string) {
  const [, server, name] = /^mcp__(.+?)__(.+)$/.exec(tool) ?? [];
  return server ? `${server} · ${name}` : tool;
}

const approvalScopes: Record<string, () => string> = {
  Bash: () => t("every command", "každý příkaz"),
  Edit: () => t("every change to a file", "každá změna souboru"),
  MultiEdit: () => t("every change to a file", "každá změna souboru"),
  NotebookEdit: () => t("every change to a Jupyter notebook", "každá změna notebooku Jupyter"),
  Write: () => t("every file that it writes", "každý soubor, který zapíše"),
  Read: () => t("every file that it reads", "každý soubor, který přečte"),
  WebFetch: () => t("every web page", "každá webová stránka"),
  WebSearch: () => t("every web search", "každé hledání na webu"),
  // Kinds of actions of the Agent Client Protocol, whose programs don't name a tool.
  execute: () => t("every command", "každý příkaz"),
  edit: () => t("every change to a file", "každá změna souboru"),
  move: () => t("every change to a file", "každá změna souboru"),
  delete: () => t("every change to a file", "každá změna souboru"),
  read: () => t("every file that it reads", "každý soubor, který přečte"),
  search: () => t("every file that it reads", "každý soubor, který přečte"),
  fetch: () => t("every web page", "každá webová stránka"),
};

/** Describes what permanent approval of a tool covers. */
export const describeApprovalScope = (tool: string) => approvalScopes[tool]?.() ?? toolName(tool);

/** Whether a tool can be approved permanently. The back end stores only such names. */
export const canAlwaysAllow = (tool: string | null): tool is string => /^[\w-]{1,120}$/.test(tool ?? "");

const extensionOf = (path: string) => /\.(\w+)$/.exec(path)?.[1] ?? "";

interface ToolDisplay {
  /** Names of the required members, which are strings, and of the optional ones. */
  required: string[];
  optional?: string[];
  show: (texts: Record<string, string>) => ToolRequestDetails;
}

const commandDisplay: ToolDisplay = {
  required: ["command"],
  optional: ["cwd", "timeout", "run_in_background"],
  show: ({ command }) => ({
    action: t("wants to run a command", "chce spustit příkaz"),
    code: { text: command!, language: "bash" },
  }),
};
const pageDisplay: ToolDisplay = {
  required: ["url"],
  optional: ["prompt"],
  show: ({ url }) => ({ action: t("wants to open a page", "chce otevřít stránku"), target: url }),
};
const readDisplay: ToolDisplay = {
  required: ["file_path"],
  optional: ["offset", "limit"],
  show: ({ file_path: path }) => ({ action: t("wants to read a file", "chce přečíst soubor"), target: path }),
};

/** Tools with a special display. Any other tool may do something else with the same input. */
const toolDisplays: Record<string, ToolDisplay> = {
  Bash: commandDisplay,
  execute: commandDisplay,
  WebFetch: pageDisplay,
  fetch: pageDisplay,
  Read: readDisplay,
  read: readDisplay,
  Edit: {
    required: ["file_path", "old_string", "new_string"],
    optional: ["replace_all"],
    show: ({ file_path: path, old_string: before, new_string: after }) => ({
      action: t("wants to change a file", "chce upravit soubor"),
      changes: [diffReplacement(path!, before!, after!)],
    }),
  },
  Write: {
    required: ["file_path", "content"],
    show: ({ file_path: path, content }) => ({
      action: t("wants to write a file", "chce zapsat soubor"),
      target: path,
      code: { text: content!, language: extensionOf(path!) },
    }),
  },
  place: {
    required: ["filepath", "parentDir"],
    show: ({ filepath }) => ({
      action: t("wants to work outside its folder", "chce pracovat mimo svou složku"),
      target: filepath,
    }),
  },
  // Request by the app itself before an agent starts, because git and agent programs execute what they find in their
  // folder.
  "what the folder does": {
    required: ["folder", "git", "settings", "files"],
    show: ({ folder, git, settings, files }) => ({
      action: t(
        "wants to work in a folder where the following happens automatically, now and later",
        "chce pracovat ve složce, kde se tohle děje samo, teď i později",
      ),
      target: folder,
      isLasting: true,
      code: {
        text: [
          [t("Git runs these commands:", "Git spouští tyto příkazy:"), git],
          [
            t(
              "The AI program follows these settings. They can start programs and say where your key is sent:",
              "Program s AI se řídí tímto nastavením. Může spouštět programy a určit, kam se pošle váš klíč:",
            ),
            settings,
          ],
          [
            t("These files from elsewhere are sent to the AI service:", "Tyto soubory odjinud se pošlou službě AI:"),
            files,
          ],
        ]
          .filter(([, lines]) => lines)
          .map(([title, lines]) => `# ${title}\n${lines}`)
          .join("\n\n"),
        language: "bash",
      },
    }),
  },
};

/**
 * Returns the special display of a tool, but only if that shows the complete input. Undefined if there is an unknown
 * member.
 */
function describeKnownTool(tool: string, input: Input): ToolRequestDetails | undefined {
  const display = Object.hasOwn(toolDisplays, tool) ? toolDisplays[tool]! : undefined;
  if (!display?.required.every((name) => typeof input[name] === "string")) return undefined;
  const { description, ...given } = input;
  const more = Object.entries(given).filter(
    ([name, value]) => !display.required.includes(name) && !(name === "replace_all" && value === false),
  );
  if (!more.every(([name]) => display.optional?.includes(name))) return undefined;
  if (description !== undefined && typeof description !== "string") return undefined;
  return {
    ...display.show(given as Record<string, string>),
    agentDescription: description || undefined,
    input: more.length > 0 ? Object.fromEntries(more) : undefined,
  };
}

/** A call as described by the Agent Client Protocol. Some programs send only a title, others the whole input. */
interface ProtocolCall {
  title?: string | null;
  kind?: string | null;
  input?: Input | null;
  locations?: unknown;
  changes?: { path: string; before: string; after: string }[];
}

function describeProtocolCall(tool: string, { title, input, changes }: ProtocolCall): ToolRequestDetails | undefined {
  if (tool === "edit" && changes?.length && !input)
    return {
      action: t("wants to change a file", "chce upravit soubor"),
      changes: changes.map(({ path, before, after }) => diffReplacement(path, before, after)),
    };
  if (changes?.length) return undefined;
  if (tool === "execute" && title && !input) return describeKnownTool(tool, { command: title });
  return input ? describeKnownTool(tool, input) : undefined;
}

/**
 * Whether OpenCode asks for access to a path outside its folder, which it does before the action itself. For tools, the
 * title is the tool's name.
 */
const isOutsideFolderRequest = ({ kind, title, input }: ProtocolCall) =>
  kind === "other" && typeof title === "string" && title === input?.parentDir;

/** Matches the kinds of actions in the protocol. Other tools have names of their own. */
const protocolKind = /^[a-z]+$/;

const browserTool = "mcp__tavrel_browser__";

/** Describes an action in the agent's browser, which the user sees beside the chat. */
function describeBrowserAction(tool: string): string {
  if (/^(fill|type)/.test(tool)) return t("wants to fill in the form on the page", "chce vyplnit formulář na stránce");
  if (/^(click|press)/.test(tool))
    return t("wants to press a button on the page", "chce stisknout tlačítko na stránce");
  if (/^upload/.test(tool)) return t("wants to upload a file to the page", "chce na stránku nahrát soubor");
  if (/^evaluate/.test(tool)) return t("wants to run a script on the page", "chce na stránce spustit skript");
  return t("wants to do something on the page", "chce na stránce něco udělat");
}

/** Prepares a tool request for approval. `before`: the current content of a file that would be overwritten. */
export function describeToolRequest(tool: string | null, given: string, before?: string): ToolRequestDetails {
  const input = parse(given);
  // Overwriting a file is shown as a change, so that the user sees what would be lost.
  if (tool === "Write" && before !== undefined && typeof input?.content === "string") {
    const { content, ...rest } = input;
    return describeToolRequest("Edit", JSON.stringify({ ...rest, old_string: before, new_string: content }));
  }
  const name = tool ?? (input && isOutsideFolderRequest(input) ? "place" : "");
  const shown = input && (protocolKind.test(name) ? describeProtocolCall(name, input) : describeKnownTool(name, input));
  return (
    shown ?? {
      action: name.startsWith(browserTool)
        ? describeBrowserAction(name.slice(browserTool.length))
        : t("wants to use a tool", "chce použít nástroj"),
      target: toolName(name),
      ...(input ? { input } : { code: { text: given, language: "" } }),
    }
  );
}
