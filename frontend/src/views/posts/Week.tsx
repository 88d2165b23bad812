import { Plus } from "lucide-react";
import { type ReactNode, useId } from "react";
import { type Channel, useAccounts, useChannels } from "../../bridge/channels";
import { networkNames } from "../../bridge/networkNames";
import { type Post, isWaiting, pictureOfPost } from "../../bridge/posts";
import type { Agent } from "../../bridge/records";
import { beginMessage } from "../../frame/newMessage";
import { go } from "../../frame/place";
import { Button } from "../../parts/Button";
import { NetworkSign } from "../../parts/NetworkSign";
import { Section } from "../../parts/Page";
import { formatComing, formatDate, formatTime, inShort, t } from "../../texts";
import { explain } from "../../texts/problems";
import { allWays } from "../channels/ways";
import { toCard } from "./Card";
import { useChanging } from "./Change";
import { obstacleOf, waitsForNetwork } from "./obstacle";
import css from "./posts.module.css";
import { type EmptyPlace, type Slot, emptyPlaces, isSameDay, nextDays, timeOf } from "./week";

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

function Planned({ post, at, channel, onChange }: PlannedProps) {
  const waits = isWaiting(post, channel);
  const isOnItsWay = post.status === "sending";
  const obstacle = obstacleOf(channel, useAccounts());
  return (
    <button
      type="button"
      className={css.planned}
      data-waits={waits || undefined}
      disabled={isOnItsWay}
      onClick={() => (waits ? toCard(post.id) : onChange())}
    >
      {!waits && post.media.length > 0 && (
        <img
          src={pictureOfPost(post, 0)}
          alt=""
          loading="lazy"
          onError={({ currentTarget }) => (currentTarget.hidden = true)}
        />
      )}
      <span>
        <NetworkSign name={channel?.platform ?? ""} />
        <strong>{clock(at)}</strong>
      </span>
      <small>
        {waits
          ? t("waits for you", "čeká na vás")
          : isOnItsWay
            ? t("on its way", "právě odchází")
            : (obstacle ?? (waitsForNetwork(at) ? t("waits for the network", "čeká na síť") : t("goes out", "vyjde")))}
      </small>
    </button>
  );
}

/** An empty slot of the weekly plan. */
function Place({ place, writer, projectId }: { place: EmptyPlace; writer?: Agent; projectId?: string }) {
  const isConnected = useChannels().some(({ platform }) => !place.network || platform === place.network);
  const way = allWays().find(({ platforms }) => platforms.includes(place.network ?? ""));
  const { at, network = "" } = place;
  // Texts of Tavrel's own plans have translations. Those of agents stay as they are.
  const [type, note] = [place.type, place.note].map((words) => words && explain(words));
  const time = useId();
  const fill = () => {
    const what = [networkNames[network] ?? network, formatComing(at), type, note].filter(Boolean).join(", ");
    beginMessage(
      t("Write a post for this place of our plan: {0}", "Napiš příspěvek na toto místo v plánu: {0}", what),
      writer?.id,
      projectId,
    );
  };
  return (
    <div className={css.planned} data-empty>
      <span>
        <NetworkSign name={network} />
        <strong id={time}>{clock(at)}</strong>
      </span>
      {type && <small>{type}</small>}
      {!isConnected && way ? (
        <button type="button" onClick={() => go("promotion", "channels", way.id)}>
          <Plus aria-hidden />
          {t("Connect {0}", "Připojit {0}", networkNames[network] ?? network)}
        </button>
      ) : (
        writer && (
          <button type="button" aria-describedby={time} onClick={fill}>
            <Plus aria-hidden />
            {t("Let {0} write it", "Ať to napíše {0}", inShort(writer.name, 25))}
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
  const { change, form } = useChanging(channelOf);
  const coming = posts
    .filter(({ status }) => status === "draft" || status === "approved" || status === "sending")
    .map((post) => ({ post, channel: channelOf(post) }))
    .map(({ post, channel }) => ({ post, channel, platform: channel?.platform ?? "", time: timeOf(post, channel) }));
  const sent = posts.flatMap((post) =>
    post.status === "sent" && post.sentAt
      ? [{ time: new Date(post.sentAt * 1000), platform: channelOf(post)?.platform ?? "" }]
      : [],
  );
  const entries: Entry[] = [
    ...coming.map(({ post, channel, time }) => ({
      at: time,
      content: <Planned key={post.id} post={post} at={time} channel={channel} onChange={() => change(post.id)} />,
    })),
    ...emptyPlaces(slots ?? [], [...coming, ...sent]).map((place) => ({
      at: place.at,
      content: <Place key={`${place.at} ${place.network}`} place={place} writer={writer} projectId={projectId} />,
    })),
  ].sort((left, right) => left.at.getTime() - right.at.getTime());
  const askForPlan = () =>
    beginMessage(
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
