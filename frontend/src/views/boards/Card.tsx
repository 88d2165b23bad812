import { ArrowUpRight, Play } from "lucide-react";
import { memo, useState } from "react";
import { type Card, boardAction, hostOf, smallPictureUrl } from "../../bridge/boards";
import { openLink } from "../../bridge/openLink";
import { Button } from "../../components/Button";
import { Progress } from "../../components/Progress";
import { formatDate, t } from "../../texts";
import css from "./boards.module.css";

/** Returns a date such as "15 May". */
function formatDueDate(day: string): string {
  const date = new Date(`${day}T12:00`);
  const isThisYear = date.getFullYear() === new Date().getFullYear();
  return formatDate(date, { day: "numeric", month: "long", year: isThisYear ? undefined : "numeric" });
}

const endWithPeriod = (text: string) => (/[.!?…]$/.test(text) ? text : `${text}.`);

function Picture({ card }: { card: Card }) {
  const [isAvailable, setAvailable] = useState(true);
  const { image, width = 4, height = 3, title, note } = card;
  const name = title || note ? "" : t("Picture", "Obrázek");
  if (!image || !isAvailable) return name && <span className="only-spoken">{name}</span>;
  return (
    <img
      src={smallPictureUrl(image)}
      alt={name}
      style={{ aspectRatio: `${width} / ${height}` }}
      loading="lazy"
      decoding="async"
      draggable={false}
      onError={() => setAvailable(false)}
    />
  );
}

/** Button that opens the page of a card. */
export const OpenPageButton = ({ url, ...rest }: { url: string; tabIndex?: number }) => (
  <button type="button" {...rest} className={css.pageLink} title={url} onClick={() => openLink(url)}>
    {hostOf(url)}
    <ArrowUpRight aria-hidden />
  </button>
);

/**
 * A picture that an agent has added by its address, not downloaded yet. Shows the whole address, since a download would
 * send any data that the agent has put into it.
 */
export const UnloadedPicture = ({ board, card: { id, url } }: { board: string; card: Card }) => (
  <div className={css.unloaded}>
    <span>{url}</span>
    <Button size="small" onPress={() => boardAction("loadPicture", { boardId: board, id })}>
      {t("Load the picture", "Načíst obrázek")}
    </Button>
  </div>
);

export const Stripes = ({ colors }: { colors: readonly string[] }) => (
  <span className={css.stripes}>
    {colors.map((color, index) => (
      <i key={index} style={{ background: color }} />
    ))}
  </span>
);

function Goal({ due, next, progress = 0, title = "" }: Card) {
  const facts = [
    due ? t("By {0}", "Do {0}", formatDueDate(due)) : "",
    next ? t("Next step: {0}", "Další krok: {0}", next) : "",
  ].filter(Boolean);
  return (
    <>
      <strong>{title}</strong>
      <Progress label={title} value={progress / 100} />
      {facts.length > 0 && <small>{facts.map(endWithPeriod).join(" ")}</small>}
    </>
  );
}

/** The content of a card as shown on the board. */
function Content({ card }: { card: Card }) {
  const { kind, title, note, source } = card;
  switch (kind) {
    case "image":
      return (
        <>
          <Picture card={card} />
          {(title || note) && <small>{title || note}</small>}
        </>
      );
    case "link":
    case "video":
      return (
        <>
          {card.image && (
            <span className={css.preview}>
              <Picture card={card} />
              {kind === "video" && <Play aria-hidden />}
            </span>
          )}
          <strong>{title || (card.unloaded ? t("Picture", "Obrázek") : card.url)}</strong>
        </>
      );
    case "quote":
      return (
        <>
          <q>{title || note}</q>
          {source && <small>{source}</small>}
        </>
      );
    case "word":
      return <b>{title || note}</b>;
    case "colors":
      return (
        <>
          <Stripes colors={card.colors ?? []} />
          {title ? <small>{title}</small> : <span className="only-spoken">{t("Colours", "Barvy")}</span>}
        </>
      );
    case "goal":
      return <Goal {...card} />;
    default:
      return (
        <>
          {title && <strong>{title}</strong>}
          {note && <p>{note}</p>}
        </>
      );
  }
}

interface Props {
  board: string;
  card: Card;
  /** The board has free placement, so the card can be resized. */
  free: boolean;
  /** Whether the Tab key reaches this card. Arrow keys lead to the others. */
  reachable: boolean;
  onOpen: (id: string) => void;
}

export const CardOnBoard = memo(function CardOnBoard({ board, card, free, reachable, onOpen }: Props) {
  const categories = [card.area, ...(card.tags ?? [])].filter(Boolean).join(" · ");
  const hasPage = (card.kind === "link" || card.kind === "video") && card.url;
  return (
    <li data-id={card.id} data-kind={card.kind} className={css.card}>
      <button
        type="button"
        data-card
        tabIndex={reachable ? 0 : -1}
        aria-keyshortcuts={`Delete Alt+ArrowLeft Alt+ArrowRight Alt+ArrowUp Alt+ArrowDown${free ? " Alt++ Alt+-" : ""}`}
        onClick={() => onOpen(card.id)}
      >
        <Content card={card} />
        {categories && <small>{categories}</small>}
      </button>
      {hasPage && !card.unloaded && <OpenPageButton url={card.url!} tabIndex={reachable ? 0 : -1} />}
      {card.unloaded && <UnloadedPicture board={board} card={card} />}
      {free && <span data-corner aria-hidden />}
    </li>
  );
});
