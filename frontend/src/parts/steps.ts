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
import { withoutMarks } from "../bridge/live";
import type { ActivityEntry, Switch } from "../bridge/records";
import { formatDuration, t } from "../texts";
import { whoGoesOn } from "./whoGoesOn";

/** A step of an agent in words: the action and its subject. */
export interface Step {
  icon: LucideIcon;
  doing: string;
  subject: string;
  /** The subject is a literal, such as a command or a path. */
  exact?: boolean;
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

function changedFile(text: string): Step {
  const [change, path] = split(text);
  const subject = shortPath(path);
  if (/^(add|write|write_file|create)$/i.test(change))
    return { icon: FilePen, doing: t("Writes", "Zapisuje"), subject, exact: true };
  if (/^(delete|remove)$/i.test(change)) return { icon: FilePen, doing: t("Deletes", "Maže"), subject, exact: true };
  return { icon: FilePen, doing: t("Edits", "Upravuje"), subject, exact: true };
}

/** Tools described by what they do instead of their names. Agent programs name the same server differently. */
const known: [RegExp, LucideIcon, () => string][] = [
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
function onPage(text: string): string {
  const [tool = ""] = text.split(" ");
  if (/^(navigate|new_page)/.test(tool)) return t("Opens a page", "Otevírá stránku");
  if (/^(fill|type|upload|select_option)/.test(tool)) return t("Fills in the form", "Vyplňuje formulář");
  if (/^(click|press|drag|hover)/.test(tool)) return t("Presses a button", "Tiskne tlačítko");
  if (/^(take_|list_pages|select_page|wait_for|read|get_page)/.test(tool)) return t("Reads the page", "Čte stránku");
  return t("Works on the page", "Pracuje na stránce");
}

function usedTool(text: string): Step {
  const [, icon, doing] = known.find(([names]) => names.test(text)) ?? [];
  if (icon && doing) return { icon, doing: doing(), subject: "" };
  return { icon: Wrench, doing: "", subject: text.replace(/^(mcp__?)?(user_)?/, "").replaceAll("_", " ") };
}

/** Returns the steps since the last change of the account, or since the last wait for an overloaded service. */
export function ofThisTry(entries: readonly ActivityEntry[]) {
  const at = entries.findLastIndex(({ kind }) => kind === "switch" || kind === "wait");
  return entries.slice(entries[at]?.kind === "wait" ? at : at + 1);
}

export function readStep(entry: ActivityEntry): Step {
  const { kind, text } = entry;
  switch (kind) {
    case "switch":
      return { icon: ArrowRightLeft, doing: "", subject: whoGoesOn(entry as Switch) };
    case "wait":
      return {
        icon: Hourglass,
        doing: "",
        subject: t(
          "The service is overloaded. Next try in {0}.",
          "Služba je přetížená. Další pokus za {0}.",
          formatDuration(entry.seconds ?? 0),
        ),
      };
    case "retry":
      return {
        icon: Hourglass,
        doing: "",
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
        doing: t("Saves a restore point of the folder", "Ukládá bod obnovy složky"),
        subject: "",
      };
    case "background":
      return {
        icon: Hourglass,
        doing: t("Waits for this to finish:", "Čeká na to, co ještě běží:"),
        subject: text,
        exact: true,
      };
    case "say":
      return { icon: MessageSquareText, doing: "", subject: withoutMarks(text) };
    case "terminal":
      return {
        icon: SquareTerminal,
        doing: t("Runs the command", "Spouští příkaz"),
        subject: withoutShell(text),
        exact: true,
      };
    case "file":
      return changedFile(text);
    case "read":
      return lookups.test(text)
        ? { icon: BookOpen, doing: t("Looks for", "Hledá"), subject: split(text)[1], exact: true }
        : { icon: BookOpen, doing: t("Reads", "Čte"), subject: shortPath(text), exact: true };
    case "web":
      return text.startsWith(search)
        ? { icon: Globe, doing: t("Searches the web for", "Hledá na webu"), subject: text.slice(search.length) }
        : { icon: Globe, doing: t("Reads", "Čte"), subject: text };
    case "browser":
      return { icon: AppWindow, doing: onPage(text), subject: "" };
    case "agent":
      return { icon: Bot, doing: t("Hands over:", "Předává:"), subject: text };
    case "skill":
      return { icon: WandSparkles, doing: t("Uses the skill", "Používá dovednost"), subject: text };
    default:
      return usedTool(text);
  }
}

/** Returns the step as one line, empty if there is none. */
export function stepInWords(entry: ActivityEntry | null | undefined): string {
  const { doing, subject } = entry ? readStep(entry) : { doing: "", subject: "" };
  return `${doing} ${subject}`.trim();
}

/** Returns the steps without messages that are part of the answer. */
export const besideAnswer = (entries: readonly ActivityEntry[], answer: string) =>
  entries.filter(({ kind, text }) => kind !== "say" || !answer.includes(withoutMarks(text).trim()));
