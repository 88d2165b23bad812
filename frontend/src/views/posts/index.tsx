import { Check, PenLine } from "lucide-react";
import { useState } from "react";
import { type Channel, isSentByHand, setWriter } from "../../bridge/channels";
import { type Post, isWaiting, loadPosts, usePosts } from "../../bridge/posts";
import { go } from "../../frame/place";
import { useNewMessage } from "../../frame/newMessage";
import { Button } from "../../parts/Button";
import { Empty } from "../../parts/Empty";
import { Page, Problem } from "../../parts/Page";
import { Working } from "../../parts/Progress";
import { counted, formatComing, t, useMinute } from "../../texts";
import { Hire } from "../gallery/Hire";
import { Card } from "./Card";
import { Change } from "./Change";
import { Week } from "./Week";
import { WentOut } from "./WentOut";
import { approveAll } from "./answers";
import css from "./posts.module.css";
import { faultOf } from "./rules";
import { useView } from "./useView";
import { timeOf } from "./week";

/** What could not be sent comes first, then what goes out soonest. */
const inOrder = (posts: readonly Post[]) =>
  posts.toSorted(
    (left, right) =>
      Number(right.status === "failed") - Number(left.status === "failed") ||
      left.at - right.at ||
      left.id.localeCompare(right.id),
  );

/** Nothing can be written yet: what is missing comes with one press. */
function Beginning({ channels }: { channels: readonly Channel[] }) {
  const hasChannel = channels.length > 0;
  return (
    <Empty
      title={t("Posts that write themselves", "Příspěvky, které se píšou samy")}
      action={
        !hasChannel && (
          <Button tone="main" onPress={() => go("promotion", "channels")}>
            {t("Connect a channel", "Připojit kanál")}
          </Button>
        )
      }
    >
      {t(
        "An agent writes your posts. You say yes, and they go out at their time.",
        "Příspěvky píše agent. Vy řeknete ano a ve svůj čas vyjdou.",
      )}{" "}
      {hasChannel ? (
        <Hire
          why={t("Nobody writes for your channels yet.", "Pro vaše kanály ještě nikdo nepíše.")}
          fitting={["Mila"]}
          onHired={async (id) => {
            for (const channel of channels) await setWriter(channel, id);
          }}
        />
      ) : (
        t("First choose where to.", "Nejdřív zvolte kam.")
      )}
    </Empty>
  );
}

/** What waits for the person's word, the week, and what went out. */
export default function Posts() {
  useMinute();
  const beginMessage = useNewMessage();
  const { posts: all, problem } = usePosts((state) => state);
  const { channels, channelOf, isShown, choice, writer, slots, projectId } = useView();
  const [problems, setProblems] = useState<Record<string, unknown>>({});
  const [changed, setChanged] = useState<string>();
  if (!all)
    return problem === undefined ? (
      <Working label={t("Looking for your posts…", "Hledají se vaše příspěvky…")} />
    ) : (
      <Page title={t("Posts", "Příspěvky")}>
        <Problem problem={problem} onRetry={loadPosts} />
      </Page>
    );
  const networks = channels.filter(({ platform }) => platform !== "email");
  if (all.length === 0 && !(networks.length > 0 && writer)) return <Beginning channels={networks} />;

  const posts = all.filter(isShown);
  const waiting = inOrder(posts.filter(isWaiting));
  const ready = waiting.filter((post) => {
    const channel = channelOf(post);
    return post.status === "draft" && channel && !isSentByHand(channel) && !faultOf(post, channel);
  });
  const next = posts
    .filter(({ status }) => status === "approved")
    .map((post) => timeOf(post, channelOf(post)))
    .sort((left, right) => left.getTime() - right.getTime())[0];
  const open = posts.find(({ id }) => id === changed);
  const channel = open && channelOf(open);

  return (
    <Page
      wide
      title={
        waiting.length === 0
          ? t("Nothing waits for you", "Nic na vás nečeká")
          : counted(
              waiting.length,
              ["{0} post waits for you", "{0} posts wait for you"],
              ["{0} příspěvek čeká na vás", "{0} příspěvky čekají na vás", "{0} příspěvků čeká na vás"],
            )
      }
      lead={
        waiting.length > 0
          ? t("Each goes out at its time once you approve it.", "Každý vyjde ve svůj čas, jakmile ho schválíte.")
          : next && t("The next post goes out: {0}", "Příští příspěvek vyjde: {0}", formatComing(next))
      }
      actions={
        <>
          {choice}
          {writer && (
            <Button
              icon={PenLine}
              tone={ready.length > 0 ? "normal" : "main"}
              onPress={() =>
                beginMessage(
                  t("Write our posts for the next week.", "Napiš naše příspěvky na příští týden."),
                  writer.id,
                  projectId,
                )
              }
            >
              {t("Ask {0} for posts", "Příspěvky napíše {0}", writer.name)}
            </Button>
          )}
          {ready.length > 1 && (
            <Button tone="main" icon={Check} onPress={async () => setProblems(await approveAll(ready))}>
              {t("Approve all {0}", "Schválit všechny: {0}", ready.length)}
            </Button>
          )}
        </>
      }
    >
      {problem !== undefined && <Problem problem={problem} onRetry={loadPosts} />}
      {waiting.length > 0 && (
        <div className={css.posts}>
          {waiting.map((post) => (
            <Card
              key={post.id}
              post={post}
              channel={channelOf(post)}
              problem={problems[post.id]}
              onProblem={(problem) => setProblems((others) => ({ ...others, [post.id]: problem }))}
              onChange={() => setChanged(post.id)}
            />
          ))}
        </div>
      )}
      <Week
        posts={posts}
        channelOf={channelOf}
        slots={slots}
        writer={writer}
        projectId={projectId}
        onOpen={({ id }) => setChanged(id)}
      />
      <WentOut posts={posts} channelOf={channelOf} writer={writer} projectId={projectId} />
      {open && channel && (
        <Change key={open.id} post={open} channel={channel} writer={writer} onClose={() => setChanged(undefined)} />
      )}
    </Page>
  );
}
