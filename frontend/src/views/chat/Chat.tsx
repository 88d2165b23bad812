import { ArrowDown, Search } from "lucide-react";
import { type KeyboardEvent, useEffect, useMemo, useRef, useState } from "react";
import { listen } from "../../bridge/events";
import { useLook } from "../../bridge/news";
import type { Task } from "../../bridge/records";
import { answerer, isOver, stopRun } from "../../bridge/runs";
import { useWorkspace } from "../../bridge/workspace";
import { type Action, useActions } from "../../frame/action";
import { atMost } from "../../frame/modes";
import { go } from "../../frame/place";
import { ToolRequests } from "../../parts/Approval";
import { Button, IconButton } from "../../parts/Button";
import { Empty } from "../../parts/Empty";
import { Working } from "../../parts/Progress";
import { SplitPanes } from "../../parts/SplitPanes";
import { type ListHandle, VirtualList } from "../../parts/VirtualList";
import { inShort, t } from "../../texts";
import { explain } from "../../texts/problems";
import { Browser } from "../browser/Browser";
import { setOpen, useIsOpen, useStandsBeside } from "../browser/browser";
import { TeamWork } from "../team/TeamWork";
import { Answer } from "./Answer";
import { Aside } from "./Aside";
import { Asked } from "./Asked";
import { Find } from "./Find";
import { Follower } from "./Follower";
import { Head } from "./Head";
import { Note } from "./Note";
import { Write } from "./Write";
import css from "./chat.module.css";
import { useFound } from "./found";
import { sourceOf } from "./names";
import { organize } from "./organize";
import { type ChatChoice, choiceOf } from "./sending";
import { useChat } from "./useChat";
import { useSending } from "./useSending";

/** Whether the window is too narrow to show chat and browser side by side. */
const useSmallWindow = atMost(1000);

/** Scrolls the conversation with the page keys while the focus is in the text field. */
const scrollBy = (event: KeyboardEvent<HTMLElement>) => {
  const pages = { PageUp: -0.85, PageDown: 0.85 }[event.key];
  const scroller = event.currentTarget.querySelector("[data-conversation] > div");
  if (!pages || !scroller || !(event.target instanceof HTMLTextAreaElement)) return;
  event.preventDefault();
  scroller.scrollBy({ top: pages * scroller.clientHeight });
};

/** Whether the user has chosen another model or effort since the run began. */
const choosesAnew = ({ model, effort }: ChatChoice, running: Task) =>
  (!!model && model !== running.model) || (!!effort && effort !== running.effort);

