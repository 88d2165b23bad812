import { ChevronDown, X } from "lucide-react";
import { Fragment, type ReactNode, useEffect, useLayoutEffect, useRef, useState } from "react";
import type { Attempt, TaskStatus } from "../bridge/records";
import { useStore } from "../bridge/store";
import { Symbol } from "../design/Symbol";
import { Button, IconButton } from "../parts/Button";
import { Empty } from "../parts/Empty";
import { FileChip } from "../parts/FileChip";
import { Problem } from "../parts/Page";
import { Working } from "../parts/Progress";
import { readAloud, tell } from "../parts/Told";
import { endings } from "../parts/endings";
import { stepInWords } from "../parts/steps";
import { whoGoesOn } from "../parts/whoGoesOn";
import { t } from "../texts";
import { explainIn } from "../texts/problems";
import { RunQuestion } from "./Asking";
import { Chats } from "./Chats";
import { AnsweredAt, Formatted, Suggested } from "./Formatted";
import { Head } from "./Head";
import { Face, Photo } from "./Pictures";
import { Writing } from "./Writing";
import { send, useLetters } from "./outbox";
import css from "./phone.module.css";
import { open } from "./place";
import { noteSeen } from "./seen";
import { away } from "./talk/computer";
import { type ChatState, type Message, titleOf, useChat } from "./talk/chat";
import { type Agent, agentOf, cancelRun, isComing, sendMessage, useHome } from "./talk/home";
import { Away } from "./talk/road";

/** The computer sends only the last messages of a chat, and only the beginning of a very long message. */
const most = { messages: 40, letters: 20_000 };

interface EndedProps {
  status?: TaskStatus;
  failed?: string | null;
  onAgain?: () => Promise<unknown>;
}

/** Explains why there is no complete answer. */
function Ended({ status, failed, onAgain }: EndedProps) {
  const words = status && endings[status]?.();
  return (
    <>
      {typeof failed === "string" && (
        <Problem problem={failed || t("This didn't work.", "Tohle se nepovedlo.")} onRetry={onAgain} />
      )}
      {words && (
        <p className={css.ending}>
          {words}
          {onAgain && (
            <Button size="small" onPress={onAgain}>
              {t("Try again", "Zkusit znovu")}
            </Button>
          )}
        </p>
      )}
    </>
  );
}

const Attempts = ({ attempts = [] }: { attempts?: Attempt[] }) =>
  attempts.map(({ said, next }, index) => (
    <Fragment key={index}>
      {said && <Formatted text={said} />}
      <p className={css.ending}>{whoGoesOn(next)}</p>
    </Fragment>
  ));

function Said({ message, agent: { id: agent, name } }: { message: Message; agent: Agent }) {
  const { role, text: said, timestamp, docs, images, report, attempts, failure, ended, failed } = message;
  const isOwn = role === "user";
  const text = explainIn(said, failure);
  return (
    <article
      className={css.said}
      data-own={isOwn || undefined}
      aria-label={isOwn ? t("You wrote", "Napsali jste") : t("Answer from {0}", "Odpověď, {0}", name)}
    >
      {images.map((path) => (
        <Photo key={path} path={path} />
      ))}
      {docs.map((name, index) => (
        <FileChip key={index} path={name} />
      ))}
      <Attempts attempts={attempts} />
      <AnsweredAt value={timestamp}>{text && (isOwn ? <p>{text}</p> : <Formatted text={text} />)}</AnsweredAt>
      {text.length >= most.letters && (
        <p className={css.hello}>{t("The rest is on the computer.", "Zbytek je na počítači.")}</p>
      )}
      {report && (
        <p className={css.ending}>
          <Button size="small" onPress={() => open({ kind: "chat", agent, conversation: report })}>
            {t("Open the report", "Otevřít přehled")}
          </Button>
        </p>
      )}
      <Ended status={ended} failed={failed} />
    </article>
  );
}

interface EndProps {
  /** When the last answer arrived. */
  answered?: number;
  /** Id of the latest message that the user has sent and the computer has not answered. */
  sent?: string;
  children: ReactNode;
}

/**
 * Scrolls to the end of its content and stays there when pictures or the keyboard change the height, until the user
 * scrolls away. Then it keeps the text that the user reads in place. Answers arrive complete: one that is longer than
 * the view is shown from its beginning.
 */
