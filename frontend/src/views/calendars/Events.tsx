import { formatDate, t } from "../../texts";
import css from "./calendars.module.css";
import type { Shown } from "./events";

const clock = (time: string) => formatDate(new Date(`2026-01-01T${time}`), { timeStyle: "short" });

/** Nothing can be pressed here, because nothing can be changed. */
export function EventLine({ event, withDay }: { event: Shown; withDay?: boolean }) {
  const time = event.time ? clock(event.time) : !withDay && t("All day", "Celý den");
  const day =
    withDay && formatDate(new Date(`${event.day}T00:00`), { weekday: "short", day: "numeric", month: "short" });
  return (
    <li className={css.event}>
      <span data-wide={withDay || undefined}>{[day, time].filter(Boolean).join(", ")}</span>
      <div>
        <strong>{event.title || t("Without a title", "Bez názvu")}</strong>
        {event.place && <p>{event.place}</p>}
      </div>
      {event.calendar && <span>{event.calendar}</span>}
    </li>
  );
}
