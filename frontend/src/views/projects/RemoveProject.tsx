import { useChannels } from "../../bridge/channels";
import { usePosts } from "../../bridge/posts";
import type { Project } from "../../bridge/records";
import { removeRecord, useWorkspace } from "../../bridge/workspace";
import { RemoveDialog } from "../../components/RemoveDialog";
import { counted, formatFutureTime, t } from "../../texts";

const none: never[] = [];

/** Returns a notice about approved posts of the project, which go out even if it is removed. */
function useApprovedPostsNotice({ id }: Project): string {
  const posts = usePosts(({ posts = none }) => posts);
  const channels = useChannels();
  const coming = posts.flatMap((post) => {
    const channel = channels.find((one) => one.id === post.channelId);
    const belongs = post.projectId === id || channel?.projectId === id;
    return post.status === "approved" && channel && belongs
      ? [`${channel.name}, ${formatFutureTime(new Date(post.at * 1000))}`]
      : [];
  });
  if (coming.length === 0) return "";
  const lead = counted(
    coming.length,
    ["{0} approved post still goes out:", "{0} approved posts still go out:"],
    [
      "{0} schválený příspěvek ještě vyjde:",
      "{0} schválené příspěvky ještě vyjdou:",
      "{0} schválených příspěvků ještě vyjde:",
    ],
  );
  return ` ${lead} ${coming.join("; ")}.`;
}

export function RemoveProject({ project, onClose }: { project: Project; onClose: () => void }) {
  const hasMedia = useWorkspace((workspace) => workspace.hasMedia);
  const lead = hasMedia
    ? t(
        "Its chats and the files in its folder are kept. Its photos and videos in Promotion are removed, too.",
        "Jeho chaty a soubory ve složce zůstanou. Fotky a videa, které má v Propagaci, se odeberou s ním.",
      )
    : t("Its chats and the files in its folder are kept.", "Jeho chaty a soubory ve složce zůstanou.");
  return (
    <RemoveDialog
      name={project.name}
      lead={lead + useApprovedPostsNotice(project)}
      onRemove={() => removeRecord("projects", project.id)}
      onClose={onClose}
    />
  );
}
