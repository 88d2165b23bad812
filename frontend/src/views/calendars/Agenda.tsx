import { CalendarPlus } from "lucide-react";
import { dayAfter } from "../../texts/days";
import { navigate } from "../../frame/route";
import { Button } from "../../components/Button";
import { EmptyState } from "../../components/EmptyState";
import { Card, Page, Problem } from "../../components/Page";
import { BusyIndicator } from "../../components/Progress";
import { formatList, truncate, t } from "../../texts";
import { EventLine, dateOf } from "./Events";
import { useAgenda } from "./agenda";
import css from "./calendars.module.css";
import { type LocalEvent, groupByDay, maxEvents } from "./events";

function Day({ day, events }: { day: string; events: LocalEvent[] }) {
  const isToday = day === dayAfter(0);
  const date = { day: "numeric", month: "long" } as const;
  return (
    <section className={css.day}>
      <header>
        <h2>{isToday ? t("Today", "Dnes") : dateOf(day, { weekday: "long" })}</h2>
        <p>{dateOf(day, isToday ? { weekday: "long", ...date } : date)}</p>
      </header>
      <Card>
        {events.length === 0 ? (
          <p className={css.nothing}>{t("Nothing today", "Dnes nic")}</p>
        ) : (
          <ul className={css.events}>
            {events.map((event, index) => (
              <EventLine key={index} event={event} />
            ))}
          </ul>
        )}
      </Card>
    </section>
  );
}

/** The coming days with the events of all calendars. */
export default function Agenda() {
  const { connected, calendars, problem, reload } = useAgenda();
  if (connected.length === 0)
    return (
      <>
        <h1 className="only-spoken">{t("Calendar", "Kalendář")}</h1>
        <EmptyState
          title={t("See your next two weeks here", "Tady uvidíte příští dva týdny")}
          action={
            <Button icon={CalendarPlus} tone="main" onPress={() => navigate("connections", "calendars", "new")}>
              {t("Connect a calendar", "Připojit kalendář")}
            </Button>
          }
        >
          {t(
            "From Google, Outlook, Apple or Nextcloud. Tavrel only reads it, and so do your agents.",
            "Z Googlu, Outlooku, Applu nebo Nextcloudu. Tavrel ho jen čte, a vaši agenti také.",
          )}
        </EmptyState>
      </>
    );

  const days = groupByDay(calendars ?? []);
  const nothing = days.every(([, events]) => events.length === 0);
  const unread = calendars?.filter(({ error }) => error) ?? [];
  const full = calendars?.filter(({ events }) => events.length >= maxEvents) ?? [];
  const names = (some: typeof unread) => formatList(some.map(({ name }) => t("“{0}”", "„{0}“", truncate(name))));
  return (
    <Page
      title={t("Calendar", "Kalendář")}
      actions={
        <Button icon={CalendarPlus} onPress={() => navigate("connections", "calendars")}>
          {t("Calendars", "Kalendáře")}
        </Button>
      }
    >
      {(problem !== undefined || unread.length > 0) && (
        <div className={css.notes}>
          <Problem
            problem={
              problem ??
              (unread.length === calendars?.length
                ? t("{0} can't be read at the moment.", "{0} teď nejde přečíst.", names(unread))
                : t(
                    "{0} can't be read at the moment. The others are up to date.",
                    "{0} teď nejde přečíst. Ostatní jsou aktuální.",
                    names(unread),
                  ))
            }
            onRetry={reload}
          />
        </div>
      )}
      {!calendars && problem === undefined && (
        <BusyIndicator label={t("Reading your calendars…", "Čtou se vaše kalendáře…")} />
      )}
      {calendars && (
        <>
          {nothing ? (
            unread.length === 0 && <p>{t("Nothing in the next two weeks.", "V příštích dvou týdnech nic.")}</p>
          ) : (
            <div className={css.days}>
              {days.map(([day, events]) => (
                <Day key={day} day={day} events={events} />
              ))}
            </div>
          )}
          <p className={css.foot}>
            {t(
              "These are the events up to {0}.",
              "Tady jsou události, které začínají do {0}.",
              dateOf(dayAfter(14), { day: "numeric", month: "long" }),
            )}
            {full.length > 0 &&
              ` ${t("Only the first {1} events from {0} are shown.", "Z {0} je vidět jen prvních {1} událostí.", names(full), maxEvents)}`}
          </p>
        </>
      )}
    </Page>
  );
}
