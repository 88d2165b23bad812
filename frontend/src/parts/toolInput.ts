import { t } from "../texts";
import { type FileDiff, pieceOf } from "./diff";

/** What an agent asks to do with a tool, ready to be judged by a person. Together the members hold all of it. */
interface ToolWish {
  wish: string;
  /** On what: a path, an address, or the server and its tool. */
  target?: string;
  /** What the agent says about it, true or not. */
  said?: string;
  code?: { text: string; language: string };
  changes?: FileDiff[];
  /** A yes holds for the same wish from then on. */
  lasts?: boolean;
  /** Whatever else the tool gets. */
  input?: Record<string, unknown>;
}

/** On what, for who hears of the wish and doesn't see it. */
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
  // Programs that speak the Agent Client Protocol name what they do, not a tool.
  execute: () => t("every command", "každý příkaz"),
  edit: () => t("every change to a file", "každá změna souboru"),
  move: () => t("every change to a file", "každá změna souboru"),
  delete: () => t("every change to a file", "každá změna souboru"),
  read: () => t("every file that it reads", "každý soubor, který přečte"),
  search: () => t("every file that it reads", "každý soubor, který přečte"),
  fetch: () => t("every web page", "každá webová stránka"),
};

/** What is allowed with a tool when it is allowed for good. */
export const coverOf = (tool: string) => covers[tool]?.() ?? nameOf(tool);

/** The back end keeps no other names for good. */
export const canStay = (tool: string | null): tool is string => /^[\w-]{1,120}$/.test(tool ?? "");

const ending = (path: string) => /\.(\w+)$/.exec(path)?.[1] ?? "";

interface Look {
  /** Texts that the tool always gets, and what it may get beside them. */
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

/** Tools that a person knows by what they do. A tool of any other name may do something else with the same input. */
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
  // Asked by the app itself before an agent starts: git and agent programs do what they find in their folder.
  "what the folder does": {
    needs: ["folder", "git", "settings", "files"],
    show: ({ folder, git, settings, files }) => ({
      wish: t(
        "wants to work in a folder that does this by itself, now and later",
        "chce pracovat ve složce, která tohle dělá sama od sebe, teď i později",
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

/** A look of its own only for what it shows whole: one more member, and the person sees the input as it is. */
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

/** How the Agent Client Protocol tells of a call. Some programs tell only a title, some the whole input. */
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

/** OpenCode asks for a place outside its folder, then for what it does there. Tools have a name in place of the title. */
const isPlace = ({ kind, title, input }: ProtocolCall) =>
  kind === "other" && typeof title === "string" && title === input?.parentDir;

/** What programs of the protocol do; all other tools are called by their own names. */
const protocolKind = /^[a-z]+$/;

const browserTool = "mcp__tavrel_browser__";

/** In its browser, which the person sees beside the chat. */
function wishOnPage(tool: string): string {
  if (/^(fill|type)/.test(tool)) return t("wants to fill in the form on the page", "chce vyplnit formulář na stránce");
  if (/^(click|press)/.test(tool))
    return t("wants to press a button on the page", "chce stisknout tlačítko na stránce");
  if (/^upload/.test(tool)) return t("wants to upload a file to the page", "chce na stránku nahrát soubor");
  if (/^evaluate/.test(tool)) return t("wants to run a script on the page", "chce na stránce spustit skript");
  return t("wants to do something on the page", "chce na stránce něco udělat");
}

/** `before` is the text of a file that would be written anew. */
export function readToolWish(tool: string | null, given: string, before?: string): ToolWish {
  const input = parse(given);
  // Then it is a change like any other, and the person sees what would be lost.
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
