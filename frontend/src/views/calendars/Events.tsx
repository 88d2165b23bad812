import { formatClock, formatDate, t } from "../../texts";
import css from "./calendars.module.css";
import type { LocalEvent } from "./events";

export const dateOf = (day: string, options: Intl.DateTimeFormatOptions) =>
  formatDate(new Date(`${day}T00:00`), options);

/** An event in a list. Not interactive, since calendars are read-only. */
export function EventLine({ event, withDay }: { event: LocalEvent; withDay?: boolean }) {
  const time = event.time ? formatClock(event.time) : !withDay && t("All day", "Celý den");
  const until = event.until && t("Until {0}", "Do {0}", dateOf(event.until, { day: "numeric", month: "long" }));
  const day = withDay && dateOf(event.day, { weekday: "short", day: "numeric", month: "short" });
  const when = [day, time].filter(Boolean).join(", ");
  return (
    <li className={css.event}>
      <span aria-hidden data-wide={withDay || undefined}>
        {when}
      </span>
      <div>
        <strong>
          {when && <span className="only-spoken">{when}:&nbsp;</span>}
          {event.title || t("Untitled", "Bez názvu")}
        </strong>
        {(event.place || until) && <p>{[event.place, until].filter(Boolean).join(" · ")}</p>}
      </div>
      {event.calendar && <span>{event.calendar}</span>}
    </li>
  );
}
