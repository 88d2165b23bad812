import { CircleQuestionMark, Images, MessagesSquare } from "lucide-react";
import { useEffect, useState } from "react";
import { useBoards } from "../bridge/boards";
import { lookFor } from "../bridge/lookedFor";
import { type Conversation, nameOf } from "../bridge/records";
import { useAnswer } from "../bridge/useAnswer";
import { searchChats, useWorkspace } from "../bridge/workspace";
import { Avatar } from "../parts/Avatar";
import { ProjectIcon } from "../parts/ProjectIcon";
import { currentLanguage, t } from "../texts";
import type { Action } from "./action";
import { go } from "./place";

/** Returns the palette's entries for agents, projects and boards. */
export function useNamed(): Action[] {
  const { agents, projects } = useWorkspace(({ agents, projects }) => ({ agents, projects }));
  const boards = useBoards().value ?? [];
  return [
    ...agents.flatMap(({ id, name, avatar }) => {
      const agent = { label: () => name, picture: <Avatar face={avatar} size={22} /> };
      return [
        { ...agent, id: `write-${id}`, detail: t("New chat", "Nový chat"), run: () => go("chat", "new", id) },
        { ...agent, id: `agent-${id}`, detail: t("Agent", "Agent"), run: () => go("agents", id) },
      ];
    }),
    ...projects.map(({ id, name, icon }) => ({
      id: `project-${id}`,
      label: () => name,
      detail: t("Project", "Projekt"),
      picture: <ProjectIcon icon={icon} name={name} size={22} />,
      run: () => go("projects", id),
    })),
    ...boards.map(({ id, name }) => ({
      id: `board-${id}`,
      label: () => name,
      detail: t("Vision board", "Nástěnka"),
      icon: Images,
      run: () => go("projects", "boards", id),
    })),
  ];
}

const mostChats = 6;
const mostTopics = 4;
const pause = 120;

const wayToChat = (chat: Conversation, query = ""): Action => ({
  id: `chat-${chat.id}`,
  label: () => nameOf(chat) || t("New chat", "Nový chat"),
  detail: chat.found ?? t("Chat", "Chat"),
  icon: MessagesSquare,
  run: () => {
    if (chat.found) lookFor(chat.id, query);
    go("chat", chat.id);
  },
});

/** Finds chats. Those with a matching title come first. */
async function findChats(query: string): Promise<Action[]> {
  const { items } = await searchChats({ query, order: "title", lines: true });
  return items.slice(0, mostChats).map((chat) => wayToChat(chat, query));
}

/** Returns the chats that the user used last, without those of schedules. Undefined until they are loaded. */
export function useLastChats(): Action[] | undefined {
  const { value, problem } = useAnswer(() => searchChats({ order: "used" }), []);
  const reporting = useWorkspace(({ settings }) => settings.map(({ conversationId }) => conversationId));
  if (!value) return problem === undefined ? undefined : [];
  return value.items
    .filter(({ id }) => !reporting.includes(id))
    .sort((left, right) => (right.lastUsed ?? 0) - (left.lastUsed ?? 0))
    .slice(0, mostChats)
    .map((chat) => wayToChat(chat));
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

/**
 * Returns the chats and help topics that contain the search words. The previous ones stay until the new ones are found;
 * `upToDate` tells which they are.
 */
export function useFoundTexts(search: string): { texts: Action[]; upToDate: boolean } {
  const [found, setFound] = useState<{ texts: Action[]; query: string }>({ texts: [], query: "" });
  const query = search.trim();
  useEffect(() => {
    let gone = false;
    const look = async () => {
      const all = await Promise.all([findChats(query), findTopics(query)].map((one) => one.catch(() => [])));
      if (!gone) setFound({ texts: all.flat(), query });
    };
    const timer = query.length > 1 ? setTimeout(look, pause) : setTimeout(setFound, 0, { texts: [], query });
    return () => {
      gone = true;
      clearTimeout(timer);
    };
  }, [query]);
  return { texts: found.texts, upToDate: found.query === query };
}
