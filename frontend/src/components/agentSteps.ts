import {
  AppWindow,
  ArrowRightLeft,
  BookOpen,
  Bot,
  FilePen,
  Globe,
  History,
  Hourglass,
  Image,
  Images,
  ListTodo,
  Mail,
  type LucideIcon,
  MessageSquareText,
  Paperclip,
  SquareTerminal,
  WandSparkles,
  Wrench,
} from "lucide-react";
import { removeMarkers } from "../bridge/live";
import type { ActivityEntry, AccountSwitch } from "../bridge/records";
import { formatDuration, t } from "../texts";
import { describeAccountSwitch } from "./accountSwitch";

/** A step of an agent in words: the action and its subject. */
export interface Step {
  icon: LucideIcon;
  action: string;
  subject: string;
  /** The subject is a literal, such as a command or a path. */
  isLiteral?: boolean;
}

/** Shortens a path to its end. The entry has the whole one. */
const shortPath = (path: string) => {
  const parts = path.split("/").filter(Boolean);
  return parts.length > 3 ? `…/${parts.slice(-2).join("/")}` : path;
};

const split = (text: string): [first: string, rest: string] => {
  const at = text.indexOf(" ");
  return at < 0 ? ["", text] : [text.slice(0, at), text.slice(at + 1)];
};

