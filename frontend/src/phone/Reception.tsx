import { Plus, SlidersHorizontal } from "lucide-react";
import { useEffect, useRef, useState } from "react";
import { useStore } from "../bridge/store";
import { BrandSymbol } from "../design/BrandSymbol";
import { Button, IconButton } from "../components/Button";
import { EmptyState } from "../components/EmptyState";
import { Problem } from "../components/Page";
import { RowPlaceholder } from "../components/Row";
import { currentLanguage, formatAgo, formatDate, t, useMinuteTick } from "../texts";
import { defaultNameDayCountry } from "../texts/nameDayCountries";
import { greeting } from "../texts/greeting";
import { AgentRow } from "./AgentRow";
import { NextQuestion, PostQuestion, RunQuestion } from "./QuestionCards";
import { OutboxMessages } from "./OutboxMessages";
import { Face, Photo } from "./Pictures";
import { Preferences } from "./Preferences";
import { UnreachableNotice } from "./UnreachableNotice";
import { useOutbox } from "./outbox";
import css from "./phone.module.css";
import { openView } from "./route";
import { unreachable, get, readJson } from "./api/computer";
import { type Agent, type Home, agentOf, useHome } from "./api/home";

/** Returns whose name day it is. Undefined if the country has no name days or they can't be loaded. */
function useNameDay(): string | undefined {
  const [names, setNames] = useState<string>();
  const country = defaultNameDayCountry(currentLanguage(), navigator.language);
  const day = new Date().toDateString();
  useEffect(() => {
    setNames(undefined);
    if (!country) return;
    const zone = encodeURIComponent(Intl.DateTimeFormat().resolvedOptions().timeZone);
    get(`/api/nameday?country=${country}&timezone=${zone}`)
      .then((answer) => setNames(readJson<{ names?: string }>(answer).names))
      .catch(() => undefined);
  }, [country, day]);
  return names;
}

function Header({ home }: { home?: Home }) {
  const [isOpen, setOpen] = useState(false);
  const nameDay = useNameDay();
  const date = formatDate(new Date(), { weekday: "long", day: "numeric", month: "long" });
  return (
    <div className={css.head}>
      <BrandSymbol size={30} />
      <div>
        <h1>{greeting(home?.me.name ?? "")}</h1>
        <p>{[date, nameDay && `${t("Name day:", "Svátek:")} ${nameDay}`].filter(Boolean).join(" · ")}</p>
      </div>
      <IconButton
        icon={SlidersHorizontal}
        label={t("Language and look", "Jazyk a vzhled")}
        onPress={() => setOpen(true)}
      />
      {isOpen && <Preferences onClose={() => setOpen(false)} />}
    </div>
  );
}

/** Results of the last day, which can be read without a tap. */
function Results({ home }: { home: Home }) {
  const list = useRef<HTMLUListElement>(null);
  const listKey = useRef("");
  const [latest] = home.results;
  if (!latest) return null;
  // A list with scroll snapping stays at the visible card, so a new first card would be out of view. Unless the user
  // has scrolled, the new key resets the list.
  if (!list.current?.scrollLeft) listKey.current = latest.id;
  return (
    <ul key={listKey.current} ref={list} className={css.results} role="list">
      {home.results.map(({ id, agentId, conversationId, title, summary, image, at }) => {
        const agent = agentOf(home, agentId);
        return (
          <li key={id}>
            {/* Quick questions are answered by no particular agent, so they have no chat here. */}
            <button
              type="button"
              disabled={!agent}
              onClick={() => openView({ kind: "chat", agent: agentId, conversation: conversationId ?? undefined })}
            >
              <span>
                {agent && <Face agent={agent} size={22} />} <span>{agent?.name}</span>
                <time>{formatAgo(at)}</time>
              </span>
              <strong>{title}</strong>
              {image ? <Photo small path={image} /> : <span>{summary}</span>}
            </button>
          </li>
        );
      })}
    </ul>
  );
}

/** Sorts the agents: those that wait for the user first, then by the time of their last activity. */
function sortAgents(home: Home): Agent[] {
  const rank = ({ id, status }: Agent) => {
    const waits = status === "waiting" || home.posts.some(({ agentId }) => agentId === id);
    return (waits ? 1e12 : 0) + (home.chats.find(({ agentId }) => agentId === id)?.at ?? 0);
  };
  return [...home.agents].sort((left, right) => rank(right) - rank(left));
}

/** Runs and posts that wait for the user's decision, one at a time. */
function Questions({ home }: { home: Home }) {
  const [last, setLast] = useState<string>();
  const all = [...home.approvals, ...home.posts];
  const at = Math.max(
    0,
    all.findIndex(({ id }) => id === last),
  );
  const question = all[at];
  if (!question) return null;
  const more = <NextQuestion at={at} count={all.length} onNext={() => setLast(all[(at + 1) % all.length]!.id)} />;
  const agent = agentOf(home, question.agentId);
  if ("channel" in question) return <PostQuestion key={question.id} post={question} agent={agent} more={more} />;
  const { agentId, conversationId } = question;
  return (
    <RunQuestion
      key={question.approval.shown}
      run={question}
      agent={agent}
      more={more}
      onOpen={agent && (() => openView({ kind: "chat", agent: agentId, conversation: conversationId ?? undefined }))}
    />
  );
}

/** Refused messages to agents and projects that have been deleted. No other page shows them. */
function UndeliverableMessages({ home }: { home: Home }) {
  const shown = ["task", ...home.agents.map(({ id }) => id), ...home.projects.map(({ id }) => `project/${id}`)];
  const failedMessages = useOutbox().filter(({ place, problem }) => problem && !shown.includes(place));
  return [...new Set(failedMessages.map(({ place }) => place))].map((place) => (
    <OutboxMessages key={place} place={place} />
  ));
}

export function Reception() {
  useMinuteTick();
  const { home, problem } = useHome(({ home, problem }) => ({ home, problem }));
  const isUnreachable = useStore(unreachable) !== undefined;
  const newAgent = () => openView({ kind: "newAgent" });
  return (
    <>
      <Header home={home} />
      <div className={css.scroll}>
        {home && <Results home={home} />}
        <div className={css.atBottom}>
          {!home && problem !== undefined && !isUnreachable && <Problem problem={problem} />}
          {!home && Array.from({ length: 5 }, (_, index) => <RowPlaceholder key={index} />)}
          {home && sortAgents(home).map((agent) => <AgentRow key={agent.id} home={home} agent={agent} />)}
          {home?.agents.length === 0 ? (
            <EmptyState
              title={t("Nobody works here yet", "Zatím tu nikdo nepracuje")}
              action={
                <Button tone="main" size="large" icon={Plus} onPress={newAgent}>
                  {t("New agent", "Nový agent")}
                </Button>
              }
            />
          ) : (
            home && (
              <Button tone="quiet" icon={Plus} onPress={newAgent}>
                {t("New agent", "Nový agent")}
              </Button>
            )
          )}
        </div>
      </div>
      {home && <UndeliverableMessages home={home} />}
      {isUnreachable ? <UnreachableNotice /> : home && <Questions home={home} />}
    </>
  );
}
