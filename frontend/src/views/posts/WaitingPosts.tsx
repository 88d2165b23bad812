import { Check } from "lucide-react";
import { type ReactNode, useEffect, useState } from "react";
import { isChannel, isPublishedManually, useChannels, writesFor } from "../../bridge/channels";
import { type Post, isWaiting, maxPosts, usePosts } from "../../bridge/posts";
import type { Task } from "../../bridge/records";
import { useWholeRun } from "../../bridge/wholeRuns";
import { useWorkspace } from "../../bridge/workspace";
import { prepareMessage } from "../../frame/newMessage";
import { linkTo } from "../../frame/route";
import { Posts } from "../../components/AnswerBlocks";
import { ClickGuard } from "../../components/QuestionCard";
import { Button } from "../../components/Button";
import { counted, formatFutureTime, t } from "../../texts";
import { PostCard } from "./PostCard";
import { usePostForm } from "./PostForm";
import { approveAll } from "./approval";
import css from "./posts.module.css";
import { findPostWarning, findPostProblem } from "./rules";
import { publishTimeOf } from "./week";

/** Sorts failed posts first, then by time. Those of one answer keep the order in which they were written. */
const sortForApproval = (posts: readonly Post[]) =>
  posts.toSorted(
    (left, right) =>
      Number(right.status === "failed") - Number(left.status === "failed") ||
      left.at - right.at ||
      left.createdAt - right.createdAt,
  );

/** Returns a card for each of the posts that wait for approval, and a button that approves all of them. */
export function useWaitingCards(posts: readonly Post[]) {
  const channels = useChannels();
  const [problems, setProblems] = useState<Record<string, unknown>>({});
  const channelOf = (post: Post) => channels.find(({ id }) => id === post.channelId);
  const { change, form } = usePostForm(channelOf);
  const waiting = sortForApproval(posts.filter((post) => isWaiting(post, channelOf(post))));
  const ready = waiting.flatMap((post) => {
    const channel = channelOf(post);
    const isReady =
      post.status === "draft" &&
      !post.mayBeOut &&
      !post.similar &&
      !post.error &&
      channel &&
      !isPublishedManually(channel) &&
      !findPostProblem(post, channel) &&
      !findPostWarning(post, channel);
    return isReady ? [{ post, channel }] : [];
  });
  const [next] = posts
    .filter((post) => post.status === "approved" && channelOf(post)?.enabled && !channelOf(post)?.signedOut)
    .map((post) => publishTimeOf(post, channelOf(post)))
    .sort((left, right) => left.getTime() - right.getTime());
  return {
    count: waiting.length,
    ready: ready.length,
    words: counted(
      waiting.length,
      ["{0} post is waiting for you", "{0} posts are waiting for you"],
      ["{0} příspěvek čeká na vás", "{0} příspěvky čekají na vás", "{0} příspěvků čeká na vás"],
    ),
    next: next && t("The next post goes out: {0}", "Příští příspěvek vyjde: {0}", formatFutureTime(next)),
    approveAllButton: ready.length > 1 && (
      <ClickGuard>
        <Button tone="main" icon={Check} onPress={async () => setProblems(await approveAll(ready))}>
          {t("Approve all {0}", "Schválit všechny: {0}", ready.length)}
        </Button>
      </ClickGuard>
    ),
    cards: (
      <>
        {waiting.length > 0 && (
          <div className={css.posts}>
            {waiting.map((post) => (
              <PostCard
                key={post.id}
                post={post}
                channel={channelOf(post)}
                approvalProblem={problems[post.id]}
                onChange={change}
              />
            ))}
          </div>
        )}
        {form}
      </>
    ),
  };
}

const none: Post[] = [];
const loadingTime = 1500;

/** Posts for which there is no channel. They can still be read and copied. */
function PostsWithoutChannel({ run, children }: { run: Task; children?: ReactNode }) {
  const { postsLost: posts = [] } = useWholeRun(run);
  return (
    <section className={css.written}>
      <header>
        <strong>{t("These posts didn't reach any channel.", "Tyto příspěvky se k žádnému kanálu nedostaly.")}</strong>
        {children}
      </header>
      {posts.length > 0 && <Posts posts={posts} />}
    </section>
  );
}

/**
 * Notice that an answer should have contained posts but has none, for example because its chat belongs to another
 * project than the channel.
 */
function MissingPosts({ run }: { run: Task }) {
  const { agentId, prompt, chatPrompt } = run;
  const [isLoaded, setLoaded] = useState(false); // the posts may still be loading
  const agent = useWorkspace(({ agents }) => agents.find(({ id }) => id === agentId));
  const projectId = useWorkspace(
    ({ settings }) =>
      settings.filter(isChannel).find((channel) => channel.projectId && agent && writesFor(agent, [channel]))
        ?.projectId,
  );
  useEffect(() => {
    const timer = setTimeout(setLoaded, loadingTime, true);
    return () => clearTimeout(timer);
  }, []);
  if (!isLoaded || !agent) return null;
  return (
    <PostsWithoutChannel run={run}>
      <Button size="small" onPress={() => prepareMessage(chatPrompt ?? prompt, agentId, projectId)}>
        {t("Ask in a new chat", "Požádat v novém chatu")}
      </Button>
    </PostsWithoutChannel>
  );
}

/** The posts that an agent has written in an answer. */
export function WrittenPosts({ run }: { run: Task }) {
  const posts = usePosts(({ posts }) => posts?.filter(({ taskId }) => taskId === run.id));
  const isWhole = usePosts(({ posts = none }) => posts.length < maxPosts);
  const { count, words, next, approveAllButton, cards } = useWaitingCards(posts ?? none);
  const withoutChannel = run.postsLost && <PostsWithoutChannel run={run} />;
  if (posts?.length === 0 && run.postsKnown)
    return (
      <>
        <section className={css.written}>
          <header>
            <span>{t("You have these posts already.", "Tyto příspěvky už máte.")}</span>
            <a href={linkTo("promotion", "posts")}>{t("See all posts", "Všechny příspěvky")}</a>
          </header>
        </section>
        {withoutChannel}
      </>
    );
  if (posts?.length === 0 && run.postsTaken && isWhole) return <MissingPosts run={run} />;
  if (!posts?.length) return null;
  return (
    <>
      <section className={css.written}>
        <header>
          {count > 0 ? <strong>{words}</strong> : next && <span>{next}</span>}
          <a href={linkTo("promotion", "posts")}>{t("See all posts", "Všechny příspěvky")}</a>
          {approveAllButton}
        </header>
        {cards}
      </section>
      {withoutChannel}
    </>
  );
}
