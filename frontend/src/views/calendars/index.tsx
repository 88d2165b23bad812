import { CalendarDays, CalendarPlus } from "lucide-react";
import { useState } from "react";
import type { Setting } from "../../bridge/records";
import { saveRecord } from "../../bridge/workspace";
import { navigate } from "../../frame/route";
import { Badge } from "../../components/Badge";
import { Button } from "../../components/Button";
import { EmptyState } from "../../components/EmptyState";
import { Initial } from "../../components/Initial";
import { Card, CardRow, Page } from "../../components/Page";
import { notify, report } from "../../components/Toast";
import { counted, t } from "../../texts";
import { Connect } from "./Connect";
import { useAgenda } from "./agenda";
import type { Calendar } from "./events";

async function disconnect(calendar: Setting) {
  // Without its address, which is a secret.
  await saveRecord("settings", { id: calendar.id, name: calendar.name, removed: true });
  notify(t("“{0}” is disconnected", "„{0}“ je odpojený", String(calendar.name)), {
    label: t("Undo", "Vrátit zpět"),
    run: () => saveRecord("settings", calendar).catch(report),
  });
}

const eventsText = (calendar?: Calendar) =>
  calendar &&
  !calendar.error &&
  counted(
    calendar.events.length,
    ["{0} event in the next two weeks", "{0} events in the next two weeks"],
    [
      "{0} událost v příštích dvou týdnech",
      "{0} události v příštích dvou týdnech",
      "{0} událostí v příštích dvou týdnech",
    ],
  );

/** The calendars that Tavrel and its agents read. */
export default function Calendars({ rest }: { rest: string[] }) {
  const { connected, calendars } = useAgenda();
  const [open, setOpen] = useState(rest[0] === "new");
  const add = (
    <Button icon={CalendarPlus} tone="main" onPress={() => setOpen(true)}>
      {t("Connect a calendar", "Připojit kalendář")}
    </Button>
  );
  const lead = t(
    "Tavrel only reads them. Agents that you ask about your time see the same events.",
    "Tavrel je jen čte. Agenti, kterých se ptáte na svůj čas, vidí tytéž události.",
  );
  return (
    <>
      {connected.length === 0 ? (
        <>
          <h1 className="only-spoken">{t("Calendars", "Kalendáře")}</h1>
          <EmptyState title={t("Your days in one place", "Vaše dny na jednom místě")} action={add}>
            {t(
              "From Google, Outlook, Apple or Nextcloud. Tavrel only reads it, and so do your agents.",
              "Z Googlu, Outlooku, Applu nebo Nextcloudu. Tavrel ho jen čte, a vaši agenti také.",
            )}
          </EmptyState>
        </>
      ) : (
        <Page
          title={t("Calendars", "Kalendáře")}
          lead={lead}
          actions={
            <>
              <Button icon={CalendarDays} onPress={() => navigate("plan", "calendar")}>
                {t("The days ahead", "Příští dny")}
              </Button>
              {add}
            </>
          }
        >
          <Card>
            {connected.map((calendar) => {
              const read = calendars?.find(({ id }) => id === calendar.id);
              return (
                <CardRow
                  key={calendar.id}
                  leading={<Initial name={String(calendar.name)} />}
                  title={<span className="two-lines">{String(calendar.name)}</span>}
                  detail={eventsText(read)}
                >
                  {read?.error && <Badge tone="bad">{t("can't be read", "nejde přečíst")}</Badge>}
                  <Button
                    size="small"
                    aria-label={t("Disconnect {0}", "Odpojit {0}", String(calendar.name))}
                    onPress={() => disconnect(calendar)}
                  >
                    {t("Disconnect", "Odpojit")}
                  </Button>
                </CardRow>
              );
            })}
          </Card>
        </Page>
      )}
      {open && (
        <Connect
          onClose={() => {
            setOpen(false);
            if (rest[0]) navigate("connections", "calendars");
          }}
        />
      )}
    </>
  );
}
