import { Check, ExternalLink } from "lucide-react";
import { useId, useRef, useState } from "react";
import { type Channel, subredditOf, isPublishedManually, useServiceAccounts } from "../../bridge/channels";
import { networkNames } from "../../bridge/networkNames";
import { openLink } from "../../bridge/openLink";
import { type Post, type SimilarPost, changePost, usePosts } from "../../bridge/posts";
import { linkTo } from "../../frame/route";
import { useClickGuard } from "../../components/QuestionCard";
import { Button } from "../../components/Button";
import { TextField } from "../../components/Field";
import { Menu } from "../../components/Menu";
import { NetworkIcon } from "../../components/NetworkIcon";
import { TextWithPageLinks } from "../../components/TextWithPageLinks";
import { moveFocusTo } from "../../components/focus";
import { similarPostQuestion } from "../../components/publishTime";
import { report } from "../../components/Toast";
import { toAnnouncement } from "../../components/Announcer";
import { formatFutureTime, formatDateTime, t } from "../../texts";
import { explain } from "../../texts/problems";
import { PostPreview, postMedia } from "./PostPreview";
import { approve, reject } from "./approval";
import { blockerOf } from "./blocker";
import { findPostWarning, findPostProblem, rulesOf } from "./rules";
import css from "./posts.module.css";
import { publishTimeOf } from "./week";

const capitalize = (text: string) => text.charAt(0).toLocaleUpperCase() + text.slice(1);

/** The time at which a post goes out. Pressing it offers later ones. */
function Time({ post, channel, onOther }: { post: Post; channel?: Channel; onOther: () => void }) {
  if (post.status === "failed") return <strong>{capitalize(formatFutureTime(new Date(post.at * 1000)))}</strong>;
  const time = publishTimeOf(post, channel);
  const later = (days: number) => () => {
    const moved = new Date(time);
    moved.setDate(moved.getDate() + days);
    return changePost({ id: post.id, at: Math.floor(moved.getTime() / 1000), exact: true });
  };
  return (
    <Menu
      items={[
        { label: t("A day later", "O den později"), onChoose: later(1) },
        { label: t("A week later", "O týden později"), onChoose: later(7) },
        { label: t("Another time…", "Jindy…"), onChoose: onOther },
      ]}
    >
      <Button tone="quiet" size="small">
        {time.getTime() <= Date.now()
          ? t("As soon as you approve", "Hned po schválení")
          : capitalize(formatFutureTime(time))}
      </Button>
    </Menu>
  );
}

/** Returns the URL of Reddit's form, filled in with the post. */
const redditFormUrl = ({ title = "", text }: Post, { credentials }: Channel) =>
  `https://www.reddit.com/r/${encodeURIComponent(subredditOf(credentials))}/submit/?${new URLSearchParams({ type: "TEXT", title, text })}`;

/** Ids of the posts whose form was opened in the browser. Their cards then ask for the URL of the published post. */
const openedForms = new Set<string>();

interface PostActionsProps {
  post: Post;
  channel?: Channel;
  hasProblem: boolean;
  /** Id of the text that says which post it is. Screen readers read it with each answer. */
  labelId: string;
  /** Shows an error on the card. Moves the focus to the next card once the post is gone. */
  runAction: (work: () => Promise<unknown>) => () => Promise<void>;
  onChange: () => void;
}

function PostActions({ post, channel, hasProblem, labelId, runAction, onChange }: PostActionsProps) {
  const [isOpened, setOpened] = useState(openedForms.has(post.id));
  const [url, setUrl] = useState("");
  const markAsSent = runAction(() => changePost({ id: post.id, status: "sent", url: url.trim() }));
  const rejectButton = (
    <Button aria-describedby={labelId} size="small" tone="quiet" onPress={runAction(() => reject(post))}>
      {t("No", "Ne")}
    </Button>
  );
  if (!channel) return rejectButton;
  if (post.mayBeOut)
    return (
      <>
        <Button aria-describedby={labelId} size="small" onPress={markAsSent}>
          {t("It is there", "Je tam")}
        </Button>
        <Button aria-describedby={labelId} size="small" tone="quiet" onPress={runAction(() => approve(post, channel))}>
          {t("No, send it again", "Není, poslat znovu")}
        </Button>
        <Button aria-describedby={labelId} size="small" tone="quiet" onPress={runAction(() => reject(post))}>
          {t("No, discard it", "Není, zahodit ho")}
        </Button>
      </>
    );
  if (isPublishedManually(channel) && isOpened)
    return (
      <>
        <TextField
          label={t("Its address, once it is there", "Jeho adresa, až tam bude")}
          placeholder="https://"
          value={url}
          onChange={setUrl}
        />
        <Button aria-describedby={labelId} size="small" onPress={markAsSent}>
          {t("It is there", "Je tam")}
        </Button>
        {rejectButton}
      </>
    );
  const openForm = async () => {
    await openLink(redditFormUrl(post, channel));
    openedForms.add(post.id);
    setOpened(true);
  };
  return (
    <>
      {isPublishedManually(channel) ? (
        <Button aria-describedby={labelId} size="small" icon={ExternalLink} onPress={openForm}>
          {t("Open on {0}", "Otevřít na {0}", "Reddit")}
        </Button>
      ) : (
        <Button
          aria-describedby={labelId}
          size="small"
          icon={Check}
          disabled={hasProblem}
          onPress={runAction(() => approve(post, channel))}
        >
          {post.status === "failed" ? t("Send it again", "Poslat znovu") : t("Approve", "Schválit")}
        </Button>
      )}
      <Button aria-describedby={labelId} size="small" tone="quiet" onPress={onChange}>
        {t("Change", "Změnit")}
      </Button>
      {rejectButton}
    </>
  );
}

