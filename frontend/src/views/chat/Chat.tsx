import { ArrowDown, Ellipsis, Globe, Layers, Map, Pencil, Search } from "lucide-react";
import { type KeyboardEvent, useCallback, useEffect, useMemo, useRef, useState } from "react";
import { useLook } from "../../bridge/news";
import type { Agent, Conversation, Organization, Task } from "../../bridge/records";
import { listen } from "../../bridge/events";
import { useSteps } from "../../bridge/live";
import { answerer, isOver, stopRun } from "../../bridge/runs";
import { useWorkspace } from "../../bridge/workspace";
import { type Action, useActions } from "../../frame/actions";
import { atMost } from "../../frame/modes";
import { go, wayOn } from "../../frame/place";
import { ToolRequests } from "../../parts/Approval";
import { Button, IconButton } from "../../parts/Button";
import { Dialog } from "../../parts/Dialog";
import { Empty } from "../../parts/Empty";
import { Menu } from "../../parts/Menu";
import { PaneHead } from "../../parts/Pane";
import { Working } from "../../parts/Progress";
import { SplitPanes } from "../../parts/SplitPanes";
import { type ListHandle, VirtualList } from "../../parts/VirtualList";
import { t } from "../../texts";
import { explain } from "../../texts/problems";
import { Browser } from "../browser/Browser";
import { setOpen, useIsOpen, useStandsBeside, useTabs } from "../browser/browser";
import { sourceName } from "../import/words";
import { AgentPlans } from "../plan/AgentPlans";
import { TeamWork } from "../team/TeamWork";
import { Answer } from "./Answer";
import { Aside } from "./Aside";
import { Asked } from "./Asked";
import type { Rewritten } from "./Rewrite";
import { Context, ContextDialog } from "./Context";
import { Find } from "./Find";
import { Note } from "./Note";
import { Organize, type Organizing } from "./Organize";
import { Reports } from "./Reports";
import { Write } from "./Write";
import css from "./chat.module.css";
import { useFound } from "./found";
import { chatMenu } from "./menu";
import { scheduleIn, titleOf } from "./names";
import { organize } from "./organize";
import { type ChatChoice, choiceOf, retry, send } from "./sending";
import { useChat } from "./useChat";

const nothing = { id: "", activity: [], plan: [] };

/** Chat and browser take turns. */
const useSmallWindow = atMost(1000);

/** Whose answers an imported chat holds. */
const sourceOf = ({ type, provider }: Conversation) => (type === "imported" ? sourceName(provider) : undefined);

interface HeadProps {
  header: Conversation;
  organization: Organization;
  agent: Agent | undefined;
  tasks: Task[];
  /** Its browser stands beside the chat. */
  beside: boolean;
  onBrowser: () => void;
}

/** The way to the agent's browser, once it has used one. */
function ToBrowser({ run, onPress }: { run: Task | undefined; onPress: () => void }) {
  const { activity } = useSteps(run ?? nothing);
  const works = run?.status === "running" && activity.some(({ browser }) => browser);
  return (
    <span className={css.toBrowser} data-works={works || undefined}>
      <IconButton icon={Globe} label={t("Open the browser", "Otevřít prohlížeč")} onPress={onPress} />
    </span>
  );
}

function Head({ header, organization, agent, tasks, beside, onBrowser }: HeadProps) {
  const project = useWorkspace(({ projects }) => projects.find(({ id }) => id === organization.projectId));
  const [organizing, setOrganizing] = useState<Organizing["what"]>();
  const [planning, setPlanning] = useState(false);
  const schedule = useWorkspace((workspace) => scheduleIn(workspace, header.id));
  const title = titleOf({ ...header, organization }, tasks[0], schedule);
  const [remembering, setRemembering] = useState(false);
  const browserIsKnown = useTabs(agent?.id)?.known;
  const more = [
    agent && !browserIsKnown && { label: t("Open the browser", "Otevřít prohlížeč"), icon: Globe, onChoose: onBrowser },
    beside && {
      label: t("What the agent remembers", "Co si agent pamatuje"),
      icon: Layers,
      onChoose: () => setRemembering(true),
    },
  ].filter((item) => !!item);
  const chat = { ...header, title, organization };
  const actions = useMemo<Action[]>(
    () => [
      {
        id: "rename-chat",
        label: () => t("Rename the chat", "Přejmenovat chat"),
        icon: Pencil,
        shortcut: "F2",
        run: () => setOrganizing("title"),
      },
      ...chatMenu({ id: header.id, organization }, setOrganizing)
        .flatMap((item) => (item && item.icon !== Pencil ? [item] : []))
        .map(({ label, icon, onChoose }, index) => ({
          id: `this-chat-${index}`,
          label: () => label,
          detail: t("This chat", "Tento chat"),
          icon,
          run: onChoose,
        })),
    ],
    [header.id, organization],
  );
  useActions(actions);
  return (
    <PaneHead
      back={{ label: t("All chats", "Všechny chaty"), onPress: () => go("chat") }}
      title={title}
      detail={
        <>
          {[agent?.name ?? (sourceOf(header) || t("Without an agent", "Bez agenta")), project?.name]
            .filter(Boolean)
            .join(" · ")}
          {organization.tags?.map((tag) => ` #${tag}`)}
        </>
      }
    >
      {agent && <IconButton icon={Map} label={t("Plan", "Plán")} onPress={() => setPlanning(true)} />}
      <Reports agentId={header.agentId} />
      {!beside && <Context id={header.id} />}
      {browserIsKnown && !beside && <ToBrowser run={tasks.at(-1)} onPress={onBrowser} />}
      <Menu placement="bottom-end" items={[...more, ...chatMenu(chat, setOrganizing)]}>
        <IconButton icon={Ellipsis} label={t("More for {0}", "Další možnosti: {0}", title)} />
      </Menu>
      {agent && planning && (
        <Dialog wide title={t("Plans of {0}", "Plány: {0}", agent.name)} onClose={() => setPlanning(false)}>
          <AgentPlans agent={agent} />
        </Dialog>
      )}
      {remembering && <ContextDialog id={header.id} onClose={() => setRemembering(false)} />}
      {organizing && <Organize chat={chat} what={organizing} onClose={() => setOrganizing(undefined)} />}
    </PaneHead>
  );
}

