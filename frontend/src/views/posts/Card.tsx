import { Check, ExternalLink } from "lucide-react";
import { useId, useRef, useState } from "react";
import { type Channel, communityOf, isSentByHand, useAccounts } from "../../bridge/channels";
import { networkNames } from "../../bridge/networkNames";
import { openLink } from "../../bridge/links";
import { type Post, type Similar, changePost, usePosts } from "../../bridge/posts";
import { address } from "../../frame/place";
import { useSettled } from "../../parts/Asking";
import { Button } from "../../parts/Button";
import { TextField } from "../../parts/Field";
import { Menu } from "../../parts/Menu";
import { NetworkSign } from "../../parts/NetworkSign";
import { Ways } from "../../parts/Ways";
import { goOnAt } from "../../parts/focus";
import { askForBoth } from "../../parts/sending";
import { report } from "../../parts/Toast";
import { shortly } from "../../parts/Told";
import { formatComing, formatMoment, t } from "../../texts";
import { explain } from "../../texts/problems";
import { Shown, mediaOf } from "./Shown";
import { approve, refuse } from "./answers";
import { obstacleOf } from "./obstacle";
import { doubtOf, faultOf, rulesOf } from "./rules";
import css from "./posts.module.css";
import { timeOf } from "./week";

const sentence = (text: string) => text.charAt(0).toLocaleUpperCase() + text.slice(1);

/** The time at which a post goes out. Pressing it offers later ones. */
function Time({ post, channel, onOther }: { post: Post; channel?: Channel; onOther: () => void }) {
  if (post.status === "failed") return <strong>{sentence(formatComing(new Date(post.at * 1000)))}</strong>;
  const time = timeOf(post, channel);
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
        {time.getTime() <= Date.now() ? t("As soon as you approve", "Hned po schválení") : sentence(formatComing(time))}
      </Button>
    </Menu>
  );
}

/** Returns the URL of Reddit's form, filled in with the post. */
const formOf = ({ title = "", text }: Post, { credentials }: Channel) =>
  `https://www.reddit.com/r/${encodeURIComponent(communityOf(credentials))}/submit/?${new URLSearchParams({ type: "TEXT", title, text })}`;

/** Ids of the posts whose form was opened in the browser. Their cards then ask for the URL of the published post. */
const opened = new Set<string>();

interface AnswerProps {
  post: Post;
  channel?: Channel;
  isWrong: boolean;
  /** Id of the text that says which post it is. Screen readers read it with each answer. */
  what: string;
  /** Shows an error on the card. Moves the focus to the next card once the post is gone. */
  answer: (work: () => Promise<unknown>) => () => Promise<void>;
  onChange: () => void;
}

function Answers({ post, channel, isWrong, what, answer, onChange }: AnswerProps) {
  const [isOpened, setOpened] = useState(opened.has(post.id));
  const [url, setUrl] = useState("");
  const isThere = answer(() => changePost({ id: post.id, status: "sent", url: url.trim() }));
  const no = (
    <Button aria-describedby={what} size="small" tone="quiet" onPress={answer(() => refuse(post))}>
      {t("No", "Ne")}
    </Button>
  );
  if (!channel) return no;
  if (post.mayBeOut)
    return (
      <>
        <Button aria-describedby={what} size="small" onPress={isThere}>
          {t("It is there", "Je tam")}
        </Button>
        <Button aria-describedby={what} size="small" tone="quiet" onPress={answer(() => approve(post, channel))}>
          {t("No, send it again", "Není, poslat znovu")}
        </Button>
        <Button aria-describedby={what} size="small" tone="quiet" onPress={answer(() => refuse(post))}>
          {t("No, discard it", "Není, zahodit ho")}
        </Button>
      </>
    );
  if (isSentByHand(channel) && isOpened)
    return (
      <>
        <TextField
          label={t("Its address, once it is there", "Jeho adresa, až tam bude")}
          placeholder="https://"
          value={url}
          onChange={setUrl}
        />
        <Button aria-describedby={what} size="small" onPress={isThere}>
          {t("It is there", "Je tam")}
        </Button>
        {no}
      </>
    );
  const openForm = async () => {
    await openLink(formOf(post, channel));
    opened.add(post.id);
    setOpened(true);
  };
  return (
    <>
      {isSentByHand(channel) ? (
        <Button aria-describedby={what} size="small" icon={ExternalLink} onPress={openForm}>
          {t("Open on {0}", "Otevřít na {0}", "Reddit")}
        </Button>
      ) : (
        <Button
          aria-describedby={what}
          size="small"
          icon={Check}
          disabled={isWrong}
          onPress={answer(() => approve(post, channel))}
        >
          {post.status === "failed" ? t("Send it again", "Poslat znovu") : t("Approve", "Schválit")}
        </Button>
      )}
      <Button aria-describedby={what} size="small" tone="quiet" onPress={onChange}>
        {t("Change", "Změnit")}
      </Button>
      {no}
    </>
  );
}

