import { Ellipsis, Eye, Pin, Plus, SquareCheck } from "lucide-react";
import { type MouseEvent, memo, useCallback, useEffect, useMemo, useRef, useState } from "react";
import { listen } from "../../bridge/events";
import { lookFor } from "../../bridge/lookedFor";
import { isNew, latestAnswers, useLooks } from "../../bridge/news";
import { identifyEntry, listItems, useGrowing } from "../../bridge/pages";
import { type Conversation, type Task, nameOf, secondsOf } from "../../bridge/records";
import { chatOf, isOver, isShown } from "../../bridge/runs";
import { useStore } from "../../bridge/store";
import { useToolRequests } from "../../bridge/waiting";
import { useWorkspace } from "../../bridge/workspace";
import { go, goAndWrite } from "../../frame/place";
import { Badge } from "../../parts/Badge";
import { IconButton } from "../../parts/Button";
import { SearchField } from "../../parts/Field";
import { Menu } from "../../parts/Menu";
import { Problem } from "../../parts/Page";
import { ListPane, Nothing } from "../../parts/Pane";
import { Row, RowPlace, RowState } from "../../parts/Row";
import { Status } from "../../parts/Status";
import { Ways } from "../../parts/Ways";
import { report } from "../../parts/Toast";
import { type ListHandle, VirtualList } from "../../parts/VirtualList";
import { counted, formatAgo, t, useMinute } from "../../texts";
import { stateOf } from "../work/runs";
import { Face } from "./Face";
import { Filters } from "./Filters";
import { Organize, type Organizing } from "./Organize";
import css from "./chat.module.css";
import { filterChats, listing, reloadChats, showChats, useReportChats } from "./list";
import { Marked } from "./Marked";
import { mark, markAll, markTo, marking } from "./marking";
import { chatMenu } from "./menu";
import { scheduleIn, titleOf } from "./names";
import { leaving } from "./organize";

interface Going {
  /** By chat id, the run that determines the state of the chat: one that waits for the user, or else one that works. */
  [conversation: string]: Task;
}

function going(tasks: Record<string, Task>): Going {
  const found: Going = {};
  for (const task of Object.values(tasks)) {
    if (isOver(task) || !isShown(task)) continue;
    const chat = chatOf(task);
    if (found[chat]?.status !== "waiting-approval") found[chat] = task;
  }
  return found;
}

/** Opens a chat. If it was found by a search, it opens at the matching text. */
function goToChat(id: string) {
  const { query } = listing.get().filter;
  if (query) lookFor(id, query);
  go("chat", id);
}

interface ChatRowProps {
  chat: Conversation;
  chosen: boolean;
  task: Task | undefined;
  /** The latest run that has ended since the user last opened the chat. */
  news: Task | undefined;
  /** Set while chats are being selected. */
  marked?: boolean;
  onPress: (chat: Conversation, event: MouseEvent) => void;
  onOrganize: (organizing: Organizing) => void;
}

const ChatRow = memo(function ChatRow({ chat, chosen, task, news, marked, onPress, onOrganize }: ChatRowProps) {
  const schedule = useWorkspace((workspace) => scheduleIn(workspace, chat.id));
  const { agent, project, first } = useWorkspace(({ agents, projects, tasks }) => ({
    agent: agents.find(({ id }) => id === chat.agentId),
    project: projects.find(({ id }) => id === chat.organization.projectId),
    first: nameOf(chat) ? undefined : Object.values(tasks).find(({ conversationId }) => conversationId === chat.id),
  }));
  useMinute();
  const asks = useToolRequests(task?.id ?? "").length > 0 || task?.status === "waiting-approval";
  const isTeamAtWork = Boolean(task?.teamRunId); // the result of a team member is not an answer yet
  const failure = !isTeamAtWork && news && news.status !== "completed" ? stateOf(news) : undefined;
  const { pinned, tags = [] } = chat.organization;
  const at = chat.lastUsed ?? secondsOf(chat.timestamp);
  const about = [
    agent?.name,
    at > 0 && formatAgo(at),
    chat.follows?.title,
    project?.name,
    ...tags.map((tag) => `#${tag}`),
  ];
  const title = titleOf(chat, first, schedule);
  return (
    <Row
      chosen={chosen}
      checked={marked}
      title={title}
      detail={
        chat.found ?? (
          <>
            {failure && !asks && <RowState {...failure} />}
            {about.filter(Boolean).join(" · ")}
          </>
        )
      }
      leading={<Face agent={agent} size={30} working={task?.status === "running"} />}
      trailing={
        asks ? (
          <Badge tone="agent">{t("asks you", "ptá se")}</Badge>
        ) : news && !failure && !isTeamAtWork ? (
          <Badge tone="you">{t("new", "nové")}</Badge>
        ) : (
          pinned && <Pin aria-label={t("Pinned", "Připnuto")} />
        )
      }
      actions={
        marked === undefined ? (
          <Menu
            placement="bottom-end"
            items={[
              { label: t("Select", "Označit"), icon: SquareCheck, onChoose: () => mark(chat.id) },
              ...chatMenu(chat, (what) => onOrganize({ chat, what })),
            ]}
          >
            <IconButton size="small" icon={Ellipsis} label={t("More for {0}", "Další možnosti: {0}", title)} />
          </Menu>
        ) : (
          <IconButton
            size="small"
            icon={Eye}
            label={t("Open {0}", "Otevřít {0}", title)}
            onPress={() => goToChat(chat.id)}
          />
        )
      }
      onPress={(event) => onPress(chat, event)}
    />
  );
});