/** The conversation scrolls with the page keys while the person writes. */
const scrollBy = (event: KeyboardEvent<HTMLElement>) => {
  const pages = { PageUp: -0.85, PageDown: 0.85 }[event.key];
  const scroller = event.currentTarget.querySelector("[data-conversation] > div");
  if (!pages || !scroller || !(event.target instanceof HTMLTextAreaElement)) return;
  event.preventDefault();
  scroller.scrollBy({ top: pages * scroller.clientHeight });
};

/** Whether the person has chosen something since the run began. */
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
  useFound(entries, list);
  useLook(id);
  const [finding, setFinding] = useState(false);
  const actions = useMemo<Action[]>(
    () => [
      {
        id: "find-in-chat",
        label: () => t("Search this chat", "Hledat v tomto chatu"),
        icon: Search,
        shortcut: "Mod+F",
        run: () => setFinding(true),
      },
    ],
    [],
  );
  useActions(actions);
  const agentId = header?.agentId;
  const browserIsOpen = useIsOpen(agentId);
  const takesTurns = useSmallWindow();
  const [reading, setReading] = useState(false); // the chat, where the browser could stand in its place
  useStandsBeside(browserIsOpen);
  useEffect(
    () =>
      listen("quarn:browser-pane", (used) => {
        if (!agentId || used.agentId !== agentId) return;
        setReading(true); // where they take turns, the person may be writing
        setOpen(agentId, true);
      }),
    [agentId],
  );
  const openBrowser = () => (setOpen(agentId!, true), setReading(false));
  const choice = choiceOf(organization, accounts);
  const latest = useRef({ chat, header, choice });
  latest.current = { chat, header, choice };

  const showEnd = useCallback(() => {
    latest.current.chat.showNewest();
    list.current?.showEnd();
  }, []);
  /** Shows what was sent: at the end of this chat, or in the new one that goes on with an imported chat. */
  const follow = useCallback(async (sent: ReturnType<typeof send>) => {
    const goOn = wayOn();
    const task = await sent;
    const { chat, header } = latest.current;
    if (task.steered) await chat.reload();
    if (task.conversationId !== header!.id) return goOn("chat", task.conversationId);
    showEnd();
  }, []);
  const again = useCallback((task: Task) => {
    const { chat, header, choice } = latest.current;
    return follow(retry(header!, task, choice, chat.branch));
  }, []);
  const rewrite = useCallback(({ after, ...message }: Rewritten) => {
    const { header, choice } = latest.current;
    return follow(send(header!, { ...message, choice, agentId: header!.agentId, branch: after }));
  }, []);
  const goOn = useCallback((task: Task) => {
    const { chat, header, choice } = latest.current;
    const message = {
      text: t("Continue where you left off.", "Pokračuj tam, kde jsi přestal."),
      choice,
      agentId: task.agentId,
      branch: chat.branch,
      // What has its answer stands in the chat.
      ...(task.status !== "completed" && { continueFrom: task.id }),
    };
    return follow(send(header!, message));
  }, []);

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

  const agent = agents.find((one) => one.id === header.agentId);
  const name = answerer(
    agent,
    accounts.find((one) => one.id === header.accountId),
  );
  const from = sourceOf(header);
  const running = tasks.findLast(({ status }) => status === "running");
  const waiting = running ?? tasks.findLast((task) => !isOver(task) && task.status !== "waiting-approval");

  const sendMessage = (text: string, files: string[]) =>
    follow(send(header, { text, files, choice, agentId: header.agentId, branch: chat.branch }));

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
          handle={list}
          render={(entry, index) =>
            entry.kind === "team" ? (
              <TeamWork id={entry.run} />
            ) : entry.kind === "asked" ? (
              <Asked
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
        {header.type === "imported" && (
          <p className={css.hint}>
            {t(
              "This chat was imported. Your message starts a new one, and takes everything said here along.",
              "Tento chat je importovaný. Vaší zprávou začne nový, který na tento naváže.",
            )}
          </p>
        )}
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
          agent={agent}
          account={header.type === "native" ? header.accountId : undefined}
          choice={choice}
          onChoice={(next) => organize(id, { chatChoice: next })}
          placeholder={
            running
              ? t("Add something while {0} is working", "Doplňte něco, zatímco {0} pracuje", name)
              : from
                ? t("Write what you need", "Napište, co potřebujete")
                : t("Write to {0}", "Zpráva pro: {0}", name)
          }
          onSend={sendMessage}
          onStop={waiting && (() => stopRun(waiting.id))}
          team={
            agent && header.type !== "imported"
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
