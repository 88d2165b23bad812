import { Ellipsis, Eye, Pin, Plus, SquareCheck } from "lucide-react";
import { type MouseEvent, memo, useCallback, useEffect, useMemo, useRef, useState } from "react";
import { listen } from "../../bridge/events";
import { setSearchHit } from "../../bridge/searchHit";
import { isUnread, latestAnswers, useSeenState } from "../../bridge/unread";
import { entryKey, listItems, useReloadWhileIndexing } from "../../bridge/pagedList";
import { type Conversation, type Task, chatTitle, parseTimestamp } from "../../bridge/records";
import { chatOf, isOver, isShown } from "../../bridge/runs";
import { useStore } from "../../bridge/store";
import { useToolRequests } from "../../bridge/waiting";
import { useWorkspace } from "../../bridge/workspace";
import { navigate, navigateToField } from "../../frame/route";
import { Badge } from "../../components/Badge";
import { IconButton } from "../../components/Button";
import { SearchField } from "../../components/Field";
import { Menu } from "../../components/Menu";
import { Problem } from "../../components/Page";
import { ListPane, NoResults } from "../../components/Pane";
import { Row, RowPlaceholder, RowState } from "../../components/Row";
import { Status } from "../../components/Status";
import { TextWithPageLinks } from "../../components/TextWithPageLinks";
import { report } from "../../components/Toast";
import { type ListHandle, VirtualList } from "../../components/VirtualList";
import { counted, formatAgo, t, useMinuteTick } from "../../texts";
import { stateOf } from "../work/runs";
import { Face } from "./Face";
import { Filters } from "./Filters";
import { OrganizeDialog, type OrganizeTarget } from "./OrganizeDialog";
import css from "./chat.module.css";
import { filterChats, listing, reloadChats, showChats, useReportChats } from "./list";
import { ChatSelectionBar } from "./ChatSelectionBar";
import { toggleSelected, selectAll, selectTo, selection } from "./selection";
import { chatMenu } from "./menu";
import { scheduleNameOf, displayTitle } from "./names";
import { chatsBeingDeleted } from "./organize";

interface ActiveRuns {
  /** By chat id, the run that determines the state of the chat: one that waits for the user, or else one that works. */
  [conversation: string]: Task;
}

function findActiveRuns(tasks: Record<string, Task>): ActiveRuns {
  const found: ActiveRuns = {};
  for (const task of Object.values(tasks)) {
    if (isOver(task) || !isShown(task)) continue;
    const chat = chatOf(task);
    if (found[chat]?.status !== "waiting-approval") found[chat] = task;
  }
  return found;
}

/** Opens a chat. If it was found by a search, it opens at the matching text. */
function openFoundChat(id: string) {
  const { query } = listing.get().filter;
  if (query) setSearchHit(id, query);
  navigate("chat", id);
}

interface ChatRowProps {
  chat: Conversation;
  chosen: boolean;
  task: Task | undefined;
  /** The latest run that has ended since the user last opened the chat. */
  unreadRun: Task | undefined;
  /** Set while chats are being selected. */
  selected?: boolean;
  onPress: (chat: Conversation, event: MouseEvent) => void;
  onOrganize: (organizing: OrganizeTarget) => void;
}

const ChatRow = memo(function ChatRow({ chat, chosen, task, unreadRun, selected, onPress, onOrganize }: ChatRowProps) {
  const schedule = useWorkspace((workspace) => scheduleNameOf(workspace, chat.id));
  const { agent, project, first } = useWorkspace(({ agents, projects, tasks }) => ({
    agent: agents.find(({ id }) => id === chat.agentId),
    project: projects.find(({ id }) => id === chat.organization.projectId),
    first: chatTitle(chat) ? undefined : Object.values(tasks).find(({ conversationId }) => conversationId === chat.id),
  }));
  useMinuteTick();
  const asks = useToolRequests(task?.id ?? "").length > 0 || task?.status === "waiting-approval";
  const isTeamAtWork = Boolean(task?.teamRunId); // the result of a team member is not an answer yet
  const failure = !isTeamAtWork && unreadRun && unreadRun.status !== "completed" ? stateOf(unreadRun) : undefined;
  const { pinned, tags = [] } = chat.organization;
  const at = chat.lastUsed ?? parseTimestamp(chat.timestamp);
  const about = [
    agent?.name,
    at > 0 && formatAgo(at),
    chat.follows?.title,
    project?.name,
    ...tags.map((tag) => `#${tag}`),
  ];
  const title = displayTitle(chat, first, schedule);
  return (
    <Row
      chosen={chosen}
      checked={selected}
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
        ) : unreadRun && !failure && !isTeamAtWork ? (
          <Badge tone="you">{t("new", "nové")}</Badge>
        ) : (
          pinned && <Pin aria-label={t("Pinned", "Připnuto")} />
        )
      }
      actions={
        selected === undefined ? (
          <Menu
            placement="bottom-end"
            items={[
              { label: t("Select", "Označit"), icon: SquareCheck, onChoose: () => toggleSelected(chat.id) },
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
            onPress={() => openFoundChat(chat.id)}
          />
        )
      }
      onPress={(event) => onPress(chat, event)}
    />
  );
});

