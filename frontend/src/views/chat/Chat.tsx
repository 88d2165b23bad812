import { ArrowDown, Search } from "lucide-react";
import { type KeyboardEvent, useEffect, useMemo, useRef, useState } from "react";
import { listen } from "../../bridge/events";
import { useMarkAsSeen } from "../../bridge/unread";
import type { Task } from "../../bridge/records";
import { answererName, isOver, stopRun } from "../../bridge/runs";
import { useWorkspace } from "../../bridge/workspace";
import { type Action, useActions } from "../../frame/action";
import { createMaxWidthHook } from "../../frame/modes";
import { navigate } from "../../frame/route";
import { ToolRequests } from "../../components/Approval";
import { Button, IconButton } from "../../components/Button";
import { EmptyState } from "../../components/EmptyState";
import { BusyIndicator } from "../../components/Progress";
import { SplitPanes } from "../../components/SplitPanes";
import { type ListHandle, VirtualList } from "../../components/VirtualList";
import { truncate, t } from "../../texts";
import { explain } from "../../texts/problems";
import { Browser } from "../browser/Browser";
import { setBrowserOpen, useIsBrowserOpen, useReportBrowserShown } from "../browser/browser";
import { TeamWork } from "../team/TeamWork";
import { Answer } from "./Answer";
import { CollapsedMessage } from "./CollapsedMessage";
import { RequestMessage } from "./RequestMessage";
import { ChatSearch } from "./ChatSearch";
import { ContinuingAgentSelect } from "./ContinuingAgentSelect";
import { ChatHeader } from "./ChatHeader";
import { Note } from "./Note";
import { ChatComposer } from "./ChatComposer";
import css from "./chat.module.css";
import { useScrollToSearchHit } from "./searchHighlight";
import { sourceOf } from "./names";
import { organize } from "./organize";
import { type ChatChoice, choiceOf } from "./sendMessage";
import { useChat } from "./useChat";
import { useSending } from "./useSending";

/** Whether the window is too narrow to show chat and browser side by side. */
const useSmallWindow = createMaxWidthHook(1000);

/** Scrolls the conversation with the page keys while the focus is in the text field. */
const scrollBy = (event: KeyboardEvent<HTMLElement>) => {
  const pages = { PageUp: -0.85, PageDown: 0.85 }[event.key];
  const scroller = event.currentTarget.querySelector("[data-conversation] > div");
  if (!pages || !scroller || !(event.target instanceof HTMLTextAreaElement)) return;
  event.preventDefault();
  scroller.scrollBy({ top: pages * scroller.clientHeight });
};

/** Whether the user has chosen another model or effort since the run began. */
const hasOtherModel = ({ model, effort }: ChatChoice, running: Task) =>
  (!!model && model !== running.model) || (!!effort && effort !== running.effort);

