import { useState } from "react";
import { call } from "../../bridge/call";
import { saveRecord } from "../../bridge/workspace";
import { Button } from "../../components/Button";
import { RadioGroup } from "../../components/Choice";
import { Dialog } from "../../components/Dialog";
import { TextField } from "../../components/Field";
import { Card, Problem } from "../../components/Page";
import { useAttempt } from "../../components/useAttempt";
import { counted, t } from "../../texts";
import { EventLine } from "./Events";
import css from "./calendars.module.css";
import { type Event, toLocalEvent } from "./events";

type Service = "google" | "outlook" | "apple" | "nextcloud" | "other";

/** Instructions for finding a calendar's subscription address in each service. */
const services: Record<Service, { label: () => string; instructions: () => string }> = {
  google: {
    label: () => "Google",
    instructions: () =>
      t(
        "In calendar.google.com open the settings of the calendar, “Integrate calendar”, and copy “Secret address in iCal format”.",
        "Na calendar.google.com otevřete nastavení kalendáře, „Integrace kalendáře“, a zkopírujte „Tajná adresa ve formátu iCal“.",
      ),
  },
  outlook: {
    label: () => "Outlook",
    instructions: () =>
      t(
        "In Outlook on the web open Settings, Calendar, Shared calendars, publish the calendar with all details and copy its ICS link.",
        "V Outlooku na webu otevřete Nastavení, Kalendář, Sdílené kalendáře, publikujte kalendář se všemi podrobnostmi a zkopírujte odkaz ICS.",
      ),
  },
  apple: {
    label: () => "Apple",
    instructions: () =>
      t(
        "In the Calendar app, open the calendar's sharing options, turn on “Public Calendar” and copy its link. Anyone with the link can read the calendar.",
        "V aplikaci Kalendář otevřete sdílení kalendáře, zapněte „Veřejný kalendář“ a zkopírujte odkaz. Kalendář si přečte každý, kdo odkaz má.",
      ),
  },
  nextcloud: {
    label: () => "Nextcloud",
    instructions: () =>
      t(
        "In the Calendar app edit the calendar, press “Share link”, and copy the subscription link from its menu.",
        "V aplikaci Kalendář upravte kalendář, stiskněte „Sdílet odkaz“ a z jeho nabídky zkopírujte odkaz k odběru.",
      ),
  },
  other: {
    label: () => t("Another one", "Jiný"),
    instructions: () =>
      t(
        "Look for a link to subscribe to the calendar. It begins with https:// or webcal:// and often ends with .ics.",
        "Hledejte odkaz k odběru kalendáře. Začíná https:// nebo webcal:// a často končí .ics.",
      ),
  },
};

/** Connects a calendar after a preview of its events. */
export function Connect({ onClose }: { onClose: () => void }) {
  const [service, setService] = useState<Service>("google");
  const [address, setAddress] = useState("");
  const [name, setName] = useState("");
  const [preview, setPreview] = useState<Event[]>();
  const { busy, problem, attempt } = useAttempt();

  const loadPreview = async () => setPreview(await call("calendar_preview", { url: address }));
  const save = async () => {
    await saveRecord("settings", { id: `calendar:${crypto.randomUUID()}`, name: name.trim(), url: address.trim() });
    onClose();
  };
  const isReady = preview ? name.trim() : address.trim();
  return (
    <Dialog
      wide
      title={t("Connect a calendar", "Připojit kalendář")}
      onClose={onClose}
      onSubmit={() => isReady && attempt(preview ? save : loadPreview)}
      footer={
        <Button type="submit" tone="main" busy={busy} disabled={!isReady}>
          {preview ? t("Connect", "Připojit") : t("Show its events", "Ukázat události")}
        </Button>
      }
    >
      <RadioGroup
        label={t("Where is your calendar?", "Kde máte kalendář?")}
        value={service}
        onChange={setService}
        options={(Object.keys(services) as Service[]).map((value) => ({ value, label: services[value].label() }))}
      />
      <TextField
        label={t("Its private address", "Jeho soukromá adresa")}
        hint={services[service].instructions()}
        value={address}
        spellCheck={false}
        autoComplete="off"
        placeholder="https://…"
        onChange={(text) => (setAddress(text), setPreview(undefined))}
      />
      {problem !== undefined && <Problem problem={problem} />}
      {preview && (
        <>
          <TextField
            autoFocus
            label={t("What do you call it?", "Jak mu říkáte?")}
            placeholder={t("Family", "Rodina")}
            maxLength={60}
            value={name}
            onChange={setName}
          />
          <Preview events={preview} />
        </>
      )}
    </Dialog>
  );
}

const previewCount = 5;

function Preview({ events }: { events: Event[] }) {
  if (events.length === 0)
    return (
      <p>
        {t(
          "The calendar can be read. It has nothing in the next two weeks.",
          "Kalendář jde přečíst. V příštích dvou týdnech v něm nic není.",
        )}
      </p>
    );
  return (
    <>
      <p>
        {counted(
          events.length,
          ["{0} event in the next two weeks", "{0} events in the next two weeks"],
          [
            "{0} událost v příštích dvou týdnech",
            "{0} události v příštích dvou týdnech",
            "{0} událostí v příštích dvou týdnech",
          ],
        )}
      </p>
      <Card>
        <ul className={css.events}>
          {events.slice(0, previewCount).map((event, index) => (
            <EventLine key={index} withDay event={toLocalEvent(event)} />
          ))}
        </ul>
      </Card>
    </>
  );
}
