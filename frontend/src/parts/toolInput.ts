import { t } from "../texts";

/** What an agent asks to do with a tool, ready to be judged by a person. */
export interface ToolWish {
  wish: string;
  /** Where or on what, such as a path. */
  target?: string;
  code?: { text: string; language: string };
  diff?: string;
}

type Input = Record<string, unknown>;

const text = (input: Input, ...keys: string[]) =>
  keys.map((key) => input[key]).find((value): value is string => typeof value === "string" && value !== "");

function parse(input: string): Input {
  try {
    const value: unknown = JSON.parse(input);
    return typeof value === "object" && value !== null && !Array.isArray(value) ? (value as Input) : {};
  } catch {
    return {};
  }
}

const lines = (value: string, sign: string) => value.split("\n").map((line) => sign + line);

/** The replaced piece of a file in the form of `git diff`. */
function asDiff(path: string, before: string, after: string): string {
  const removed = before === "" ? [] : lines(before, "-");
  const added = after === "" ? [] : lines(after, "+");
  return [
    `diff --git a/${path} b/${path}`,
    `--- a/${path}`,
    `+++ b/${path}`,
    `@@ -1,${removed.length} +1,${added.length} @@`,
    ...removed,
    ...added,
  ].join("\n");
}

function nameOf(tool: string) {
  const [, server, name] = /^mcp__(.+?)__(.+)$/.exec(tool) ?? [];
  return server ? `${server} · ${name}` : tool;
}

const covers: Record<string, () => string> = {
  Bash: () => t("every command", "každý příkaz"),
  Edit: () => t("every change to a file", "každá změna souboru"),
  MultiEdit: () => t("every change to a file", "každá změna souboru"),
  NotebookEdit: () => t("every change to a notebook", "každá změna notebooku"),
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

interface ProtocolCall {
  title?: string | null;
  kind?: string | null;
  input?: Input | null;
  changes?: { path: string; before: string; after: string }[];
}

/** What a program asks over the Agent Client Protocol: some tell only a title, some the whole input. */
function readCall(tool: string | null, { title, kind, input, changes }: ProtocolCall): ToolWish {
  if (changes?.length)
    return {
      wish: t("wants to change a file", "chce upravit soubor"),
      diff: changes.map(({ path, before, after }) => asDiff(path, before, after)).join("\n"),
    };
  if (kind === "execute" && title && !input)
    return { wish: t("wants to run a command", "chce spustit příkaz"), code: { text: title, language: "bash" } };
  const wish = readToolWish(tool, JSON.stringify(input ?? {}, null, 2));
  return wish.target || !title ? wish : { ...wish, target: wish.code?.text === title ? undefined : title };
}

export function readToolWish(tool: string | null, given: string): ToolWish {
  const input = parse(given);
  if ("title" in input && "locations" in input) return readCall(tool, input as ProtocolCall);
  const path = text(input, "file_path", "path", "notebook_path", "absolute_path");
  const before = text(input, "old_string", "old_text");
  const command = text(input, "command");
  const url = text(input, "url");
  if (command)
    return {
      wish: t("wants to run a command", "chce spustit příkaz"),
      target: text(input, "description"),
      code: { text: command, language: "bash" },
    };
  if (path && before !== undefined)
    return {
      wish: t("wants to change a file", "chce upravit soubor"),
      diff: asDiff(path, before, text(input, "new_string", "new_text") ?? ""),
    };
  const content = text(input, "content", "new_source");
  if (path && content !== undefined)
    return {
      wish: t("wants to write a file", "chce zapsat soubor"),
      target: path,
      code: { text: content, language: ending(path) },
    };
  const whole = Object.keys(input).length > 0 ? { text: given, language: "json" } : undefined;
  if (url && Object.keys(input).length <= 2)
    return { wish: t("wants to open a page", "chce otevřít stránku"), target: url };
  if (path && Object.keys(input).length === 1)
    return { wish: t("wants to read a file", "chce přečíst soubor"), target: path };
  return { wish: t("wants to use a tool", "chce použít nástroj"), target: nameOf(tool ?? ""), code: whole };
}