/** Removes the shell, which Codex includes in the command. */
const withoutShell = (command: string) => command.replace(/^\/\S+sh -l?c (?:(['"])(.*?)\1?|(.*))$/s, "$2$3");

const lookups = /^(glob|grep|list_directory|search_file_content) /i;
const search = "Search: ";

function describeFileChange(text: string): Step {
  const [change, path] = split(text);
  const subject = shortPath(path);
  if (/^(add|write|write_file|create)$/i.test(change))
    return { icon: FilePen, action: t("Writes", "Zapisuje"), subject, isLiteral: true };
  if (/^(delete|remove)$/i.test(change))
    return { icon: FilePen, action: t("Deletes", "Maže"), subject, isLiteral: true };
  return { icon: FilePen, action: t("Edits", "Upravuje"), subject, isLiteral: true };
}

/** Tools described by what they do instead of their names. Agent programs name the same server differently. */
const knownTools: [RegExp, LucideIcon, () => string][] = [
  [
    /^(TodoWrite|Task(Create|Update|List|Get))$|[ _]show_steps$/,
    ListTodo,
    () => t("Updates the plan", "Upravuje plán"),
  ],
  [/^ToolSearch$/, Wrench, () => t("Looks for the right tool", "Hledá vhodný nástroj")],
  [/^(mcp__?)?tavrel_history/, History, () => t("Looks through earlier chats", "Nahlíží do dřívějších chatů")],
  [/^(mcp__?)?tavrel_files/, Paperclip, () => t("Reads the attached files", "Čte přiložené soubory")],
  [/^(mcp__?)?tavrel_mail[ ·_]+save_draft/, Mail, () => t("Writes a draft", "Píše koncept")],
  [/^(mcp__?)?tavrel_mail/, Mail, () => t("Looks through your mail", "Nahlíží do vaší pošty")],
  [/^(mcp__?)?tavrel_agents[ ·_]+(read|update)_todo/, ListTodo, () => t("Works on the task list", "Vede seznam úkolů")],
  [/^(mcp__?)?tavrel_marketing/, BookOpen, () => t("Reads a marketing guide", "Čte marketingový návod")],
  [/^(mcp__?)?tavrel_media/, Image, () => t("Works with photos and videos", "Pracuje s fotkami a videi")],
  [/^(mcp__?)?tavrel_vision/, Images, () => t("Works on your boards", "Pracuje na vašich nástěnkách")],
  [/^(mcp__?)?tavrel_(folder|projects)/, BookOpen, () => t("Looks through your files", "Nahlíží do vašich souborů")],
];

/** Describes a browser action by the tool's name. */
function describeBrowserAction(text: string): string {
  const [tool = ""] = text.split(" ");
  if (/^(navigate|new_page)/.test(tool)) return t("Opens a page", "Otevírá stránku");
  if (/^(fill|type|upload|select_option)/.test(tool)) return t("Fills in the form", "Vyplňuje formulář");
  if (/^(click|press|drag|hover)/.test(tool)) return t("Presses a button", "Tiskne tlačítko");
  if (/^(take_|list_pages|select_page|wait_for|read|get_page)/.test(tool)) return t("Reads the page", "Čte stránku");
  return t("Works on the page", "Pracuje na stránce");
}

function describeTool(text: string): Step {
  const [, icon, action] = knownTools.find(([names]) => names.test(text)) ?? [];
  if (icon && action) return { icon, action: action(), subject: "" };
  return { icon: Wrench, action: "", subject: text.replace(/^(mcp__?)?(user_)?/, "").replaceAll("_", " ") };
}

/** Returns the steps since the last change of the account, or since the last wait for an overloaded service. */
export function stepsOfCurrentAttempt(entries: readonly ActivityEntry[]) {
  const at = entries.findLastIndex(({ kind }) => kind === "switch" || kind === "wait");
  return entries.slice(entries[at]?.kind === "wait" ? at : at + 1);
}

export function describeStep(entry: ActivityEntry): Step {
  const { kind, text } = entry;
  switch (kind) {
    case "switch":
      return { icon: ArrowRightLeft, action: "", subject: describeAccountSwitch(entry as AccountSwitch) };
    case "wait":
      return {
        icon: Hourglass,
        action: "",
        subject: t(
          "The service is overloaded. Next try in {0}.",
          "Služba je přetížená. Další pokus za {0}.",
          formatDuration(entry.seconds ?? 0),
        ),
      };
    case "retry":
      return {
        icon: Hourglass,
        action: "",
        subject: t(
          "The service isn't responding. Attempt {0} of {1}.",
          "Služba neodpovídá. Pokus {0} z {1}.",
          entry.number ?? 1,
          entry.most ?? 1,
        ),
      };
    case "checkpoint":
      return {
        icon: History,
        action: t("Saves a restore point of the folder", "Ukládá bod obnovy složky"),
        subject: "",
      };
    case "background":
      return {
        icon: Hourglass,
        action: t("Waits for this to finish:", "Čeká na to, co ještě běží:"),
        subject: text,
        isLiteral: true,
      };
    case "say":
      return { icon: MessageSquareText, action: "", subject: removeMarkers(text) };
    case "terminal":
      return {
        icon: SquareTerminal,
        action: t("Runs the command", "Spouští příkaz"),
        subject: withoutShell(text),
        isLiteral: true,
      };
    case "file":
      return describeFileChange(text);
    case "read":
      return lookups.test(text)
        ? { icon: BookOpen, action: t("Looks for", "Hledá"), subject: split(text)[1], isLiteral: true }
        : { icon: BookOpen, action: t("Reads", "Čte"), subject: shortPath(text), isLiteral: true };
    case "web":
      return text.startsWith(search)
        ? { icon: Globe, action: t("Searches the web for", "Hledá na webu"), subject: text.slice(search.length) }
        : { icon: Globe, action: t("Reads", "Čte"), subject: text };
    case "browser":
      return { icon: AppWindow, action: describeBrowserAction(text), subject: "" };
    case "agent":
      return { icon: Bot, action: t("Hands over:", "Předává:"), subject: text };
    case "skill":
      return { icon: WandSparkles, action: t("Uses the skill", "Používá dovednost"), subject: text };
    default:
      return describeTool(text);
  }
}

/** Returns the step as one line, empty if there is none. */
export function stepInWords(entry: ActivityEntry | null | undefined): string {
  const { action, subject } = entry ? describeStep(entry) : { action: "", subject: "" };
  return `${action} ${subject}`.trim();
}

/** Returns the steps without messages that are part of the answer. */
export const omitAnswerMessages = (entries: readonly ActivityEntry[], answer: string) =>
  entries.filter(({ kind, text }) => kind !== "say" || !answer.includes(removeMarkers(text).trim()));