function End({ answered, sent, children }: EndProps) {
  const list = useRef<HTMLDivElement>(null);
  /** What stays in place: the end, or a message at a distance from the top of the view. */
  const kept = useRef<"end" | { message: Element; top: number } | undefined>("end");
  const topOf = (message: Element) => message.getBoundingClientRect().top - list.current!.getBoundingClientRect().top;
  /**
   * Scroll position that this component has set or was told. The browser reports a new one later, when a picture may
   * have made the list longer.
   */
  const known = useRef(0);
  const follow = () => {
    const { current: place } = kept;
    const view = list.current!;
    if (place === "end") view.scrollTop = view.scrollHeight;
    // A different position means that the user is scrolling, which this would interrupt.
    else if (place?.message.isConnected && view.scrollTop === known.current)
      view.scrollTop += topOf(place.message) - place.top;
    else return;
    known.current = view.scrollTop;
  };
  const before = useRef({ answered, sent });
  useLayoutEffect(() => {
    const { current: last } = before;
    before.current = { answered, sent };
    if (sent && sent !== last.sent) kept.current = "end";
    const latest = [...list.current!.querySelectorAll("article")].at(-1);
    const isLong = latest && latest.clientHeight >= list.current!.clientHeight;
    if (kept.current === "end" && answered !== last.answered && isLong) {
      kept.current = { message: latest, top: 12 };
      known.current = list.current!.scrollTop;
    }
    follow();
  });
  useLayoutEffect(() => {
    const watch = new ResizeObserver(follow);
    watch.observe(list.current!);
    watch.observe(list.current!.firstElementChild!);
    return () => watch.disconnect();
  }, []);
  /** Updates what stays in place after the user has scrolled. */
  const note = ({ scrollHeight, scrollTop, clientHeight }: Element) => {
    if (scrollTop === known.current) return;
    known.current = scrollTop;
    const message = [...list.current!.querySelectorAll("article")].find((one) => topOf(one) + one.clientHeight > 0);
    const isAtEnd = scrollHeight - scrollTop - clientHeight < 60;
    kept.current = isAtEnd ? "end" : message && { message, top: topOf(message) };
  };
  return (
    <div ref={list} className={css.scroll} onScroll={({ currentTarget }) => note(currentTarget)}>
      <div className={css.talk}>{children}</div>
    </div>
  );
}

/** A queued request, which the user can still cancel. */
function NextInLine({ id, text }: { id: string; text: string }) {
  return (
    <article className={css.said} data-own data-waits>
      <p>{text}</p>
      <footer>
        {t("Next in line", "Je na řadě")}
        <IconButton icon={X} label={t("Take it back", "Vzít zpět")} onPress={() => cancelRun(id)} />
      </footer>
    </article>
  );
}

interface EndingProps {
  agent: Agent;
  chat: ChatState;
  /** Repeats the request of this run. */
  onAgain: (run: string) => Promise<unknown>;
}

/** Shows what became of a request that has no answer, and whether changes wait for the user's decision. */
function Ending({ agent, chat: { failed, ended, pendingMerge }, onAgain }: EndingProps) {
  return (
    <>
      {ended?.request && <Said message={ended.request} agent={agent} />}
      {ended?.images.map((path) => (
        <Photo key={path} path={path} />
      ))}
      <Attempts attempts={ended?.attempts} />
      {ended?.said && <Formatted text={ended.said} />}
      <Ended status={ended?.status} failed={failed} onAgain={ended ? () => onAgain(ended.id) : undefined} />
      {pendingMerge && (
        <p className={css.ending}>
          {t(
            "The changes are in a copy. At the computer you decide what happens to them.",
            "Změny jsou v kopii. U počítače rozhodnete, co s nimi bude.",
          )}
        </p>
      )}
    </>
  );
}

/** Returns a key for each message, which stays the same when the computer no longer sends the oldest ones. */
const keysOf = (messages: Message[]) =>
  messages.map(({ timestamp }, index) => {
    const earlier = messages.slice(0, index).filter((one) => one.timestamp === timestamp);
    return `${timestamp}-${earlier.length}`;
  });