export function Chat({ id }: { id: string }) {
  const chat = useChat(id);
  const { header, organization, entries, tasks } = chat;
  const last = entries.findLastIndex(({ kind }) => kind !== "note");
  const written = entries.findLastIndex((entry) => entry.kind === "asked" && !entry.from);
  const { agents, accounts } = useWorkspace(({ agents, accounts }) => ({ agents, accounts }));
  const [away, setAway] = useState(false);
  const list = useRef<ListHandle>(null);
  useFound(id, entries, list);
  useLook(id);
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
  const browserIsOpen = useIsOpen(agentId);
  const takesTurns = useSmallWindow();
  const [reading, setReading] = useState(false); // in a narrow window, shows the chat instead of the browser
  useStandsBeside(browserIsOpen);
  useEffect(
    () =>
      listen("quarn:browser-pane", (used) => {
        if (!agentId || used.agentId !== agentId) return;
        setReading(true); // in a narrow window, the user may be writing
        setOpen(agentId, true);
      }),
    [agentId],
  );
  const openBrowser = () => (setOpen(agentId!, true), setReading(false));
  const agent = agents.find(({ id }) => id === agentId);
  const [follower, setFollower] = useState("");
  const isImported = header?.type === "imported";
  const writer = isImported ? agents.find(({ id }) => id === follower) : agent;
  const choice = choiceOf(organization, accounts);
  const { showEnd, sendMessage, again, rewrite, goOn } = useSending(chat, list, isImported ? (writer?.id ?? "") : "");

  if (chat.problem !== undefined)
    return (
      <Empty
        title={t("This chat can't be opened", "Tento chat nejde otevřít")}
        action={
          <>
            <Button onPress={() => go("chat")}>{t("All chats", "Všechny chaty")}</Button>
            <Button tone="main" onPress={chat.reload}>
              {t("Try again", "Zkusit znovu")}
            </Button>
          </>
        }
      >
        {explain(chat.problem)}
      </Empty>
    );
  if (!header || !organization) return <Working label={t("Opening the chat…", "Otevírá se chat…")} />;

  const from = sourceOf(header);
  const running = tasks.findLast(({ status }) => status === "running");
  // After another account has taken over, only the back end knows which one is next.
  const usual = tasks.every(({ accountId }) => accountId === header.accountId) ? header.accountId : "";
  const answering = running?.accountId ?? (choice.accountId || usual);
  const account = accounts.find(({ id, status }) => id === answering && (running || status === "connected"));
  const name = answerer(agent, account);
  const waiting = running ?? tasks.findLast((task) => !isOver(task) && task.status !== "waiting-approval");

  const shown = !browserIsOpen || !agent ? "side" : takesTurns ? (reading ? "side" : "main") : undefined;
  const talk = (
    <section className={css.chat} onKeyDown={scrollBy}>
      <Head
        header={header}
        organization={organization}
        agent={agent}
        tasks={tasks}
        beside={shown === undefined}
        onBrowser={openBrowser}
      />
      {finding && <Find entries={entries} list={list} onClose={() => setFinding(false)} />}
      <div className={css.conversation} data-conversation>
        {entries.length === 0 && <p className={css.silent}>{t("No messages yet.", "Zatím žádné zprávy.")}</p>}
        <VirtualList
          label={t("Conversation", "Konverzace")}
          items={entries}
          identify={({ key }) => key}
          estimate={220}
          gap={0}
          followEnd
          onAway={setAway}
          onStart={chat.loadEarlier}
          handle={list}
          render={(entry, index) =>
            entry.kind === "team" ? (
              <TeamWork id={entry.run} />
            ) : entry.kind === "asked" ? (
              <Asked
                chat={id}
                entry={entry}
                versions={chat.versions.get(entry.message?.id)}
                onRewrite={waiting || chat.hasTeam ? undefined : rewrite}
              />
            ) : entry.kind === "aside" ? (
              <Aside entry={entry} />
            ) : entry.kind === "note" ? (
              <Note text={entry.text} />
            ) : (
              <Answer
                by={from}
                task={entry.task}
                message={entry.message}
                agent={agents.find((one) => one.id === (entry.task?.agentId ?? header.agentId))}
                latest={index === last}
                unanswered={index > written}
                versions={chat.versions.get(entry.message?.id)}
                onRetry={again}
                onContinue={goOn}
              />
            )
          }
        />
        {away && (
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
        {isImported && <Follower agents={agents} chosen={writer} onChoose={setFollower} />}
        {running && <ToolRequests key={running.id} task={running} name={name} />}
        {running && choosesAnew(choice, running) && (
          <p className={css.hint}>
            {t(
              "{0} will finish this answer as it is. Your choice applies from the next one.",
              "{0} tuto odpověď dokončí beze změny. Vaše volba platí od té další.",
              name,
            )}
          </p>
        )}
        <Write
          place={id}
          agent={writer}
          account={header.type === "native" ? header.accountId : undefined}
          choice={choice}
          onChoice={(chatChoice) => organize(id, { chatChoice })}
          placeholder={
            running
              ? t("Add something while {0} is working", "Doplňte něco, zatímco {0} pracuje", inShort(name))
              : !writer && (from || !account)
                ? t("Write what you need", "Napište, co potřebujete")
                : t("Write to {0}", "Zpráva pro: {0}", inShort(writer?.name ?? name))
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
      only={shown}
      side={talk}
    >
      {agent && browserIsOpen && shown !== "side" && (
        <Browser
          key={agent.id}
          agent={agent}
          run={tasks.at(-1)}
          onGoOn={goOn}
          onClose={() => setOpen(agent.id, false)}
          onChat={takesTurns ? () => setReading(true) : undefined}
        />
      )}
    </SplitPanes>
  );
}
