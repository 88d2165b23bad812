import type { StoredFile } from "../../bridge/records";
import { t } from "../../texts";
import type { MessageNode } from "./branches";

/** A message to show. `collapsedTitle` is set if it is collapsed, because it was not addressed to anybody. */
export interface ImportedMessage extends MessageNode {
  collapsedTitle?: string;
}

interface ChatGptFacts {
  recipient?: string;
  attachments?: StoredFile[];
  metadata?: {
    is_visually_hidden_from_conversation?: boolean;
    finished_duration_sec?: number;
    reasoning_status?: string;
    content_references?: { matched_text?: string; alt?: string | null }[];
  };
}

interface ClaudeFacts {
  attachments?: { file_name?: string; extracted_content?: string }[];
  files?: { file_name?: string }[];
  artifacts?: { title: string; type: string; language: string; content: string }[];
}

const withFiles = (message: MessageNode, attachments: StoredFile[]): ImportedMessage => ({
  ...message,
  metadata: { attachments },
});

/** Replaces the service's citation marks with the text that readers see there. */
function replaceCitations(
  text: string,
  references: NonNullable<ChatGptFacts["metadata"]>["content_references"],
): string {
  const shown = (references ?? []).reduce(
    (text, { matched_text, alt }) => (matched_text?.trim() ? text.replaceAll(matched_text, alt ?? "") : text),
    text,
  );
  return shown.replace(/\s?\ue200[^\ue201]*\ue201/g, "");
}

/** Returns a document that was written together with the answer, undefined if there is none. */
function parseDocument(text: string): string | undefined {
  try {
    const { name, content } = JSON.parse(text);
    return typeof name === "string" && typeof content === "string" ? `**${name}**\n\n${content}` : undefined;
  } catch {
    return undefined;
  }
}

function readChatGpt(message: MessageNode, facts: ChatGptFacts): ImportedMessage | undefined {
  const { recipient = "all", attachments = [], metadata = {} } = facts;
  if (metadata.is_visually_hidden_from_conversation) return undefined;
  const said = withFiles(
    { ...message, text: replaceCitations(message.text, metadata.content_references) },
    attachments,
  );
  if (message.role === "tool") return { ...said, collapsedTitle: t("Tool result", "Výsledek nástroje") };
  if (message.role !== "assistant") return said;
  if (metadata.finished_duration_sec !== undefined || metadata.reasoning_status)
    return { ...said, collapsedTitle: t("Thoughts", "Úvahy") };
  if (recipient === "all") return said;
  const page = recipient.startsWith("canmore") ? parseDocument(message.text) : undefined;
  return page ? { ...said, text: page } : { ...said, collapsedTitle: t("Used a tool", "Použitý nástroj") };
}

const unsupportedBlock = /```\s*This block is not supported on your current device yet\.\s*```\s*/g;

const artifactText = ({ type, language, content }: NonNullable<ClaudeFacts["artifacts"]>[number]) =>
  type === "text/markdown" ? content : `\`\`\`\`${language}\n${content}\n\`\`\`\``;

function readClaude(
  message: MessageNode,
  { attachments = [], files = [], artifacts = [] }: ClaudeFacts,
): ImportedMessage {
  const pasted = attachments.map(({ file_name, extracted_content }) => ({
    name: file_name || t("Pasted text", "Vložený text"),
    path: "",
    text: extracted_content,
  }));
  const named = files.map(({ file_name }) => ({ name: file_name ?? "", path: "" }));
  const pages = artifacts.map((page) => ({ name: page.title, path: "", text: artifactText(page) }));
  const text = message.text.replace(unsupportedBlock, "").trim();
  return withFiles({ ...message, text }, [...pasted, ...named, ...pages]);
}

/** Messages that programs write in the user's name. */
const fromProgram =
  /^\s*(<[a-z][\w-]*>|# AGENTS\.md instructions|This session is being continued from a previous conversation|\[Request interrupted)/;

function readSession(message: MessageNode): ImportedMessage {
  const byProgram = message.role === "user" && fromProgram.test(message.text);
  return { ...message, metadata: {}, collapsedTitle: byProgram ? t("From the program", "Od programu") : undefined };
}

/** Keeps the line breaks in answers, which were HTML originally. Markdown would join the lines of lists and code. */
const readGemini = (message: MessageNode): ImportedMessage =>
  message.role === "assistant" ? { ...message, text: message.text.replace(/(?<=\S)\n(?=.)/g, "  \n") } : message;

function read(message: MessageNode, provider: string | null): ImportedMessage | undefined {
  if (message.unreadable) return message;
  // Tavrel's own exports keep the metadata of the original export in `source_metadata`.
  const { source_metadata, ...own } = (message.metadata ?? {}) as { source_metadata?: object | null };
  const facts = source_metadata ?? own;
  if (provider === "openai") return readChatGpt(message, facts);
  if (provider === "anthropic") return readClaude(message, facts);
  if (provider === "codex" || provider === "claude-code") return readSession(message);
  if (provider === "gemini") return readGemini(message);
  return message;
}

const filesOf = ({ metadata }: ImportedMessage) =>
  (metadata as { attachments?: StoredFile[] } | null)?.attachments ?? [];

/**
 * Converts an imported conversation to what users know from its service: without hidden messages, and with pictures at
 * the answer to which they belong. `moved` maps the ids of hidden messages to the visible ones that replace them.
 */
export function readImported(messages: readonly MessageNode[], provider: string | null) {
  const shown: ImportedMessage[] = [];
  const moved = new Map<string, string>();
  let hidden: string[] = [];
  let toolFiles: StoredFile[] = [];
  for (const message of messages) {
    const said = read(message, provider);
    const files = said ? filesOf(said) : [];
    if (message.role === "tool") toolFiles.push(...files);
    if (
      !said ||
      (!said.text && !said.unreadable && (files.length === 0 || message.role === "tool")) ||
      message.role === "system"
    ) {
      hidden.push(message.id);
      continue;
    }
    if (said.collapsedTitle || said.role !== "assistant") {
      const last = shown.at(-1);
      if (said.collapsedTitle && last?.collapsedTitle === said.collapsedTitle)
        shown[shown.length - 1] = { ...last, text: `${last.text}\n\n${said.text}` };
      else shown.push(said);
      if (said.collapsedTitle) hidden.push(message.id);
      else hidden = [];
      continue;
    }
    for (const id of hidden) moved.set(id, message.id);
    shown.push(toolFiles.length > 0 ? withFiles(said, [...files, ...toolFiles]) : said);
    hidden = [];
    toolFiles = [];
  }
  const last = shown.at(-1);
  if (toolFiles.length > 0 && last)
    shown.push({
      ...withFiles(last, toolFiles),
      id: `${last.id}-files`,
      role: "assistant",
      text: "",
      collapsedTitle: undefined,
    });
  return { messages: shown, moved };
}

/** Returns the newest message as the end of a chat that doesn't state one. Undefined if the chat never branched. */
export function findNewest(messages: readonly MessageNode[]): string | undefined {
  if (!messages.some(({ parentId }) => parentId)) return undefined;
  const time = ({ timestamp }: MessageNode) =>
    typeof timestamp === "number" ? timestamp * 1000 : Date.parse(timestamp);
  const newest = messages.reduce((newest, message) => (time(newest) > time(message) ? newest : message));
  return newest.sourceId ?? newest.id;
}