export function ChatList({ chosen }: { chosen: string | undefined }) {
  const state = useStore(listing);
  const beingDeleted = useStore(chatsBeingDeleted);
  const active = useWorkspace(({ tasks }) => findActiveRuns(tasks));
  const answered = useWorkspace(({ tasks }) => latestAnswers(tasks));
  const seenState = useSeenState();
  const [query, setQuery] = useState(state.filter.query ?? "");
  const [organizing, setOrganizing] = useState<OrganizeTarget>();
  const { filter } = state;
  const reports = useReportChats();
  // Reports are opened by the calendar icon in the chats of their agent, so the list only shows them in a search.
  const shown = useMemo(() => {
    const hidden = filter.query ? beingDeleted : [...beingDeleted, ...reports];
    return { items: listItems(state, hidden), hidden };
  }, [state, filter.query, beingDeleted, reports]);
  const { items } = shown;

  const { selected, targetProject } = useStore(selection);
  const isSelecting = selected.size > 0 || targetProject !== undefined;
  const press = useCallback(
    (chat: Conversation, event: MouseEvent) => {
      if (event.shiftKey) void selectTo(chat, chosen ?? chat.id, shown).catch(report);
      else if (isSelecting || event.ctrlKey || event.metaKey) toggleSelected(chat.id);
      else openFoundChat(chat.id);
    },
    [chosen, shown, isSelecting],
  );

  // Scrolls to a chat that was opened from elsewhere, as soon as the list contains it.
  const list = useRef<ListHandle>(null);
  const revealed = useRef<string>(undefined);
  useEffect(() => {
    if (!chosen || revealed.current === chosen) return;
    const index = items.findIndex((chat) => typeof chat !== "number" && chat.id === chosen);
    if (index < 0) return;
    revealed.current = chosen;
    list.current?.reveal(index);
  }, [chosen, items]);

  useEffect(() => {
    void reloadChats();
    // A finished run may have named its chat.
    const cleanups = [
      listen("quarn:task-progress", ({ status }) => status && void reloadChats()),
      listen("bridge:reconnected", () => void reloadChats()),
    ];
    return () => {
      cleanups.forEach((cleanUp) => cleanUp());
      selection.set(({ selected }) => ({ selected })); // the selection is kept, but no longer meant for a project
    };
  }, []);

  useEffect(() => {
    if (query === (filter.query ?? "")) return;
    const timer = setTimeout(() => void filterChats({ ...filter, query }), 120);
    return () => clearTimeout(timer);
  }, [query, filter]);

  const isIndexing = useReloadWhileIndexing({ listing, reload: reloadChats });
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
            onPress={() => navigateToField("textarea", "chat", "new")}
          />
        </>
      }
      above={
        <>
          {isIndexing && (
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
              <TextWithPageLinks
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
      below={
        isSelecting && (
          <ChatSelectionBar archive={filter.archived ?? false} items={items} onAll={() => selectAll(shown)} />
        )
      }
    >
      {items.length === 0 ? (
        <NoResults
          all={
            filtered
              ? t("Show all chats", "Zobrazit všechny chaty")
              : t("Import earlier chats", "Importovat dřívější chaty")
          }
          onAll={filtered ? () => (setQuery(""), filterChats({})) : () => navigate("settings", "import")}
        >
          {filtered
            ? t("No matching chats.", "Žádný chat neodpovídá.")
            : t("Your chats will appear here.", "Tady budou vaše chaty.")}
        </NoResults>
      ) : (
        <VirtualList
          rows
          handle={list}
          label={t("Chats", "Chaty")}
          items={items}
          resetKey={filter}
          identify={entryKey}
          onRange={showChats}
          onSelectRange={(from, to, all) => {
            if (all) void selectAll(shown).catch(report);
            else if (typeof from !== "number") void selectTo(to, from.id, shown).catch(report);
          }}
          estimate={57}
          hasFixedHeight
          render={(chat) =>
            typeof chat === "number" ? (
              <RowPlaceholder />
            ) : (
              <ChatRow
                chat={chat}
                chosen={chat.id === chosen}
                task={active[chat.id]}
                unreadRun={isUnread(seenState, chat.id, answered[chat.id]) ? answered[chat.id] : undefined}
                selected={isSelecting ? selected.has(chat.id) : undefined}
                onPress={press}
                onOrganize={setOrganizing}
              />
            )
          }
        />
      )}
      {organizing && <OrganizeDialog {...organizing} onClose={() => setOrganizing(undefined)} />}
    </ListPane>
  );
}
