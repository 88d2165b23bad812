import { ChevronRight } from "lucide-react";
import { type ReactNode, useEffect, useRef, useState } from "react";
import { networkNames } from "../bridge/networkNames";
import type { Task } from "../bridge/records";
import { Button } from "../components/Button";
import { useClickGuard } from "../components/QuestionCard";
import { Problem } from "../components/Page";
import { ScrollableText } from "../components/PlainText";
import { toAnnouncement, announce } from "../components/Announcer";
import { describePermission } from "../components/permission";
import { markInvisibleInLine, markInvisible } from "../components/invisibleCharacters";
import { t } from "../texts";
import { Face, Photo } from "./Pictures";
import css from "./QuestionCards.module.css";
import { openView } from "./route";
import { type Agent, type Home, type RunApproval, type WaitingPost, channelOf, decideRun, useHome } from "./api/home";

interface CardProps {
  agent?: Agent;
  title: string;
  /** Subject of the question. Screen readers announce it with the title. */
  about: string;
  /** "1 of 2", which leads to the next question. */
  more?: ReactNode;
  children: ReactNode;
  answers: ReactNode;
}

/** A question at the bottom of a page. Ignores taps until the user can have seen it. */
function Card({ agent, title, about, more, children, answers }: CardProps) {
  const footer = useRef<HTMLElement>(null);
  const clickGuard = useClickGuard(footer);
  useEffect(() => announce(`${title} ${toAnnouncement(about)}`), [title, about]);
  return (
    <section className={css.card} role="group" aria-label={title}>
      <header>
        {agent && <Face agent={agent} size={34} />}
        <h2>{markInvisibleInLine(title)}</h2>
        {more}
      </header>
      {children}
      <footer ref={footer} {...clickGuard}>
        {answers}
      </footer>
    </section>
  );
}

/** Describes in one line what the agent may do during the run. */
function rightsOf(name: string, { byProgram, ...rights }: RunApproval["rights"]): string {
  const { executionMode, access, accessNote, isolated } = rights;
  if (executionMode !== "work" || accessNote || isolated) return describePermission(rights as Task, byProgram);
  if (access === "full")
    return t(
      "{0} may do everything on the computer without asking.",
      "{0} smí na počítači cokoli a nebude se ptát.",
      name,
    );
  if (access !== "ask" || byProgram) return describePermission(rights as Task, byProgram);
  return t(
    "If {0} needs more permission later, you will be asked at the computer.",
    "Bude-li {0} potřebovat další svolení, zeptá se vás na počítači.",
    name,
  );
}

interface RunProps {
  run: { id: string; approval: RunApproval };
  agent?: Agent;
  more?: ReactNode;
  /** Opens the run's chat. Not set if that is already open. */
  onOpen?: () => void;
}

/** Asks whether a waiting run may start. */
export function RunQuestion({ run, agent, more, onOpen }: RunProps) {
  const [problem, setProblem] = useState<unknown>();
  const name = agent?.name ?? t("An agent", "Agent");
  const { text, rights } = run.approval;
  const answer = async (approve: boolean) => {
    setProblem(undefined);
    await decideRun(run, approve).catch(setProblem);
  };
  return (
    <Card
      agent={agent}
      title={t("May {0} start this?", "Smí {0} začít?", name)}
      about={text}
      more={more}
      answers={
        <>
          <Button tone="agent" size="large" onPress={() => answer(true)}>
            {t("Let it start", "Spustit")}
          </Button>
          <Button size="large" onPress={() => answer(false)}>
            {t("Don't start", "Nespouštět")}
          </Button>
        </>
      }
    >
      <ScrollableText>
        <div className={css.text} onClick={onOpen}>
          {markInvisible(text)}
        </div>
      </ScrollableText>
      <small>{rightsOf(name, rights)}</small>
      {problem !== undefined && <Problem problem={problem} />}
    </Card>
  );
}

/** Returns the network on which a post will be published, and the account. */
export function destinationOf(home: Home | undefined, { channel, approval }: WaitingPost) {
  const { platform = "" } = channelOf(home, approval.channelId) ?? {};
  const network = networkNames[platform] || channel || t("a removed channel", "zrušený kanál");
  return { network, account: channel ?? "" };
}

/**
 * Shows the beginning of a post that waits for approval. Posts are long and have pictures, so the user decides on a
 * separate page.
 */
export function PostQuestion({ post, agent, more }: { post: WaitingPost; agent?: Agent; more?: ReactNode }) {
  const { network } = useHome(({ home }) => destinationOf(home, post));
  return (
    <Card
      agent={agent}
      title={
        agent
          ? t("{0} has a post for {1}", "{0} má příspěvek: {1}", agent.name, network)
          : t("A post for {0}", "Příspěvek: {0}", network)
      }
      about={post.text}
      more={more}
      answers={
        <Button tone="agent" size="large" onPress={() => openView({ kind: "post", id: post.id })}>
          {t("Look at it", "Podívat se")}
        </Button>
      }
    >
      <div className={css.beginning}>
        <Photo small path={post.image} />
        <p>{markInvisible(post.text)}</p>
      </div>
    </Card>
  );
}

/** Shows "1 of 2". A tap leads to the next question. */
export function NextQuestion({ at, count, onNext }: { at: number; count: number; onNext: () => void }) {
  if (count < 2) return null;
  return (
    <button type="button" className={css.next} aria-label={t("Next question", "Další otázka")} onClick={onNext}>
      {t("{0} of {1}", "{0} z {1}", at + 1, count)}
      <ChevronRight aria-hidden />
    </button>
  );
}
