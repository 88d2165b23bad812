import { ChartColumn, ExternalLink } from "lucide-react";
import { useState } from "react";
import { type Channel, savesAsDraft } from "../../bridge/channels";
import { networkNames } from "../../bridge/networkNames";
import { openLink } from "../../bridge/openLink";
import { type Post, postPictureUrl } from "../../bridge/posts";
import type { Agent } from "../../bridge/records";
import { prepareMessage } from "../../frame/newMessage";
import { Button } from "../../components/Button";
import { NetworkIcon } from "../../components/NetworkIcon";
import { CopyButton } from "../../components/Code";
import { Section } from "../../components/Page";
import { Row } from "../../components/Row";
import { report } from "../../components/Toast";
import { formatAgo, t, useMinuteTick } from "../../texts";
import css from "./posts.module.css";

const initialCount = 3;
const countStep = 20;

function Picture({ post, platform }: { post: Post; platform: string }) {
  const [isGone, setGone] = useState(post.media.length === 0);
  if (isGone) return <NetworkIcon framed name={platform} />;
  return (
    <img className={css.small} src={postPictureUrl(post, 0)} alt="" loading="lazy" onError={() => setGone(true)} />
  );
}

/** Whether the user still has to add the text: TikTok takes videos as drafts, without text. */
const needsText = ({ text }: Post, channel?: Channel) => channel?.platform === "tiktok" && text !== "";

function destinationOf(post: Post, channel?: Channel): string {
  const network = networkNames[channel?.platform ?? ""] ?? "";
  if (needsText(post, channel))
    return t("Ready in {0}, still without its text", "Leží připravený v {0}, zatím bez textu", network);
  if (channel && (savesAsDraft(channel) || channel.platform === "tiktok"))
    return t("Ready in {0}", "Leží připravený v {0}", network);
  return network;
}

interface Props {
  posts: readonly Post[];
  channelOf: (post: Post) => Channel | undefined;
  writer?: Agent;
  projectId?: string;
}

/** The latest published posts, with links to them. */
export function PublishedPosts({ posts, channelOf, writer, projectId }: Props) {
  useMinuteTick();
  const [count, setCount] = useState(initialCount);
  const sent = posts
    .filter(({ status }) => status === "sent")
    .sort((left, right) => (right.sentAt ?? 0) - (left.sentAt ?? 0));
  if (sent.length === 0) return null;
  const hasStatistics = sent.some((post) => ["facebook", "instagram"].includes(channelOf(post)?.platform ?? ""));
  const requestStatistics = () =>
    prepareMessage(
      t(
        "How did our last posts do, and what should we do differently?",
        "Jak si vedly naše poslední příspěvky a co bychom měli dělat jinak?",
      ),
      writer?.id,
      projectId,
    );
  return (
    <Section
      title={t("Went out", "Vyšlo")}
      actions={
        hasStatistics &&
        writer && (
          <Button size="small" icon={ChartColumn} onPress={requestStatistics}>
            {t("Ask {0} how they did", "Zeptat se, jak si vedly: {0}", writer.name)}
          </Button>
        )
      }
    >
      <div className={css.sent}>
        {sent.slice(0, count).map((post) => {
          const channel = channelOf(post);
          const { url } = post;
          const isThere = url?.startsWith("https://");
          return (
            <Row
              key={post.id}
              leading={<Picture post={post} platform={channel?.platform ?? ""} />}
              title={post.subject || post.title || post.text || t("Story", "Příběh")}
              detail={[destinationOf(post, channel), formatAgo(post.sentAt ?? post.at)].filter(Boolean).join(" · ")}
              trailing={isThere && <ExternalLink aria-hidden />}
              actions={
                needsText(post, channel) && <CopyButton text={post.text} label={t("Copy the text", "Kopírovat text")} />
              }
              onPress={isThere ? () => void openLink(url!).catch(report) : undefined}
            />
          );
        })}
      </div>
      {sent.length > count && (
        <Button size="small" tone="quiet" onPress={() => setCount(count + countStep)}>
          {t("Show older ones", "Ukázat starší")}
        </Button>
      )}
    </Section>
  );
}
