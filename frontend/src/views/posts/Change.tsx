import { Check, MessageCircleQuestion } from "lucide-react";
import { useState } from "react";
import { type Channel, isSentByHand } from "../../bridge/channels";
import { useUnsaved } from "../../bridge/drafts";
import { networkNames } from "../../bridge/networkNames";
import { type Post, type PostChange, changePost, sendDuePosts, usePosts } from "../../bridge/posts";
import { useWorkspace } from "../../bridge/workspace";
import { clockOf, isTime, today } from "../../texts/days";
import { beginMessage } from "../../frame/newMessage";
import { Button } from "../../parts/Button";
import { Dialog } from "../../parts/Dialog";
import { TextArea, TextField, TimeField } from "../../parts/Field";
import { Select } from "../../parts/Menu";
import { NetworkSign } from "../../parts/NetworkSign";
import { Problem } from "../../parts/Page";
import { useAttempt } from "../../parts/useAttempt";
import { giveUp } from "../../parts/giveUp";
import { formatComing, formatDay, t } from "../../texts";
import { type Copy, addFile, putIntoPost, useLibrary } from "../library/media";
import { projectFor } from "../library/project";
import { Pictures } from "./Pictures";
import { type Medium, Shown, mediaOf } from "./Shown";
import { refuse } from "./answers";
import css from "./posts.module.css";
import { cutText, doubtOf, faultOf, rulesOf } from "./rules";
import { timeOf } from "./week";

/** Returns the next two weeks as options, and the chosen day if it is another. */
function days(chosen: string) {
  const now = new Date();
  const offered = Array.from({ length: 14 }, (_, index) =>
    today(new Date(now.getFullYear(), now.getMonth(), now.getDate() + index)),
  );
  return [...new Set([...offered, chosen])].sort().map((value) => ({ value, label: formatDay(value) }));
}

/** Replaces the pictures and videos of a post. Those from outside of the library are added to it first. */
async function putInto(post: Post, media: readonly Medium[], copies: readonly Copy[], project: string) {
  const ids: string[] = [];
  for (const { key } of media) {
    const copy =
      copies.find(({ id, path }) => id === key || path === key) ?? (await addFile(await projectFor(project), key))[0]!;
    ids.push(copy.id);
  }
  await putIntoPost(post, ids);
}

type Written = Record<"text" | "title" | "subject" | "to", string>;

const writtenIn = ({ text, title = "", subject = "", to = "" }: Post): Written => ({ text, title, subject, to });

interface Props {
  post: Post;
  channel: Channel;
  onOpen: () => void;
  onClose: () => void;
}

/** Form for changing a post, with a preview of how it will look. */
function Change({ post, channel, onOpen, onClose }: Props) {
  const writer = useWorkspace(({ agents }) => agents.find(({ id }) => id === post.agentId));
  const [planned] = useState(() => timeOf(post, channel));
  const place = `posts/${post.id}`;
  const [stored] = useState(() => mediaOf(post));
  const first = { ...writtenIn(post), day: today(planned), clock: clockOf(planned), media: stored };
  const { draft: written, change, forget } = useUnsaved(place, first);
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
  const next = isSentByHand(channel) ? "draft" : "approved";
  const hasOtherMedia = media.map(({ key }) => key).join() !== post.media.join();
  const hasOtherTime = day !== first.day || clock !== first.clock;
  const draft = { ...post, ...written, media: media.map(({ key, film }) => (film ? `${key}.mp4` : key)) };
  const fault = faultOf(draft, channel);
  const isReady = !fault && isTime(clock);

  const leave = () => {
    forget();
    onClose();
  };
  const save = (status: PostChange["status"]) =>
    attempt(async () => {
      // The post becomes a draft first, so that it isn't sent while its pictures change.
      if (hasOtherMedia) {
        if (isApproved) await changePost({ id: post.id, status: "draft" });
        await putInto(post, media, library.copies ?? [], project);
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
      leave();
    });
  const askForAnother = () =>
    attempt(async () => {
      // Otherwise, it could go out in addition to the new version.
      await changePost({ id: post.id, status: "draft", rewritten: true });
      tell();
    });
  const tell = () =>
    beginMessage(
      t(
        "Change this post for {0}, planned for {1}, and give it to me again:\n\n{2}\n\nWhat should be different: ",
        "Změň tento příspěvek pro {0}, plánovaný na {1}, a dej mi ho znovu:\n\n{2}\n\nCo má být jinak: ",
        channel.name,
        formatComing(planned),
        text,
      ),
      writer?.id,
      project,
    );
  return (
    <Dialog
      wide
      title={t("Change this post", "Změnit příspěvek")}
      onClose={() => (giveUp(place, onOpen), onClose())}
      onSubmit={() => isReady && save(next)}
      footer={
        <>
          <Button onPress={leave}>{t("Cancel", "Zrušit")}</Button>
          {isApproved && <Button onPress={() => refuse(post).then(onClose)}>{t("Don't send it", "Neposílat")}</Button>}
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
            <NetworkSign name={channel.platform} />
            <div>
              <strong>{channel.name}</strong>
              <small>{networkNames[channel.platform]}</small>
            </div>
          </header>
          <Shown post={draft} platform={channel.platform} media={media} />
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
            problem={fault}
            hint={
              doubtOf(draft, channel) ??
              (post.placement === "story"
                ? t("A story shows no text.", "Příběh text neukazuje.")
                : cutText(text, rulesOf(channel.platform).visible)[1] &&
                  t("The grey part is seen after “more”.", "Šedá část je vidět až po stisknutí „více“."))
            }
            onChange={(text) => change({ text })}
          />
          <Pictures library={library} project={project} media={media} onChange={(media) => change({ media })} />
          <div role="group" className={css.when} aria-label={t("When", "Kdy")}>
            <strong>{t("When", "Kdy")}</strong>
            <Select label={t("Day", "Den")} value={day} options={days(day)} onChange={(day) => change({ day })} />
            <TimeField quiet label={t("Time", "Čas")} value={clock} onChange={(clock) => change({ clock })} />
          </div>
          {writer && (
            <div>
              <Button size="small" icon={MessageCircleQuestion} onPress={askForAnother}>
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
export function useChanging(channelOf: (post: Post) => Channel | undefined) {
  const [id, change] = useState<string>();
  const post = usePosts(({ posts }) => posts?.find((post) => post.id === id));
  const channel = post && channelOf(post);
  const form = post && channel && (
    <Change key={id} post={post} channel={channel} onOpen={() => change(id)} onClose={() => change(undefined)} />
  );
  return { change, form };
}