/** Scrolls to the card of a waiting post and focuses it. Returns false if it is not on the page. */
export function focusCard(id: string): boolean {
  const card = document.getElementById(id);
  card?.scrollIntoView({ block: "center", behavior: "smooth" });
  card?.focus({ preventScroll: true });
  return card !== null;
}

/** Notice of a similar post, with a link to it, so that the user can withdraw one of them. */
function SimilarPostNotice({
  similar,
  channel,
  onChange,
}: Pick<Props, "onChange"> & { similar: SimilarPost; channel: Channel }) {
  const other = usePosts(({ posts }) => posts?.find(({ id }) => id === similar.id));
  return (
    <p className={css.problem}>
      {similarPostQuestion(similar, publishTimeOf(similar, channel))}{" "}
      {other && !["sending", "sent"].includes(other.status) && (
        <a
          href={linkTo("promotion", "posts")}
          onClick={(event) => (event.preventDefault(), focusCard(other.id) || onChange(other.id))}
        >
          {t("Look at it", "Podívat se")}
        </a>
      )}
    </p>
  );
}

interface Props {
  post: Post;
  channel?: Channel;
  /** Why the post could not be approved together with others. */
  approvalProblem?: unknown;
  /** Opens the form of a post: this one, or a similar one. */
  onChange: (id: string) => void;
}

/** A post that waits for the user's approval. */
export function PostCard({ post, channel, approvalProblem, onChange }: Props) {
  const card = useRef<HTMLElement>(null);
  const answers = useRef<HTMLElement>(null);
  const clickGuard = useClickGuard(answers);
  const [problem, setProblem] = useState<unknown>();
  const blocker = blockerOf(channel, useServiceAccounts());
  const postProblem = channel && findPostProblem(post, channel);
  const postWarning = channel && findPostWarning(post, channel);
  const similar = channel && post.similar;
  const platform = channel?.platform ?? "";
  const home = rulesOf(platform).home;
  const labelId = useId();

  const runAction = (work: () => Promise<unknown>) => async () => {
    setProblem(undefined);
    const next = card.current?.nextElementSibling ?? card.current?.previousElementSibling;
    try {
      await work();
    } catch (failure) {
      return setProblem(failure);
    }
    moveFocusTo(next?.querySelector<HTMLElement>(":scope > footer button"), card.current);
  };
  const error = problem ?? approvalProblem ?? post.error;
  // Two separate messages: a note on the post's time doesn't tell why it can't be approved, and a refusal doesn't tell
  // that the sign-in has ended.
  const problems = [error && explain(error), postProblem ?? postWarning ?? blocker];
  return (
    <article
      ref={card}
      id={post.id}
      tabIndex={-1}
      className={css.post}
      data-wrong={Boolean(error || postProblem || postWarning || similar) || undefined}
      data-pictures={post.media.length > 0 || undefined}
      aria-label={[networkNames[platform], formatDateTime(post.at)].filter(Boolean).join(", ")}
    >
      <header>
        <NetworkIcon name={platform} />
        <div>
          <Time post={post} channel={channel} onOther={() => onChange(post.id)} />
          <small>
            {[channel?.name, post.placement === "story" && t("Story", "Příběh")].filter(Boolean).join(" · ")}
          </small>
        </div>
      </header>
      {problems.map(
        (problem, index) =>
          problem && (
            <p key={index} className={css.problem}>
              {problem === blocker ? (
                <a href={linkTo("promotion", "channels")}>{problem}</a>
              ) : (
                <TextWithPageLinks text={problem} />
              )}{" "}
              {post.mayBeOut && home && index === 0 && (
                <a href={home} onClick={(event) => (event.preventDefault(), void openLink(home).catch(report))}>
                  {t("Check whether it is there", "Podívat se, jestli tam je")}
                </a>
              )}
            </p>
          ),
      )}
      {similar && <SimilarPostNotice similar={similar} channel={channel} onChange={onChange} />}
      <span id={labelId} hidden>
        {[
          networkNames[platform],
          channel?.name,
          formatFutureTime(publishTimeOf(post, channel)),
          toAnnouncement(post.title || post.text),
        ]
          .filter(Boolean)
          .join(", ")}
      </span>
      <PostPreview post={post} platform={platform} media={postMedia(post)} />
      <footer ref={answers} {...clickGuard}>
        <PostActions
          post={post}
          channel={channel}
          hasProblem={Boolean(postProblem)}
          labelId={labelId}
          runAction={runAction}
          onChange={() => onChange(post.id)}
        />
      </footer>
    </article>
  );
}
