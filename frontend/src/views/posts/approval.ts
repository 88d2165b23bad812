import { type Channel, isServiceAccount } from "../../bridge/channels";
import { type Post, type PostChange, changePost, sendDuePosts } from "../../bridge/posts";
import { workspace } from "../../bridge/workspace";
import { notify } from "../../components/Toast";
import { counted, formatFutureTime, t } from "../../texts";
import { blockerOf, waitsForNetwork } from "./blocker";
import { publishTimeOf } from "./week";

/** Returns the post as the user saw it. Sent with the approval, so that later changes are not approved. */
const seenVersion = ({ id, text, title, subject, to, at, exact, mediaState }: Post): PostChange => ({
  id,
  text,
  title,
  subject,
  to,
  at,
  mediaState,
  ...(exact !== undefined && { exact }),
});

const undoAction = (posts: readonly Post[]) => ({
  label: t("Undo", "Vrátit zpět"),
  run: () => Promise.all(posts.map(({ id }) => changePost({ id, status: "draft" }))),
});

export async function approve(post: Post, channel: Channel): Promise<void> {
  const approved = await changePost({ ...seenVersion(post), status: "approved" });
  void sendDuePosts();
  const time = publishTimeOf(approved, channel);
  const blocker = blockerOf(channel, workspace.get().settings.filter(isServiceAccount));
  if (!blocker && waitsForNetwork(time))
    return notify(
      t("It goes out once this computer is online", "Vyjde, jakmile bude počítač online"),
      undoAction([post]),
    );
  if (!blocker && time.getTime() <= Date.now()) return notify(t("Being sent now", "Právě se odesílá"));
  notify(
    blocker ??
      t(
        "Goes out: {0}. Tavrel has to be open then.",
        "Vyjde: {0}. Tavrel musí být v tu chvíli otevřený.",
        formatFutureTime(time),
      ),
    undoAction([post]),
  );
}

/** Approves the posts. Returns the errors of those that could not be approved, by their ids. */
export async function approveAll(all: readonly { post: Post; channel: Channel }[]): Promise<Record<string, unknown>> {
  const problems: Record<string, unknown> = {};
  for (const { post } of all)
    await changePost({ ...seenVersion(post), status: "approved" }).catch((problem) => (problems[post.id] = problem));
  void sendDuePosts();
  const approved = all.filter(({ post }) => !(post.id in problems));
  const later = approved.filter(({ post, channel }) => publishTimeOf(post, channel).getTime() > Date.now());
  if (approved.length > 0)
    notify(
      counted(
        approved.length,
        ["{0} post is approved", "{0} posts are approved"],
        ["{0} příspěvek je schválený", "{0} příspěvky jsou schválené", "{0} příspěvků je schválených"],
      ),
      later.length > 0 ? undoAction(later.map(({ post }) => post)) : undefined,
    );
  return problems;
}

export async function reject(post: Post): Promise<void> {
  await changePost({ id: post.id, status: "rejected" });
  notify(t("The post won't go out", "Příspěvek nevyjde"), undoAction([post]));
}
