import { call } from "../../bridge/call";
import { chooseLanguage } from "../../frame/language";
import {
  isAdvanced,
  setAdvanced,
  setCompactDock,
  togglePin,
  useAdvanced,
  useCompactDock,
  usePins,
} from "../../frame/modes";
import { views } from "../../frame/views";
import { Toggle } from "../../parts/Choice";
import { Select } from "../../parts/Menu";
import { Card, Entry, Section } from "../../parts/Page";
import { type Language, languages, t, useLanguage } from "../../texts";
import { useAnswer } from "../../bridge/useAnswer";

export function General() {
  const language = useLanguage();
  const compact = useCompactDock();
  const advanced = useAdvanced();
  const pins = usePins();
  const version = useAnswer(() => call("app_version"), []);
  return (
    <>
      <Section title={t("Language", "Jazyk")}>
        <Card>
          <Entry
            title={t("Language of the window", "Jazyk okna")}
            detail={t(
              "Agents answer in it too, unless you write to them in another one.",
              "Odpovídají v něm i agenti, pokud jim nepíšete jiným.",
            )}
          >
            <Select
              label={t("Language", "Jazyk")}
              value={language}
              options={(Object.keys(languages) as Language[]).map((value) => ({ value, label: languages[value] }))}
              onChange={chooseLanguage}
            />
          </Entry>
        </Card>
      </Section>
      <Section title={t("Pages", "Stránky")}>
        <Card>
          <Toggle
            label={t("Advanced mode", "Pokročilý režim")}
            hint={t(
              "Shows the pages and details that everyday work does not need.",
              "Zobrazí stránky a podrobnosti, které každodenní práce nepotřebuje.",
            )}
            checked={advanced}
            onChange={() => setAdvanced(!isAdvanced())}
          />
          <Toggle
            label={t("Narrow dock", "Úzký dok")}
            hint={t("Only the pictures of the pages, without their names.", "Jen ikony stránek, bez jejich názvů.")}
            checked={compact}
            onChange={setCompactDock}
          />
        </Card>
      </Section>
      <Section
        title={t("Top bar", "Horní lišta")}
        lead={t("These pages are always one click away.", "Tyto stránky máte vždy na jedno kliknutí.")}
      >
        <Card>
          {views.map((view) => (
            <Toggle
              key={view.id}
              label={view.name()}
              checked={pins.includes(view)}
              onChange={() => togglePin(view.id)}
            />
          ))}
        </Card>
      </Section>
      <Section title={t("About", "O aplikaci")}>
        <Card>
          <Entry title="Tavrel" detail={version.value && t("Version {0}", "Verze {0}", version.value)} />
        </Card>
      </Section>
    </>
  );
}
