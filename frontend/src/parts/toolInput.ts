import { t } from "../texts";
import { type FileDiff, pieceOf } from "./diff";

/** A tool request prepared for the user's approval. Its members contain the complete input. */
interface ToolWish {
  wish: string;
  /** The subject: a path, a URL, or the server and its tool. */
  target?: string;
  /** The agent's own description, which may be wrong. */
  said?: string;
  code?: { text: string; language: string };
  changes?: FileDiff[];
  /** Approval also applies to the same request in the future. */
  lasts?: boolean;
  /** All other input of the tool. */
  input?: Record<string, unknown>;
}

/** Returns the subject as text, for screen readers. */
export const subjectOf = ({ target, changes, code }: ToolWish) =>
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

export function nameOf(tool: string) {
  const [, server, name] = /^mcp__(.+?)__(.+)$/.exec(tool) ?? [];
  return server ? `${server} · ${name}` : tool;
}

const covers: Record<string, () => string> = {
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
export const coverOf = (tool: string) => covers[tool]?.() ?? nameOf(tool);

/** Whether a tool can be approved permanently. The back end stores only such names. */
export const canStay = (tool: string | null): tool is string => /^[\w-]{1,120}$/.test(tool ?? "");

const ending = (path: string) => /\.(\w+)$/.exec(path)?.[1] ?? "";

interface Look {
  /** Members that the tool requires as strings, and optional ones. */
  needs: string[];
  may?: string[];
  show: (texts: Record<string, string>) => ToolWish;
}

const command: Look = {
  needs: ["command"],
  may: ["cwd", "timeout", "run_in_background"],
  show: ({ command }) => ({
    wish: t("wants to run a command", "chce spustit příkaz"),
    code: { text: command!, language: "bash" },
  }),
};
const page: Look = {
  needs: ["url"],
  may: ["prompt"],
  show: ({ url }) => ({ wish: t("wants to open a page", "chce otevřít stránku"), target: url }),
};
const reading: Look = {
  needs: ["file_path"],
  may: ["offset", "limit"],
  show: ({ file_path: path }) => ({ wish: t("wants to read a file", "chce přečíst soubor"), target: path }),
};

/** Tools with a special display. Any other tool may do something else with the same input. */
const known: Record<string, Look> = {
  Bash: command,
  execute: command,
  WebFetch: page,
  fetch: page,
  Read: reading,
  read: reading,
  Edit: {
    needs: ["file_path", "old_string", "new_string"],
    may: ["replace_all"],
    show: ({ file_path: path, old_string: before, new_string: after }) => ({
      wish: t("wants to change a file", "chce upravit soubor"),
      changes: [pieceOf(path!, before!, after!)],
    }),
  },
  Write: {
    needs: ["file_path", "content"],
    show: ({ file_path: path, content }) => ({
      wish: t("wants to write a file", "chce zapsat soubor"),
      target: path,
      code: { text: content!, language: ending(path!) },
    }),
  },
  place: {
    needs: ["filepath", "parentDir"],
    show: ({ filepath }) => ({
      wish: t("wants to work outside its folder", "chce pracovat mimo svou složku"),
      target: filepath,
    }),
  },
  // Request by the app itself before an agent starts, because git and agent programs execute what they find in their
  // folder.
  "what the folder does": {
    needs: ["folder", "git", "settings", "files"],
    show: ({ folder, git, settings, files }) => ({
      wish: t(
        "wants to work in a folder where the following happens automatically, now and later",
        "chce pracovat ve složce, kde se tohle děje samo, teď i později",
      ),
      target: folder,
      lasts: true,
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
function lookAt(tool: string, input: Input): ToolWish | undefined {
  const look = Object.hasOwn(known, tool) ? known[tool]! : undefined;
  if (!look?.needs.every((name) => typeof input[name] === "string")) return undefined;
  const { description, ...given } = input;
  const more = Object.entries(given).filter(
    ([name, value]) => !look.needs.includes(name) && !(name === "replace_all" && value === false),
  );
  if (!more.every(([name]) => look.may?.includes(name))) return undefined;
  if (description !== undefined && typeof description !== "string") return undefined;
  return {
    ...look.show(given as Record<string, string>),
    said: description || undefined,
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

function readCall(tool: string, { title, input, changes }: ProtocolCall): ToolWish | undefined {
  if (tool === "edit" && changes?.length && !input)
    return {
      wish: t("wants to change a file", "chce upravit soubor"),
      changes: changes.map(({ path, before, after }) => pieceOf(path, before, after)),
    };
  if (changes?.length) return undefined;
  if (tool === "execute" && title && !input) return lookAt(tool, { command: title });
  return input ? lookAt(tool, input) : undefined;
}

/**
 * Whether OpenCode asks for access to a path outside its folder, which it does before the action itself. For tools, the
 * title is the tool's name.
 */
const isPlace = ({ kind, title, input }: ProtocolCall) =>
  kind === "other" && typeof title === "string" && title === input?.parentDir;

/** Matches the kinds of actions in the protocol. Other tools have names of their own. */
const protocolKind = /^[a-z]+$/;

const browserTool = "mcp__tavrel_browser__";

/** Describes an action in the agent's browser, which the user sees beside the chat. */
function wishOnPage(tool: string): string {
  if (/^(fill|type)/.test(tool)) return t("wants to fill in the form on the page", "chce vyplnit formulář na stránce");
  if (/^(click|press)/.test(tool))
    return t("wants to press a button on the page", "chce stisknout tlačítko na stránce");
  if (/^upload/.test(tool)) return t("wants to upload a file to the page", "chce na stránku nahrát soubor");
  if (/^evaluate/.test(tool)) return t("wants to run a script on the page", "chce na stránce spustit skript");
  return t("wants to do something on the page", "chce na stránce něco udělat");
}

/** Prepares a tool request for approval. `before`: the current content of a file that would be overwritten. */
export function readToolWish(tool: string | null, given: string, before?: string): ToolWish {
  const input = parse(given);
  // Overwriting a file is shown as a change, so that the user sees what would be lost.
  if (tool === "Write" && before !== undefined && typeof input?.content === "string") {
    const { content, ...rest } = input;
    return readToolWish("Edit", JSON.stringify({ ...rest, old_string: before, new_string: content }));
  }
  const name = tool ?? (input && isPlace(input) ? "place" : "");
  const shown = input && (protocolKind.test(name) ? readCall(name, input) : lookAt(name, input));
  return (
    shown ?? {
      wish: name.startsWith(browserTool)
        ? wishOnPage(name.slice(browserTool.length))
        : t("wants to use a tool", "chce použít nástroj"),
      target: nameOf(name),
      ...(input ? { input } : { code: { text: given, language: "" } }),
    }
  );
}
