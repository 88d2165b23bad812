import { CircleQuestionMark, Images, MessagesSquare } from "lucide-react";
import { useEffect, useState } from "react";
import { useBoards } from "../bridge/boards";
import { setSearchHit } from "../bridge/searchHit";
import { type Conversation, chatTitle } from "../bridge/records";
import { useAsync } from "../bridge/useAsync";
import { searchChats, useWorkspace } from "../bridge/workspace";
import { Avatar } from "../components/Avatar";
import { ProjectIcon } from "../components/ProjectIcon";
import { currentLanguage, t } from "../texts";
import type { Action } from "./action";
import { navigate } from "./route";

/** Returns the palette's entries for agents, projects and boards. */
export function useRecordEntries(): Action[] {
  const { agents, projects } = useWorkspace(({ agents, projects }) => ({ agents, projects }));
  const boards = useBoards().value ?? [];
  return [
    ...agents.flatMap(({ id, name, avatar }) => {
      const agent = { label: () => name, picture: <Avatar face={avatar} size={22} /> };
      return [
        { ...agent, id: `write-${id}`, detail: t("New chat", "Nový chat"), run: () => navigate("chat", "new", id) },
        { ...agent, id: `agent-${id}`, detail: t("Agent", "Agent"), run: () => navigate("agents", id) },
      ];
    }),
    ...projects.map(({ id, name, icon }) => ({
      id: `project-${id}`,
      label: () => name,
      detail: t("Project", "Projekt"),
      picture: <ProjectIcon icon={icon} name={name} size={22} />,
      run: () => navigate("projects", id),
    })),
    ...boards.map(({ id, name }) => ({
      id: `board-${id}`,
      label: () => name,
      detail: t("Vision board", "Nástěnka"),
      icon: Images,
      run: () => navigate("projects", "boards", id),
    })),
  ];
}

const maxChats = 6;
const maxTopics = 4;
const searchDelay = 120;

const chatEntry = (chat: Conversation, query = ""): Action => ({
  id: `chat-${chat.id}`,
  label: () => chatTitle(chat) || t("New chat", "Nový chat"),
  detail: chat.found ?? t("Chat", "Chat"),
  icon: MessagesSquare,
  run: () => {
    if (chat.found) setSearchHit(chat.id, query);
    navigate("chat", chat.id);
  },
});

/** Finds chats. Those with a matching title come first. */
async function findChats(query: string): Promise<Action[]> {
  const { items } = await searchChats({ query, order: "title", lines: true });
  return items.slice(0, maxChats).map((chat) => chatEntry(chat, query));
}

/** Returns the chats that the user used last, without those of schedules. Undefined until they are loaded. */
export function useRecentChats(): Action[] | undefined {
  const { value, problem } = useAsync(() => searchChats({ order: "used" }), []);
  const reporting = useWorkspace(({ settings }) => settings.map(({ conversationId }) => conversationId));
  if (!value) return problem === undefined ? undefined : [];
  return value.items
    .filter(({ id }) => !reporting.includes(id))
    .sort((left, right) => (right.lastUsed ?? 0) - (left.lastUsed ?? 0))
    .slice(0, maxChats)
    .map((chat) => chatEntry(chat));
}

async function findTopics(query: string): Promise<Action[]> {
  const { loadGuide, searchGuide } = await import("../views/help/guide");
  return searchGuide(await loadGuide(currentLanguage()), query)
    .slice(0, maxTopics)
    .map(([id, topic]) => ({
      id: `help-${id}`,
      label: () => topic.t,
      detail: t("Help", "Nápověda"),
      icon: CircleQuestionMark,
      run: () => navigate("help", id),
    }));
}

/**
 * Returns the chats and help topics that contain the search words. The previous ones stay until the new ones are found;
 * `upToDate` tells which they are.
 */
export function useTextResults(search: string): { texts: Action[]; upToDate: boolean } {
  const [found, setFound] = useState<{ texts: Action[]; query: string }>({ texts: [], query: "" });
  const query = search.trim();
  useEffect(() => {
    let isObsolete = false;
    const loadResults = async () => {
      const all = await Promise.all([findChats(query), findTopics(query)].map((one) => one.catch(() => [])));
      if (!isObsolete) setFound({ texts: all.flat(), query });
    };
    const timer =
      query.length > 1 ? setTimeout(loadResults, searchDelay) : setTimeout(setFound, 0, { texts: [], query });
    return () => {
      isObsolete = true;
      clearTimeout(timer);
    };
  }, [query]);
  return { texts: found.texts, upToDate: found.query === query };
}
