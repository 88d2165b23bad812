import { Check, MessageCircleQuestion } from "lucide-react";
import { useState } from "react";
import { type Channel, isPublishedManually } from "../../bridge/channels";
import { useUnsaved } from "../../bridge/drafts";
import { networkNames } from "../../bridge/networkNames";
import { type Post, type PostChange, changePost, sendDuePosts, usePosts } from "../../bridge/posts";
import { useWorkspace } from "../../bridge/workspace";
import { clockOf, isTime, today } from "../../texts/days";
import { prepareMessage } from "../../frame/newMessage";
import { Button } from "../../components/Button";
import { Dialog } from "../../components/Dialog";
import { TextArea, TextField, TimeField } from "../../components/Field";
import { Select } from "../../components/Menu";
import { NetworkIcon } from "../../components/NetworkIcon";
import { Problem } from "../../components/Page";
import { useAttempt } from "../../components/useAttempt";
import { discardUnsaved } from "../../components/discardUnsaved";
import { formatFutureTime, formatDay, t } from "../../texts";
import { type LibraryCopy, addFile, setPostMedia, useLibrary } from "../library/media";
import { ensureProject } from "../library/project";
import { Pictures } from "./Pictures";
import { type PostMedium, PostPreview, postMedia } from "./PostPreview";
import { reject } from "./approval";
import css from "./posts.module.css";
import { splitAtMore, findPostWarning, findPostProblem, rulesOf } from "./rules";
import { publishTimeOf } from "./week";

/** Returns the next two weeks as options, and the chosen day if it is another. */
function dayOptions(chosen: string) {
  const now = new Date();
  const offered = Array.from({ length: 14 }, (_, index) =>
    today(new Date(now.getFullYear(), now.getMonth(), now.getDate() + index)),
  );
  return [...new Set([...offered, chosen])].sort().map((value) => ({ value, label: formatDay(value) }));
}

/** Replaces the pictures and videos of a post. Those from outside of the library are added to it first. */
async function replaceMedia(post: Post, media: readonly PostMedium[], copies: readonly LibraryCopy[], project: string) {
  const ids: string[] = [];
  for (const { key } of media) {
    const copy =
      copies.find(({ id, path }) => id === key || path === key) ??
      (await addFile(await ensureProject(project), key))[0]!;
    ids.push(copy.id);
  }
  await setPostMedia(post, ids);
}

type PostTexts = Record<"text" | "title" | "subject" | "to", string>;

const textsOf = ({ text, title = "", subject = "", to = "" }: Post): PostTexts => ({ text, title, subject, to });

interface Props {
  post: Post;
  channel: Channel;
  onOpen: () => void;
  onClose: () => void;
}