function Talk({ agent, chat, onAgain }: EndingProps) {
  const { messages, run, queue, waiting } = chat;
  const keys = keysOf(messages);
  return (
    <>
      {messages.length >= most.messages && (
        <p className={css.hello}>{t("Earlier messages are on the computer.", "Starší zprávy jsou na počítači.")}</p>
      )}
      {messages.map((message, index) => (
        <Said key={keys[index]} message={message} agent={agent} />
      ))}
      {messages.length === 0 && !run && queue.length === 0 && !waiting && !chat.ended && (
        <p className={css.hello}>
          {t("{0} is listening. What should be done?", "{0} poslouchá. Co je potřeba?", agent.name)}
        </p>
      )}
      {run && run.asks > 0 && (
        <p className={css.hello} role="status">
          {run.asks === 1
            ? t("{0} needs your permission at the computer.", "{0} potřebuje vaše svolení u počítače.", agent.name)
            : t(
                "{0} needs your permission for several things. Answer at the computer.",
                "{0} potřebuje vaše svolení k více věcem. Odpovězte u počítače.",
                agent.name,
              )}
        </p>
      )}
      {run && !run.asks && (
        <p className={css.now} role="status">
          <Symbol size={18} working />
          <span>{stepInWords(run.step) || t("{0} is thinking…", "{0} přemýšlí…", agent.name)}</span>
        </p>
      )}
      {queue.map((one) => (
        <NextInLine key={one.id} {...one} />
      ))}
      {!run && !waiting && <Ending agent={agent} chat={chat} onAgain={onAgain} />}
    </>
  );
}

/**
 * Announces a new answer to screen readers, a short one in full, or that there will be none. Returns when the latest
 * answer arrived.
 */
function useHearing(name: string | undefined, chat: ChatState | undefined) {
  const latest = chat?.messages.findLast(({ role, ended }) => role !== "user" && !ended);
  const ending = chat?.ended && endings[chat.ended.status]?.();
  const heard = useRef<{ at?: number; ending?: string | null }>(undefined);
  useEffect(() => {
    if (!chat || name === undefined) return;
    const before = heard.current;
    heard.current = { at: latest?.timestamp, ending };
    if (!before) return;
    if (latest && before.at !== latest.timestamp)
      void readAloud(explainIn(latest.text, latest.failure)).then((text) =>
        tell(`${t("{0} has answered.", "{0} má hotovo.", name)} ${text}`.trim()),
      );
    else if (ending && before.ending !== ending) tell(ending);
  }, [chat === undefined, latest?.timestamp, ending, name]);
  return latest?.timestamp;
}

export function Chat({ agentId, conversation }: { agentId: string; conversation?: string }) {
  const { isGone, agent, at } = useHome(({ home }) => ({
    isGone: home !== undefined && !agentOf(home, agentId) && !isComing(agentId),
    agent: agentOf(home, agentId),
    at: home?.chats.find((chat) => chat.agentId === agentId)?.at ?? 0,
  }));
  const { chat, problem } = useChat(agentId, conversation);
  const answered = useHearing(agent?.name, chat);
  const [isOpen, setOpen] = useState(false);
  const isAway = useStore(away) !== undefined;
  const sent = useLetters(agentId);
  /** The chat's state when the user sent something. It doesn't contain the resulting work yet. */
  const before = useRef<ChatState>(undefined);
  if (sent.length > 0) before.current = chat;
  const isDone = chat && chat !== before.current && !chat.run && !chat.waiting && chat.queue.length === 0;
  useEffect(() => {
    if (isDone) noteSeen(agentId, at);
  }, [isDone, agentId, at]);
  if (!agent)
    return (
      <>
        <Head title="" />
        {isGone && <Empty title={t("This agent is gone", "Tenhle agent už tu není")} />}
      </>
    );

  const here = { agentId, conversationId: chat?.conversationId ?? conversation ?? "" };
  const again = (run: string) => {
    before.current = chat;
    return sendMessage({ ...here, again: run });
  };
  const { run, waiting } = chat ?? {};
  return (
    <>
      <Head
        picture={<Face agent={agent} size={34} />}
        title={agent.name}
        detail={chat && [titleOf(chat.title), chat.project].filter(Boolean).join(" · ")}
        onPress={() => setOpen(true)}
      >
        <ChevronDown aria-hidden />
      </Head>
      <Suggested value={({ prompt }) => send({ place: agentId, to: agent.name, text: prompt, files: [] }, here)}>
        <End answered={answered} sent={sent.at(-1)?.request}>
          {chat ? (
            <Talk agent={agent} chat={chat} onAgain={again} />
          ) : problem !== undefined && !(problem instanceof Away) ? (
            <Problem problem={problem} />
          ) : (
            <Working label={t("Opening the chat…", "Otevírá se chat…")} />
          )}
        </End>
      </Suggested>
      {waiting && !isAway && <RunQuestion key={waiting.approval.shown} run={waiting} agent={agent} />}
      <Writing
        place={agentId}
        to={agent.name}
        label={t("Write to {0}", "Zpráva pro: {0}", agent.name)}
        takesFiles
        onSend={(written) => send(written, here)}
        onStop={run ? () => cancelRun(run.id) : undefined}
      />
      {isOpen && chat && <Chats agent={agent} chat={chat} onClose={() => setOpen(false)} />}
    </>
  );
}
