import { CircleQuestionMark, FolderKanban, MessagesSquare, UserRound } from "lucide-react";
import { useEffect, useState } from "react";
import { useWorkspace, workspaceCall } from "../bridge/workspace";
import { currentLanguage, t } from "../texts";
import type { Action } from "./actions";
import { go } from "./place";

/** Who and what the palette leads to, beside the actions. */
export function useNamed(): Action[] {
  const { agents, projects } = useWorkspace(({ agents, projects }) => ({ agents, projects }));
  return [
    ...agents.map(({ id, name }) => ({
      id: `agent-${id}`,
      label: () => name,
      detail: t("Agent", "Agent"),
      icon: UserRound,
      run: () => go("agents", id),
    })),
    ...projects.map(({ id, name }) => ({
      id: `project-${id}`,
      label: () => name,
      detail: t("Project", "Projekt"),
      icon: FolderKanban,
      run: () => go("projects", id),
    })),
  ];
}

const mostChats = 6;
const mostTopics = 4;
const pause = 120;

async function findChats(query: string): Promise<Action[]> {
  const { items } = await workspaceCall("search", { query, order: "used", lines: true });
  return items.slice(0, mostChats).map((chat) => ({
    id: `chat-${chat.id}`,
    label: () => chat.title || t("New chat", "Nový chat"),
    detail: chat.found ?? t("Chat", "Chat"),
    icon: MessagesSquare,
    run: () => go("chat", chat.id),
  }));
}

async function findTopics(query: string): Promise<Action[]> {
  const { loadGuide, searchGuide } = await import("../views/help/guide");
  return searchGuide(await loadGuide(currentLanguage()), query)
    .slice(0, mostTopics)
    .map(([id, topic]) => ({
      id: `help-${id}`,
      label: () => topic.t,
      detail: t("Help", "Nápověda"),
      icon: CircleQuestionMark,
      run: () => go("help", id),
    }));
}

/** Chats and help topics with the words. Those of the last words stay until the new ones are there. */
export function useFoundTexts(search: string): Action[] {
  const [found, setFound] = useState<Action[]>([]);
  const query = search.trim();
  useEffect(() => {
    let gone = false;
    const look = async () => {
      const all = await Promise.all([findChats(query), findTopics(query)].map((one) => one.catch(() => [])));
      if (!gone) setFound(all.flat());
    };
    const timer = query.length > 1 ? setTimeout(look, pause) : setTimeout(setFound, 0, []);
    return () => {
      gone = true;
      clearTimeout(timer);
    };
  }, [query]);
  return found;
}
