import { counted, t } from "../../texts";
import type { FilesReport, ExportParts, PartsReport, Report, Source } from "./importQueue";

export const sources: Record<Source, () => string> = {
  openai: () => "ChatGPT",
  anthropic: () => "Claude",
  gemini: () => "Gemini",
  "claude-code": () => "Claude Code",
  codex: () => "Codex",
  tavrel: () => "Tavrel",
};

export const sourceName = (provider: string | null) => sources[provider as Source]?.() ?? provider ?? "";

export const chatsText = (count: number) =>
  counted(count, ["{0} chat", "{0} chats"], ["{0} chat", "{0} chaty", "{0} chatů"]);

export const messagesText = (count: number) =>
  counted(count, ["{0} message", "{0} messages"], ["{0} zpráva", "{0} zprávy", "{0} zpráv"]);

export const isEmpty = ({ newConversations, newMessages, updatedMessages }: Report) =>
  newConversations + newMessages + updatedMessages === 0;

export function reportText(report: Report): string {
  const { newConversations, newMessages } = report;
  if (isEmpty(report)) return t("You already have everything in it", "Všechno z něj už tu máte");
  return [
    counted(
      newConversations,
      ["{0} new chat", "{0} new chats"],
      ["{0} nový chat", "{0} nové chaty", "{0} nových chatů"],
    ),
    counted(
      newMessages,
      ["{0} new message", "{0} new messages"],
      ["{0} nová zpráva", "{0} nové zprávy", "{0} nových zpráv"],
    ),
  ].join(" · ");
}

const projectsText = (count: number) =>
  counted(count, ["{0} project", "{0} projects"], ["{0} projekt", "{0} projekty", "{0} projektů"]);

const documentsText = (count: number) =>
  counted(count, ["{0} document", "{0} documents"], ["{0} dokument", "{0} dokumenty", "{0} dokumentů"]);

const memoriesText = (count: number) =>
  counted(count, ["{0} memory", "{0} memories"], ["{0} vzpomínka", "{0} vzpomínky", "{0} vzpomínek"]);

export const filesText = (count: number) =>
  counted(
    count,
    ["{0} picture or file", "{0} pictures and files"],
    ["{0} obrázek či soubor", "{0} obrázky a soubory", "{0} obrázků a souborů"],
  );

const joinCounts = (facts: [number, (count: number) => string][]) =>
  facts.filter(([count]) => count > 0).map(([count, text]) => text(count));

export const partsText = ({ projects, globalMemories, projectMemories }: ExportParts) =>
  joinCounts([
    [projects.length, projectsText],
    [projects.reduce((sum, { documents }) => sum + documents, 0), documentsText],
    [globalMemories + projectMemories, memoriesText],
  ]).join(" · ");

export const addedText = ({ projects, documents, notes }: PartsReport) =>
  joinCounts([
    [projects, projectsText],
    [documents, documentsText],
    [notes, memoriesText],
  ]).join(" · ");

export const storedText = ({ stored, tooLarge, unreadable }: FilesReport) =>
  [
    ...joinCounts([[stored, filesText]]),
    tooLarge > 0 && t("too large: {0}", "příliš velké: {0}", filesText(tooLarge)),
    unreadable > 0 && t("Some of it couldn't be read", "Něco z toho nešlo přečíst"),
  ]
    .filter(Boolean)
    .join(" · ");
