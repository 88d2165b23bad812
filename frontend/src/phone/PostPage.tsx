import { MessageCircle } from "lucide-react";
import { useRef, useState } from "react";
import { useClickGuard } from "../components/QuestionCard";
import { Button, IconButton } from "../components/Button";
import { EmptyState } from "../components/EmptyState";
import { FileChip } from "../components/FileChip";
import { Problem } from "../components/Page";
import { similarPostQuestion } from "../components/publishTime";
import { markInvisibleInLine, markInvisible } from "../components/invisibleCharacters";
import { formatDate, t, useMinuteTick } from "../texts";
import { findPostWarning, findPostProblem } from "../views/posts/rules";
import { destinationOf } from "./QuestionCards";
import { ViewHeader } from "./ViewHeader";
import { Face, Photo } from "./Pictures";
import css from "./phone.module.css";
import { goBack, openView } from "./route";
import { type Channel, type Home, type WaitingPost, agentOf, channelOf, decidePost, useHome } from "./api/home";
import { blockerOf, publishTimeOf } from "./today";

/** Returns when the post will be published, or why it can't be. */
function describePublishTime(home: Home, approval: WaitingPost["approval"] & { id: string }): string {
  const post = { ...approval, at: approval.at ?? 0 };
  const blocker = blockerOf(home, post);
  if (blocker) return blocker;
  const time = publishTimeOf(home, post);
  if (time.getTime() <= Date.now()) return t("As soon as you approve", "Hned po schválení");
  return formatDate(time, { weekday: "long", day: "numeric", month: "long", hour: "numeric", minute: "2-digit" });
}

/** Returns what the network would reject or not show. */
function findProblem({ approval }: WaitingPost, channel: Channel): string | undefined {
  const { text, title, placement, media } = approval;
  const post = {
    text: text ?? "",
    title: title ?? "",
    placement: placement ?? "feed",
    media: media.map(({ name }) => name),
  };
  return findPostProblem(post, channel) ?? findPostWarning(post, channel);
}

interface DecisionProps {
  post: WaitingPost;
  channel?: Channel;
  /** Question about another post that resembles this one. */
  question?: string;
}

function Decision({ post, channel, question }: DecisionProps) {
  const [problem, setProblem] = useState<unknown>();
  const footer = useRef<HTMLDivElement>(null);
  const clickGuard = useClickGuard(footer);
  // All are shown, so that a note about the time doesn't hide what the network would reject.
  const problems = [problem ?? post.error, channel && findProblem(post, channel), question].filter(Boolean);
  const decide = async (approve: boolean) => {
    setProblem(undefined);
    try {
      await decidePost(post, approve);
      goBack();
    } catch (failure) {
      setProblem(failure);
    }
  };
  return (
    <>
      {problems.map((problem, index) => (
        <Problem key={index} problem={problem} />
      ))}
      <div ref={footer} className={css.decision} {...clickGuard}>
        {channel && !channel.byHand && (
          <Button tone="agent" size="large" onPress={() => decide(true)}>
            {t("Approve", "Schválit")}
          </Button>
        )}
        <Button size="large" onPress={() => decide(false)}>
          {t("No", "Ne")}
        </Button>
      </div>
    </>
  );
}

/** A post exactly as it will be published, with the buttons to decide on it. */
export function PostPage({ id }: { id: string }) {
  const home = useHome(({ home }) => home);
  useMinuteTick();
  const post = home?.posts.find((post) => post.id === id);
  if (!home || !post)
    return (
      <>
        <ViewHeader title={t("Post", "Příspěvek")} />
        {home && <EmptyState title={t("This post is no longer waiting", "Tenhle příspěvek už nečeká")} />}
      </>
    );
  const agent = agentOf(home, post.agentId);
  const { similar } = post;
  const { network, account } = destinationOf(home, post);
  const { text, title, subject, to, placement, media, shown, channelId } = post.approval;
  const channel = channelOf(home, channelId);
  const facts = [
    [t("Channel", "Kanál"), channel && [...new Set([network, account])].filter(Boolean).join(", ")],
    [t("Recipient", "Příjemce"), to],
    [t("Story", "Příběh"), placement === "story" ? t("A story shows no text.", "Příběh text neukazuje.") : undefined],
    [t("When", "Kdy"), describePublishTime(home, { ...post.approval, id })],
  ].filter(([, fact]) => fact);
  return (
    <>
      <ViewHeader
        picture={agent && <Face agent={agent} size={34} />}
        title={agent?.name ?? t("Post", "Příspěvek")}
        detail={t("A post for {0}", "Příspěvek: {0}", network)}
      >
        {agent && (
          <IconButton
            icon={MessageCircle}
            label={t("Write to {0}", "Zpráva pro: {0}", agent.name)}
            onPress={() => openView({ kind: "chat", agent: agent.id })}
          />
        )}
      </ViewHeader>
      <div className={css.scroll}>
        <article className={css.post}>
          {media.map(({ name, image }, index) =>
            image ? <Photo key={index} path={image} /> : <FileChip key={index} path={name} />,
          )}
          {(title || subject) && <h2>{markInvisibleInLine(title || subject || "")}</h2>}
          <div>{markInvisible(text ?? "")}</div>
          <dl>
            {facts.map(([name, fact]) => (
              <div key={name}>
                <dt>{name}</dt>
                <dd>{markInvisibleInLine(String(fact))}</dd>
              </div>
            ))}
          </dl>
        </article>
      </div>
      <Decision
        key={shown}
        post={post}
        channel={channel}
        question={
          channel && similar ? similarPostQuestion(similar, publishTimeOf(home, { ...similar, channelId })) : undefined
        }
      />
    </>
  );
}
