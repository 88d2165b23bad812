import { type Channel, isAccount } from "../../bridge/channels";
import { type Post, type PostChange, changePost, sendDuePosts } from "../../bridge/posts";
import { workspace } from "../../bridge/workspace";
import { notify } from "../../parts/Toast";
import { counted, formatComing, t } from "../../texts";
import { obstacleOf, waitsForNetwork } from "./obstacle";
import { timeOf } from "./week";

/** Returns the post as the user saw it. Sent with the approval, so that later changes are not approved. */
const seen = ({ id, text, title, subject, to, at, exact, mediaState }: Post): PostChange => ({
  id,
  text,
  title,
  subject,
  to,
  at,
  mediaState,
  ...(exact !== undefined && { exact }),
});

const bringBack = (posts: readonly Post[]) => ({
  label: t("Undo", "Vrátit zpět"),
  run: () => Promise.all(posts.map(({ id }) => changePost({ id, status: "draft" }))),
});

export async function approve(post: Post, channel: Channel): Promise<void> {
  const approved = await changePost({ ...seen(post), status: "approved" });
  void sendDuePosts();
  const time = timeOf(approved, channel);
  const obstacle = obstacleOf(channel, workspace.get().settings.filter(isAccount));
  if (!obstacle && waitsForNetwork(time))
    return notify(
      t("It goes out once this computer is online", "Vyjde, jakmile bude počítač online"),
      bringBack([post]),
    );
  if (!obstacle && time.getTime() <= Date.now()) return notify(t("Being sent now", "Právě se odesílá"));
  notify(
    obstacle ??
      t(
        "Goes out: {0}. Tavrel has to be open then.",
        "Vyjde: {0}. Tavrel musí být v tu chvíli otevřený.",
        formatComing(time),
      ),
    bringBack([post]),
  );
}

/** Approves the posts. Returns the errors of those that could not be approved, by their ids. */
export async function approveAll(all: readonly { post: Post; channel: Channel }[]): Promise<Record<string, unknown>> {
  const problems: Record<string, unknown> = {};
  for (const { post } of all)
    await changePost({ ...seen(post), status: "approved" }).catch((problem) => (problems[post.id] = problem));
  void sendDuePosts();
  const approved = all.filter(({ post }) => !(post.id in problems));
  const later = approved.filter(({ post, channel }) => timeOf(post, channel).getTime() > Date.now());
  if (approved.length > 0)
    notify(
      counted(
        approved.length,
        ["{0} post is approved", "{0} posts are approved"],
        ["{0} příspěvek je schválený", "{0} příspěvky jsou schválené", "{0} příspěvků je schválených"],
      ),
      later.length > 0 ? bringBack(later.map(({ post }) => post)) : undefined,
    );
  return problems;
}

export async function refuse(post: Post): Promise<void> {
  await changePost({ id: post.id, status: "rejected" });
  notify(t("The post won't go out", "Příspěvek nevyjde"), bringBack([post]));
}