/** Scrolls to the card of a waiting post and focuses it. Returns false if it is not on the page. */
export function toCard(id: string): boolean {
  const card = document.getElementById(id);
  card?.scrollIntoView({ block: "center", behavior: "smooth" });
  card?.focus({ preventScroll: true });
  return card !== null;
}

/** Notice of a similar post, with a link to it, so that the user can withdraw one of them. */
function Resembling({ similar, channel, onChange }: Pick<Props, "onChange"> & { similar: Similar; channel: Channel }) {
  const other = usePosts(({ posts }) => posts?.find(({ id }) => id === similar.id));
  return (
    <p className={css.trouble}>
      {askForBoth(similar, timeOf(similar, channel))}{" "}
      {other && !["sending", "sent"].includes(other.status) && (
        <a
          href={address("promotion", "posts")}
          onClick={(event) => (event.preventDefault(), toCard(other.id) || onChange(other.id))}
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
  refused?: unknown;
  /** Opens the form of a post: this one, or a similar one. */
  onChange: (id: string) => void;
}

/** A post that waits for the user's approval. */
export function Card({ post, channel, refused, onChange }: Props) {
  const card = useRef<HTMLElement>(null);
  const answers = useRef<HTMLElement>(null);
  const settled = useSettled(answers);
  const [problem, setProblem] = useState<unknown>();
  const obstacle = obstacleOf(channel, useAccounts());
  const fault = channel && faultOf(post, channel);
  const doubt = channel && doubtOf(post, channel);
  const similar = channel && post.similar;
  const platform = channel?.platform ?? "";
  const home = rulesOf(platform).home;
  const what = useId();

  const answer = (work: () => Promise<unknown>) => async () => {
    setProblem(undefined);
    const next = card.current?.nextElementSibling ?? card.current?.previousElementSibling;
    try {
      await work();
    } catch (failure) {
      return setProblem(failure);
    }
    goOnAt(next?.querySelector<HTMLElement>(":scope > footer button"), card.current);
  };
  const refusal = problem ?? refused ?? post.error;
  // Two separate messages: a note on the post's time doesn't tell why it can't be approved, and a refusal doesn't tell
  // that the sign-in has ended.
  const troubles = [refusal && explain(refusal), fault ?? doubt ?? obstacle];
  return (
    <article
      ref={card}
      id={post.id}
      tabIndex={-1}
      className={css.post}
      data-wrong={Boolean(refusal || fault || doubt || similar) || undefined}
      data-pictures={post.media.length > 0 || undefined}
      aria-label={[networkNames[platform], formatMoment(post.at)].filter(Boolean).join(", ")}
    >
      <header>
        <NetworkSign name={platform} />
        <div>
          <Time post={post} channel={channel} onOther={() => onChange(post.id)} />
          <small>
            {[channel?.name, post.placement === "story" && t("Story", "Příběh")].filter(Boolean).join(" · ")}
          </small>
        </div>
      </header>
      {troubles.map(
        (trouble, index) =>
          trouble && (
            <p key={index} className={css.trouble}>
              {trouble === obstacle ? (
                <a href={address("promotion", "channels")}>{trouble}</a>
              ) : (
                <Ways text={trouble} />
              )}{" "}
              {post.mayBeOut && home && index === 0 && (
                <a href={home} onClick={(event) => (event.preventDefault(), void openLink(home).catch(report))}>
                  {t("Check whether it is there", "Podívat se, jestli tam je")}
                </a>
              )}
            </p>
          ),
      )}
      {similar && <Resembling similar={similar} channel={channel} onChange={onChange} />}
      <span id={what} hidden>
        {[networkNames[platform], channel?.name, formatComing(timeOf(post, channel)), shortly(post.title || post.text)]
          .filter(Boolean)
          .join(", ")}
      </span>
      <Shown post={post} platform={platform} media={mediaOf(post)} />
      <footer ref={answers} {...settled}>
        <Answers
          post={post}
          channel={channel}
          isWrong={Boolean(fault)}
          what={what}
          answer={answer}
          onChange={() => onChange(post.id)}
        />
      </footer>
    </article>
  );
}
