import { Plus } from "lucide-react";
import { type ReactNode, useId } from "react";
import { type Channel, useServiceAccounts, useChannels } from "../../bridge/channels";
import { networkNames } from "../../bridge/networkNames";
import { type Post, isWaiting, postPictureUrl } from "../../bridge/posts";
import type { Agent } from "../../bridge/records";
import { prepareMessage } from "../../frame/newMessage";
import { navigate } from "../../frame/route";
import { Button } from "../../components/Button";
import { NetworkIcon } from "../../components/NetworkIcon";
import { Section } from "../../components/Page";
import { formatFutureTime, formatDate, formatTime, truncate, t } from "../../texts";
import { explain } from "../../texts/problems";
import { channelMethods } from "../channels/connectionMethods";
import { focusCard } from "./PostCard";
import { usePostForm } from "./PostForm";
import { blockerOf, waitsForNetwork } from "./blocker";
import css from "./posts.module.css";
import { type EmptySlot, type Slot, findEmptySlots, isSameDay, nextDays, publishTimeOf } from "./week";

/** An item of a day. */
interface Entry {
  at: Date;
  content: ReactNode;
}

const clock = (at: Date) => formatTime(at.getTime() / 1000);

interface PlannedProps {
  post: Post;
  at: Date;
  channel?: Channel;
  onChange: () => void;
}

function PlannedPost({ post, at, channel, onChange }: PlannedProps) {
  const needsApproval = isWaiting(post, channel);
  const isSending = post.status === "sending";
  const blocker = blockerOf(channel, useServiceAccounts());
  return (
    <button
      type="button"
      className={css.planned}
      data-waits={needsApproval || undefined}
      disabled={isSending}
      onClick={() => (needsApproval ? focusCard(post.id) : onChange())}
    >
      {!needsApproval && post.media.length > 0 && (
        <img
          src={postPictureUrl(post, 0)}
          alt=""
          loading="lazy"
          onError={({ currentTarget }) => (currentTarget.hidden = true)}
        />
      )}
      <span>
        <NetworkIcon name={channel?.platform ?? ""} />
        <strong>{clock(at)}</strong>
      </span>
      <small>
        {needsApproval
          ? t("waits for you", "čeká na vás")
          : isSending
            ? t("on its way", "právě odchází")
            : (blocker ?? (waitsForNetwork(at) ? t("waits for the network", "čeká na síť") : t("goes out", "vyjde")))}
      </small>
    </button>
  );
}

/** An empty slot of the weekly plan. */
function EmptySlotButton({
  emptySlot,
  writer,
  projectId,
}: {
  emptySlot: EmptySlot;
  writer?: Agent;
  projectId?: string;
}) {
  const isConnected = useChannels().some(({ platform }) => !emptySlot.network || platform === emptySlot.network);
  const method = channelMethods().find(({ platforms }) => platforms.includes(emptySlot.network ?? ""));
  const { at, network = "" } = emptySlot;
  // Texts of Tavrel's own plans have translations. Those of agents stay as they are.
  const [type, note] = [emptySlot.type, emptySlot.note].map((words) => words && explain(words));
  const time = useId();
  const fill = () => {
    const what = [networkNames[network] ?? network, formatFutureTime(at), type, note].filter(Boolean).join(", ");
    prepareMessage(
      t("Write a post for this place of our plan: {0}", "Napiš příspěvek na toto místo v plánu: {0}", what),
      writer?.id,
      projectId,
    );
  };
  return (
    <div className={css.planned} data-empty>
      <span>
        <NetworkIcon name={network} />
        <strong id={time}>{clock(at)}</strong>
      </span>
      {type && <small>{type}</small>}
      {!isConnected && method ? (
        <button type="button" onClick={() => navigate("promotion", "channels", method.id)}>
          <Plus aria-hidden />
          {t("Connect {0}", "Připojit {0}", networkNames[network] ?? network)}
        </button>
      ) : (
        writer && (
          <button type="button" aria-describedby={time} onClick={fill}>
            <Plus aria-hidden />
            {t("Let {0} write it", "Ať to napíše {0}", truncate(writer.name, 25))}
          </button>
        )
      )}
    </div>
  );
}

interface Props {
  posts: readonly Post[];
  channelOf: (post: Post) => Channel | undefined;
  /** Slots of the weekly plan, undefined if there is none. */
  slots?: Slot[];
  writer?: Agent;
  projectId?: string;
}

/** The next seven days: posts that wait, posts that go out, and empty slots of the weekly plan. */
export function Week({ posts, channelOf, slots, writer, projectId }: Props) {
  const { change, form } = usePostForm(channelOf);
  const coming = posts
    .filter(({ status }) => status === "draft" || status === "approved" || status === "sending")
    .map((post) => ({ post, channel: channelOf(post) }))
    .map(({ post, channel }) => ({
      post,
      channel,
      platform: channel?.platform ?? "",
      time: publishTimeOf(post, channel),
    }));
  const sent = posts.flatMap((post) =>
    post.status === "sent" && post.sentAt
      ? [{ time: new Date(post.sentAt * 1000), platform: channelOf(post)?.platform ?? "" }]
      : [],
  );
  const entries: Entry[] = [
    ...coming.map(({ post, channel, time }) => ({
      at: time,
      content: <PlannedPost key={post.id} post={post} at={time} channel={channel} onChange={() => change(post.id)} />,
    })),
    ...findEmptySlots(slots ?? [], [...coming, ...sent]).map((emptySlot) => ({
      at: emptySlot.at,
      content: (
        <EmptySlotButton
          key={`${emptySlot.at} ${emptySlot.network}`}
          emptySlot={emptySlot}
          writer={writer}
          projectId={projectId}
        />
      ),
    })),
  ].sort((left, right) => left.at.getTime() - right.at.getTime());
  const askForPlan = () =>
    prepareMessage(
      t(
        "Suggest a weekly plan for our posts: which days, which network, what kind. Save it once I agree.",
        "Navrhni týdenní plán našich příspěvků: které dny, která síť, jaký druh. Až budu souhlasit, ulož ho.",
      ),
      writer?.id,
      projectId,
    );
  return (
    <Section
      title={t("The next seven days", "Příštích sedm dní")}
      actions={
        !slots &&
        writer && (
          <Button size="small" onPress={askForPlan}>
            {t("Ask {0} for a weekly plan", "Týdenní plán navrhne {0}", writer.name)}
          </Button>
        )
      }
    >
      <div className={css.week}>
        {nextDays().map((day, index) => {
          const own = entries.filter(({ at }) => isSameDay(at, day));
          return (
            <section
              key={day.getTime()}
              data-today={index === 0 || undefined}
              data-free={own.length === 0 || undefined}
            >
              <h3>{index === 0 ? t("Today", "Dnes") : formatDate(day, { weekday: "short", day: "numeric" })}</h3>
              {own.map(({ content }) => content)}
            </section>
          );
        })}
      </div>
      {form}
    </Section>
  );
}