/** Form for changing a post, with a preview of how it will look. */
function PostForm({ post, channel, onOpen, onClose }: Props) {
  const writer = useWorkspace(({ agents }) => agents.find(({ id }) => id === post.agentId));
  const [planned] = useState(() => publishTimeOf(post, channel));
  const draftKey = `posts/${post.id}`;
  const [stored] = useState(() => postMedia(post));
  const first = { ...textsOf(post), day: today(planned), clock: clockOf(planned), media: stored };
  const { draft: written, change, discard } = useUnsaved(draftKey, first);
  const { text, title, subject, to, day, clock, media } = written;
  // The project in which it was written may be deleted.
  const project = useWorkspace(
    ({ projects }) =>
      [post.projectId, channel.projectId].find((wanted) => projects.some(({ id }) => id === wanted)) ??
      projects[0]?.id ??
      "",
  );
  const library = useLibrary(project);
  const { busy, problem, attempt } = useAttempt();

  const isApproved = ["approved", "sending", "sent"].includes(post.status);
  // A post that the user sends by hand is approved on the network's page.
  const next = isPublishedManually(channel) ? "draft" : "approved";
  const hasOtherMedia = media.map(({ key }) => key).join() !== post.media.join();
  const hasOtherTime = day !== first.day || clock !== first.clock;
  const draft = { ...post, ...written, media: media.map(({ key, loadVideo }) => (loadVideo ? `${key}.mp4` : key)) };
  const postProblem = findPostProblem(draft, channel);
  const isReady = !postProblem && isTime(clock);

  const close = () => {
    discard();
    onClose();
  };
  const save = (status: PostChange["status"]) =>
    attempt(async () => {
      // The post becomes a draft first, so that it isn't sent while its pictures change.
      if (hasOtherMedia) {
        if (isApproved) await changePost({ id: post.id, status: "draft" });
        await replaceMedia(post, media, library.copies ?? [], project);
      }
      const at = Math.floor(new Date(`${day}T${clock}`).getTime() / 1000);
      await changePost({
        id: post.id,
        text,
        ...(title !== (post.title ?? "") && { title }),
        ...(subject !== (post.subject ?? "") && { subject }),
        ...(to !== (post.to ?? "") && { to }),
        ...(hasOtherTime ? { at, exact: true } : { at: post.at }),
        ...(!hasOtherMedia && { mediaState: post.mediaState }),
        status,
      });
      if (status === "approved") void sendDuePosts();
      close();
    });
  const withdrawAndRequestChange = () =>
    attempt(async () => {
      // Otherwise, it could go out in addition to the new version.
      await changePost({ id: post.id, status: "draft", rewritten: true });
      requestChange();
    });
  const requestChange = () =>
    prepareMessage(
      t(
        "Change this post for {0}, planned for {1}, and give it to me again:\n\n{2}\n\nWhat should be different: ",
        "Změň tento příspěvek pro {0}, plánovaný na {1}, a dej mi ho znovu:\n\n{2}\n\nCo má být jinak: ",
        channel.name,
        formatFutureTime(planned),
        text,
      ),
      writer?.id,
      project,
    );
  return (
    <Dialog
      wide
      title={t("Change this post", "Změnit příspěvek")}
      onClose={() => (discardUnsaved(draftKey, onOpen), onClose())}
      onSubmit={() => isReady && save(next)}
      footer={
        <>
          <Button onPress={close}>{t("Cancel", "Zrušit")}</Button>
          {isApproved && <Button onPress={() => reject(post).then(onClose)}>{t("Don't send it", "Neposílat")}</Button>}
          {!isApproved && next === "approved" && (
            <Button busy={busy} disabled={!isTime(clock)} onPress={() => save("draft")}>
              {t("Save", "Uložit")}
            </Button>
          )}
          <Button type="submit" tone="main" icon={Check} busy={busy} disabled={!isReady}>
            {isApproved || next === "draft" ? t("Save", "Uložit") : t("Save and approve", "Uložit a schválit")}
          </Button>
        </>
      }
    >
      <div className={css.change}>
        <div className={css.post} data-pictures={media.length > 0 || undefined}>
          <header>
            <NetworkIcon name={channel.platform} />
            <div>
              <strong>{channel.name}</strong>
              <small>{networkNames[channel.platform]}</small>
            </div>
          </header>
          <PostPreview post={draft} platform={channel.platform} media={media} />
        </div>
        <div className={css.fields}>
          {post.to && (
            <TextField type="email" label={t("Recipient", "Příjemce")} value={to} onChange={(to) => change({ to })} />
          )}
          {post.subject && (
            <TextField label={t("Subject", "Předmět")} value={subject} onChange={(subject) => change({ subject })} />
          )}
          {post.title && (
            <TextField
              label={t("Title", "Nadpis")}
              value={title}
              maxLength={300}
              onChange={(title) => change({ title })}
            />
          )}
          <TextArea
            data-first
            label={t("Text", "Text")}
            value={text}
            maxLength={5000}
            problem={postProblem}
            hint={
              findPostWarning(draft, channel) ??
              (post.placement === "story"
                ? t("A story shows no text.", "Příběh text neukazuje.")
                : splitAtMore(text, rulesOf(channel.platform).visible)[1] &&
                  t("The grey part is seen after “more”.", "Šedá část je vidět až po stisknutí „více“."))
            }
            onChange={(text) => change({ text })}
          />
          <Pictures library={library} project={project} media={media} onChange={(media) => change({ media })} />
          <div role="group" className={css.when} aria-label={t("When", "Kdy")}>
            <strong>{t("When", "Kdy")}</strong>
            <Select label={t("Day", "Den")} value={day} options={dayOptions(day)} onChange={(day) => change({ day })} />
            <TimeField hideLabel label={t("Time", "Čas")} value={clock} onChange={(clock) => change({ clock })} />
          </div>
          {writer && (
            <div>
              <Button size="small" icon={MessageCircleQuestion} onPress={withdrawAndRequestChange}>
                {t("Tell {0} what to change", "Říct, co má {0} změnit", writer.name)}
              </Button>
            </div>
          )}
          {problem !== undefined && <Problem problem={problem} />}
        </div>
      </div>
    </Dialog>
  );
}

/**
 * Returns a form for the posts of a list, and a function that opens it. The form belongs to the list, since the post
 * can leave the list meanwhile: it is sent, or approved on the phone.
 */
export function usePostForm(channelOf: (post: Post) => Channel | undefined) {
  const [id, change] = useState<string>();
  const post = usePosts(({ posts }) => posts?.find((post) => post.id === id));
  const channel = post && channelOf(post);
  const form = post && channel && (
    <PostForm key={id} post={post} channel={channel} onOpen={() => change(id)} onClose={() => change(undefined)} />
  );
  return { change, form };
}
