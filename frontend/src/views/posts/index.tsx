import { PenLine } from "lucide-react";
import { useEffect } from "react";
import { type Channel, setWriter } from "../../bridge/channels";
import { type Post, loadPosts, sendDuePosts, usePosts } from "../../bridge/posts";
import { navigate } from "../../frame/route";
import { useWorkspace } from "../../bridge/workspace";
import { prepareMessage } from "../../frame/newMessage";
import { Button } from "../../components/Button";
import { EmptyState } from "../../components/EmptyState";
import { Select } from "../../components/Menu";
import { Page, Problem } from "../../components/Page";
import { BusyIndicator } from "../../components/Progress";
import { agentOption } from "../../components/options";
import { t, useMinuteTick } from "../../texts";
import { Hire } from "../gallery/Hire";
import { useWaitingCards } from "./WaitingPosts";
import { Week } from "./Week";
import { PublishedPosts } from "./PublishedPosts";
import css from "./posts.module.css";
import { usePostsView } from "./usePostsView";

const ConnectChannel = () => (
  <Button tone="main" onPress={() => navigate("promotion", "channels")}>
    {t("Connect a channel", "Připojit kanál")}
  </Button>
);

/** Offers to hire an agent for channels that have no writer, or to choose one. */
function ChooseWriter({ channels }: { channels: readonly Channel[] }) {
  const agents = useWorkspace(({ agents }) => agents);
  const assignChannels = async (id: string) => {
    for (const channel of channels) await setWriter(channel, id);
  };
  return (
    <>
      <Hire
        reason={t("Nobody writes for your channels yet.", "Pro vaše kanály ještě nikdo nepíše.")}
        suitable={["Mila"]}
        onHired={assignChannels}
      />
      {agents.length > 0 && (
        <Select
          showLabel
          label={t("Posts are written by", "Příspěvky píše")}
          value=""
          options={agents.map(agentOption)}
          onChange={assignChannels}
        />
      )}
    </>
  );
}

/** Shown while a channel or a writer is missing, with a button that adds it. */
function MissingSetup({ channels }: { channels: readonly Channel[] }) {
  const hasChannel = channels.length > 0;
  return (
    <EmptyState
      title={t("Posts that write themselves", "Příspěvky, které se píšou samy")}
      action={hasChannel ? <ChooseWriter channels={channels} /> : <ConnectChannel />}
    >
      {t(
        "An agent writes your posts. You approve them, and they go out on time.",
        "Příspěvky píše agent. Vy je schválíte a vyjdou ve svůj čas.",
      )}{" "}
      {!hasChannel && t("Start by choosing where.", "Nejdřív zvolte kam.")}
    </EmptyState>
  );
}

const none: Post[] = [];

/** The posts that wait for approval, the coming week, and what was published. */
export default function Posts() {
  useMinuteTick();
  const { posts: all, problem } = usePosts((state) => state);
  useEffect(() => void sendDuePosts(), []); // also reports posts whose sending was interrupted
  const { channels, channelOf, isShown, projectSelect, writer, slots, projectId } = usePostsView();
  const posts = (all ?? none).filter(isShown);
  const { count, ready, words, next, approveAllButton, cards } = useWaitingCards(posts);
  if (!all)
    return problem === undefined ? (
      <BusyIndicator label={t("Looking for your posts…", "Hledají se vaše příspěvky…")} />
    ) : (
      <Page title={t("Posts", "Příspěvky")}>
        <Problem problem={problem} onRetry={loadPosts} />
      </Page>
    );
  if (all.length === 0 && !writer) return <MissingSetup channels={channels} />;

  return (
    <Page
      wide
      title={count > 0 ? words : t("Nothing is waiting for you", "Nic na vás nečeká")}
      lead={
        count > 0
          ? t(
              "Each one goes out at its planned time once you approve it.",
              "Každý vyjde ve svůj čas, jakmile ho schválíte.",
            )
          : next
      }
      actions={
        <>
          {projectSelect}
          {channels.length === 0 && <ConnectChannel />}
          {writer && (
            <Button
              icon={PenLine}
              tone={ready > 1 ? "normal" : "main"}
              onPress={() =>
                prepareMessage(
                  t("Write our posts for the next week.", "Napiš naše příspěvky na příští týden."),
                  writer.id,
                  projectId,
                )
              }
            >
              {t("Ask {0} for posts", "Příspěvky napíše {0}", writer.name)}
            </Button>
          )}
          {approveAllButton}
        </>
      }
    >
      {problem !== undefined && <Problem problem={problem} onRetry={loadPosts} />}
      {cards}
      {!writer && channels.length > 0 && (
        <div className={css.writer}>
          <ChooseWriter channels={channels} />
        </div>
      )}
      <Week posts={posts} channelOf={channelOf} slots={slots} writer={writer} projectId={projectId} />
      <PublishedPosts posts={posts} channelOf={channelOf} writer={writer} projectId={projectId} />
    </Page>
  );
}
