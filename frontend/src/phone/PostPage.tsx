import { MessageCircle } from "lucide-react";
import { useRef, useState } from "react";
import { useSettled } from "../parts/Asking";
import { Button, IconButton } from "../parts/Button";
import { Empty } from "../parts/Empty";
import { FileChip } from "../parts/FileChip";
import { Problem } from "../parts/Page";
import { askForBoth } from "../parts/sending";
import { showInLine, showUnseen } from "../parts/unseen";
import { formatDate, t, useMinute } from "../texts";
import { doubtOf, faultOf } from "../views/posts/rules";
import { whereOf } from "./Asking";
import { Head } from "./Head";
import { Face, Photo } from "./Pictures";
import css from "./phone.module.css";
import { goBack, open } from "./place";
import { type Channel, type Home, type WaitingPost, agentOf, channelOf, decidePost, useHome } from "./talk/home";
import { obstacleOf, timeOf } from "./today";

/** Returns when the post will be published, or why it can't be. */
function whenOf(home: Home, approval: WaitingPost["approval"] & { id: string }): string {
  const post = { ...approval, at: approval.at ?? 0 };
  const obstacle = obstacleOf(home, post);
  if (obstacle) return obstacle;
  const time = timeOf(home, post);
  if (time.getTime() <= Date.now()) return t("As soon as you approve", "Hned po schválení");
  return formatDate(time, { weekday: "long", day: "numeric", month: "long", hour: "numeric", minute: "2-digit" });
}

/** Returns what the network would reject or not show. */
function troubleOf({ approval }: WaitingPost, channel: Channel): string | undefined {
  const { text, title, placement, media } = approval;
  const post = {
    text: text ?? "",
    title: title ?? "",
    placement: placement ?? "feed",
    media: media.map(({ name }) => name),
  };
  return faultOf(post, channel) ?? doubtOf(post, channel);
}

interface DecisionProps {
  post: WaitingPost;
  channel?: Channel;
  /** Question about another post that resembles this one. */
  asked?: string;
}

function Decision({ post, channel, asked }: DecisionProps) {
  const [problem, setProblem] = useState<unknown>();
  const footer = useRef<HTMLDivElement>(null);
  const settled = useSettled(footer);
  // All are shown, so that a note about the time doesn't hide what the network would reject.
  const troubles = [problem ?? post.error, channel && troubleOf(post, channel), asked].filter(Boolean);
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
      {troubles.map((trouble, index) => (
        <Problem key={index} problem={trouble} />
      ))}
      <div ref={footer} className={css.decision} {...settled}>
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
  useMinute();
  const post = home?.posts.find((post) => post.id === id);
  if (!home || !post)
    return (
      <>
        <Head title={t("Post", "Příspěvek")} />
        {home && <Empty title={t("This post is no longer waiting", "Tenhle příspěvek už nečeká")} />}
      </>
    );
  const agent = agentOf(home, post.agentId);
  const { similar } = post;
  const { network, account } = whereOf(home, post);
  const { text, title, subject, to, placement, media, shown, channelId } = post.approval;
  const channel = channelOf(home, channelId);
  const facts = [
    [t("Channel", "Kanál"), channel && [...new Set([network, account])].filter(Boolean).join(", ")],
    [t("Recipient", "Příjemce"), to],
    [t("Story", "Příběh"), placement === "story" ? t("A story shows no text.", "Příběh text neukazuje.") : undefined],
    [t("When", "Kdy"), whenOf(home, { ...post.approval, id })],
  ].filter(([, fact]) => fact);
  return (
    <>
      <Head
        picture={agent && <Face agent={agent} size={34} />}
        title={agent?.name ?? t("Post", "Příspěvek")}
        detail={t("A post for {0}", "Příspěvek: {0}", network)}
      >
        {agent && (
          <IconButton
            icon={MessageCircle}
            label={t("Write to {0}", "Zpráva pro: {0}", agent.name)}
            onPress={() => open({ kind: "chat", agent: agent.id })}
          />
        )}
      </Head>
      <div className={css.scroll}>
        <article className={css.post}>
          {media.map(({ name, image }, index) =>
            image ? <Photo key={index} path={image} /> : <FileChip key={index} path={name} />,
          )}
          {(title || subject) && <h2>{showInLine(title || subject || "")}</h2>}
          <div>{showUnseen(text ?? "")}</div>
          <dl>
            {facts.map(([name, fact]) => (
              <div key={name}>
                <dt>{name}</dt>
                <dd>{showInLine(String(fact))}</dd>
              </div>
            ))}
          </dl>
        </article>
      </div>
      <Decision
        key={shown}
        post={post}
        channel={channel}
        asked={channel && similar ? askForBoth(similar, timeOf(home, { ...similar, channelId })) : undefined}
      />
    </>
  );
}