export function Chat({ id }: { id: string }) {
  const chat = useChat(id);
  const { header, organization, entries, tasks } = chat;
  const last = entries.findLastIndex(({ kind }) => kind !== "note");
  const lastUserMessage = entries.findLastIndex((entry) => entry.kind === "request" && !entry.from);
  const { agents, accounts } = useWorkspace(({ agents, accounts }) => ({ agents, accounts }));
  const [isScrolledAway, setScrolledAway] = useState(false);
  const list = useRef<ListHandle>(null);
  useScrollToSearchHit(id, entries, list);
  useMarkAsSeen(id);
  const [finding, setFinding] = useState(false);
  const actions = useMemo<Action[]>(
    () => [
      {
        id: "find-in-chat",
        label: () => t("Search this chat", "Hledat v tomto chatu"),
        icon: Search,
        shortcut: "Mod+F",
        run: () => (setFinding(true), chat.loadAll()),
      },
    ],
    [],
  );
  useActions(actions);
  const agentId = header?.agentId;
  const browserIsOpen = useIsBrowserOpen(agentId);
  const showsOnePane = useSmallWindow();
  const [reading, setReading] = useState(false); // in a narrow window, shows the chat instead of the browser
  useReportBrowserShown(browserIsOpen);
  useEffect(
    () =>
      listen("quarn:browser-pane", (used) => {
        if (!agentId || used.agentId !== agentId) return;
        setReading(true); // in a narrow window, the user may be writing
        setBrowserOpen(agentId, true);
      }),
    [agentId],
  );
  const openBrowser = () => (setBrowserOpen(agentId!, true), setReading(false));
  const agent = agents.find(({ id }) => id === agentId);
  const [continuingAgent, setContinuingAgent] = useState("");
  const isImported = header?.type === "imported";
  const writer = isImported ? agents.find(({ id }) => id === continuingAgent) : agent;
  const choice = choiceOf(organization, accounts);
  const { showEnd, sendMessage, retryRun, rewrite, continueRun } = useSending(
    chat,
    list,
    isImported ? (writer?.id ?? "") : "",
  );

  if (chat.problem !== undefined)
    return (
      <EmptyState
        title={t("This chat can't be opened", "Tento chat nejde otevřít")}
        action={
          <>
            <Button onPress={() => navigate("chat")}>{t("All chats", "Všechny chaty")}</Button>
            <Button tone="main" onPress={chat.reload}>
              {t("Try again", "Zkusit znovu")}
            </Button>
          </>
        }
      >
        {explain(chat.problem)}
      </EmptyState>
    );
  if (!header || !organization) return <BusyIndicator label={t("Opening the chat…", "Otevírá se chat…")} />;

  const from = sourceOf(header);
  const running = tasks.findLast(({ status }) => status === "running");
  // After another account has taken over, only the back end knows which one is next.
  const defaultAccountId = tasks.every(({ accountId }) => accountId === header.accountId) ? header.accountId : "";
  const answeringAccountId = running?.accountId ?? (choice.accountId || defaultAccountId);
  const account = accounts.find(({ id, status }) => id === answeringAccountId && (running || status === "connected"));
  const name = answererName(agent, account);
  const waiting = running ?? tasks.findLast((task) => !isOver(task) && task.status !== "waiting-approval");

  const onlyPane = !browserIsOpen || !agent ? "side" : showsOnePane ? (reading ? "side" : "main") : undefined;
  const chatPane = (
    <section className={css.chat} onKeyDown={scrollBy}>
      <ChatHeader
        header={header}
        organization={organization}
        agent={agent}
        tasks={tasks}
        isBrowserShown={onlyPane === undefined}
        onBrowser={openBrowser}
      />
      {finding && <ChatSearch entries={entries} list={list} onClose={() => setFinding(false)} />}
      <div className={css.conversation} data-conversation>
        {entries.length === 0 && <p className={css.silent}>{t("No messages yet.", "Zatím žádné zprávy.")}</p>}
        <VirtualList
          label={t("Conversation", "Konverzace")}
          items={entries}
          identify={({ key }) => key}
          estimate={220}
          gap={0}
          followEnd
          onScrolledAway={setScrolledAway}
          onStart={chat.loadEarlier}
          handle={list}
          render={(entry, index) =>
            entry.kind === "team" ? (
              <TeamWork id={entry.run} />
            ) : entry.kind === "request" ? (
              <RequestMessage
                chat={id}
                entry={entry}
                versions={chat.versions.get(entry.message?.id)}
                onRewrite={waiting || chat.hasTeam ? undefined : rewrite}
              />
            ) : entry.kind === "collapsed" ? (
              <CollapsedMessage entry={entry} />
            ) : entry.kind === "note" ? (
              <Note text={entry.text} />
            ) : (
              <Answer
                by={from}
                task={entry.task}
                message={entry.message}
                agent={agents.find((one) => one.id === (entry.task?.agentId ?? header.agentId))}
                latest={index === last}
                unanswered={index > lastUserMessage}
                versions={chat.versions.get(entry.message?.id)}
                onRetry={retryRun}
                onContinue={continueRun}
              />
            )
          }
        />
        {isScrolledAway && (
          <span className={css.down}>
            <IconButton
              icon={ArrowDown}
              label={t("Jump to latest", "Na nejnovější")}
              onPress={() => list.current?.showEnd()}
            />
          </span>
        )}
      </div>
      <footer className={css.foot}>
        {isImported && <ContinuingAgentSelect agents={agents} chosen={writer} onChoose={setContinuingAgent} />}
        {running && <ToolRequests key={running.id} task={running} name={name} />}
        {running && hasOtherModel(choice, running) && (
          <p className={css.hint}>
            {t(
              "{0} will finish this answer as it is. Your choice applies from the next one.",
              "{0} tuto odpověď dokončí beze změny. Vaše volba platí od té další.",
              name,
            )}
          </p>
        )}
        <ChatComposer
          draftKey={id}
          agent={writer}
          account={header.type === "native" ? header.accountId : undefined}
          choice={choice}
          onChoice={(chatChoice) => organize(id, { chatChoice })}
          placeholder={
            running
              ? t("Add something while {0} is working", "Doplňte něco, zatímco {0} pracuje", truncate(name))
              : !writer && (from || !account)
                ? t("Write what you need", "Napište, co potřebujete")
                : t("Write to {0}", "Zpráva pro: {0}", truncate(writer?.name ?? name))
          }
          onSend={sendMessage}
          onStop={waiting && (() => stopRun(waiting.id))}
          team={
            agent && !isImported
              ? { lead: agent, projectId: organization.projectId, chat: id, open: async () => id, onStart: showEnd }
              : undefined
          }
        />
      </footer>
    </section>
  );
  return (
    <SplitPanes
      id="browser"
      label={t("Width of the chat", "Šířka chatu")}
      width={360}
      min={300}
      only={onlyPane}
      side={chatPane}
    >
      {agent && browserIsOpen && onlyPane !== "side" && (
        <Browser
          key={agent.id}
          agent={agent}
          run={tasks.at(-1)}
          onContinue={continueRun}
          onClose={() => setBrowserOpen(agent.id, false)}
          onChat={showsOnePane ? () => setReading(true) : undefined}
        />
      )}
    </SplitPanes>
  );
}