export function ChatList({ chosen }: { chosen: string | undefined }) {
  const state = useStore(listing);
  const gone = useStore(leaving);
  const active = useWorkspace(({ tasks }) => going(tasks));
  const answered = useWorkspace(({ tasks }) => latestAnswers(tasks));
  const looks = useLooks();
  const [query, setQuery] = useState(state.filter.query ?? "");
  const [organizing, setOrganizing] = useState<Organizing>();
  const { filter } = state;
  const reports = useReportChats();
  // Reports are opened by the calendar icon in the chats of their agent, so the list only shows them in a search.
  const shown = useMemo(() => {
    const hidden = filter.query ? gone : [...gone, ...reports];
    return { items: listItems(state, hidden), hidden };
  }, [state, filter.query, gone, reports]);
  const { items } = shown;

  const { marked, into } = useStore(marking);
  const isMarking = marked.size > 0 || into !== undefined;
  const press = useCallback(
    (chat: Conversation, event: MouseEvent) => {
      if (event.shiftKey) void markTo(chat, chosen ?? chat.id, shown).catch(report);
      else if (isMarking || event.ctrlKey || event.metaKey) mark(chat.id);
      else goToChat(chat.id);
    },
    [chosen, shown, isMarking],
  );

  // Scrolls to a chat that was opened from elsewhere, as soon as the list contains it.
  const list = useRef<ListHandle>(null);
  const revealed = useRef<string>(undefined);
  useEffect(() => {
    if (!chosen || revealed.current === chosen) return;
    const place = items.findIndex((chat) => typeof chat !== "number" && chat.id === chosen);
    if (place < 0) return;
    revealed.current = chosen;
    list.current?.reveal(place);
  }, [chosen, items]);

  useEffect(() => {
    void reloadChats();
    // A finished run may have named its chat.
    const ends = [
      listen("quarn:task-progress", ({ status }) => status && void reloadChats()),
      listen("bridge:reconnected", () => void reloadChats()),
    ];
    return () => {
      ends.forEach((end) => end());
      marking.set(({ marked }) => ({ marked })); // the selection is kept, but no longer meant for a project
    };
  }, []);

  useEffect(() => {
    if (query === (filter.query ?? "")) return;
    const timer = setTimeout(() => void filterChats({ ...filter, query }), 120);
    return () => clearTimeout(timer);
  }, [query, filter]);

  const isGrowing = useGrowing({ listing, reload: reloadChats });
  const filtered = Object.values(filter).some(Boolean);
  return (
    <ListPane
      label={t("Chats", "Chaty")}
      head={
        <>
          <SearchField
            label={
              filter.archived ? t("Search the archive", "Hledat v archivu") : t("Search chats", "Hledat v chatech")
            }
            value={query}
            onChange={setQuery}
            data-search-chats
          />
          <Filters filter={filter} onChange={filterChats} />
          <IconButton
            icon={Plus}
            label={t("New chat", "Nový chat")}
            shortcut="Mod+N"
            onPress={() => goAndWrite("textarea", "chat", "new")}
          />
        </>
      }
      above={
        <>
          {isGrowing && (
            <p className={css.hint}>
              {t(
                "Older chats are still being read; more may turn up.",
                "Starší chaty se ještě načítají; může jich přibýt.",
              )}
            </p>
          )}
          {filter.query && state.total !== undefined && (
            <Status className={css.hint}>
              {counted(
                items.length,
                ["{0} chat found", "{0} chats found"],
                ["Nalezen {0} chat", "Nalezeny {0} chaty", "Nalezeno {0} chatů"],
              )}
            </Status>
          )}
          {state.unreadable > 0 && (
            <Status className={css.hint}>
              {counted(
                state.unreadable,
                ["{0} chat can't be read and was left out.", "{0} chats can't be read and were left out."],
                [
                  "{0} chat nejde přečíst a chybí tu.",
                  "{0} chaty nejdou přečíst a chybí tu.",
                  "{0} chatů nejde přečíst a chybí tu.",
                ],
              )}{" "}
              <Ways
                text={t(
                  "An earlier copy under Settings › Backups may still have it.",
                  "Může být v některé dřívější kopii v Nastavení › Zálohy.",
                )}
              />
            </Status>
          )}
          {state.problem !== undefined && <Problem problem={state.problem} onRetry={reloadChats} />}
        </>
      }
      below={isMarking && <Marked archive={filter.archived ?? false} items={items} onAll={() => markAll(shown)} />}
    >
      {items.length === 0 ? (
        <Nothing
          all={
            filtered
              ? t("Show all chats", "Zobrazit všechny chaty")
              : t("Import earlier chats", "Importovat dřívější chaty")
          }
          onAll={filtered ? () => (setQuery(""), filterChats({})) : () => go("settings", "import")}
        >
          {filtered
            ? t("No matching chats.", "Žádný chat neodpovídá.")
            : t("Your chats will appear here.", "Tady budou vaše chaty.")}
        </Nothing>
      ) : (
        <VirtualList
          rows
          handle={list}
          label={t("Chats", "Chaty")}
          items={items}
          asked={filter}
          identify={identifyEntry}
          onRange={showChats}
          onMark={(from, to, all) => {
            if (all) void markAll(shown).catch(report);
            else if (typeof from !== "number") void markTo(to, from.id, shown).catch(report);
          }}
          estimate={57}
          even
          render={(chat) =>
            typeof chat === "number" ? (
              <RowPlace />
            ) : (
              <ChatRow
                chat={chat}
                chosen={chat.id === chosen}
                task={active[chat.id]}
                news={isNew(looks, chat.id, answered[chat.id]) ? answered[chat.id] : undefined}
                marked={isMarking ? marked.has(chat.id) : undefined}
                onPress={press}
                onOrganize={setOrganizing}
              />
            )
          }
        />
      )}
      {organizing && <Organize {...organizing} onClose={() => setOrganizing(undefined)} />}
    </ListPane>
  );
}
