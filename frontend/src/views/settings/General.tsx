import { call } from "../../bridge/call";
import { useStore } from "../../bridge/store";
import { useAsync } from "../../bridge/useAsync";
import { saveRecord, useWorkspace, workspace } from "../../bridge/workspace";
import { offeredPages, toggleInDock, togglePin, useDockPages, usePins } from "../../frame/dockPages";
import { chooseLanguage } from "../../frame/language";
import { isAdvanced, setAdvanced, setCompactDock, useAdvanced, useCompactDock } from "../../frame/modes";
import { Toggle } from "../../components/Choice";
import { TextField } from "../../components/Field";
import { Select } from "../../components/Menu";
import { Card, CardRow, Page, Section } from "../../components/Page";
import { useAutosavedText } from "../../components/useAutosavedText";
import { type Language, languages, t, useLanguage } from "../../texts";
import { chooseName, chosenName, day } from "../reception/day";
import css from "./General.module.css";

/** Selects the pages that are in the dock and in the top bar. */
function PagePlacement() {
  const dock = useDockPages();
  const pins = usePins();
  return (
    <table className={css.places}>
      <thead>
        <tr>
          <td />
          <th scope="col">{t("Dock", "Dok")}</th>
          <th scope="col">{t("Top bar", "Horní lišta")}</th>
        </tr>
      </thead>
      <tbody>
        {offeredPages().map((page) => (
          <tr key={page.id}>
            <th scope="row">
              <page.icon aria-hidden />
              {page.name()}
            </th>
            <td>
              <Toggle
                hideLabel
                label={t("{0} in the dock", "{0} v doku", page.name())}
                checked={page.atBottom || dock.includes(page)}
                disabled={page.atBottom}
                onChange={() => toggleInDock(page)}
              />
            </td>
            <td>
              <Toggle
                hideLabel
                label={t("{0} in the top bar", "{0} v horní liště", page.name())}
                checked={pins.includes(page)}
                onChange={() => togglePin(page)}
              />
            </td>
          </tr>
        ))}
      </tbody>
    </table>
  );
}

function Name() {
  const [name, write] = useAutosavedText(chosenName(workspace.get().settings), chooseName);
  const { userName } = useStore(day);
  return (
    <CardRow
      title={t("What to call you", "Jak vám říkat")}
      detail={t(
        "Tavrel greets you by this name, here and on your phone.",
        "Tavrel vás tak oslovuje, tady i v telefonu.",
      )}
    >
      <TextField
        hideLabel
        label={t("What to call you", "Jak vám říkat")}
        autoComplete="name"
        placeholder={userName ?? ""}
        value={name}
        onChange={write}
      />
    </CardRow>
  );
}

const summaries = "conversation-summaries";

export default function General() {
  const summarises = useWorkspace(({ settings }) => settings.find(({ id }) => id === summaries)?.enabled !== false);
  const language = useLanguage();
  const compact = useCompactDock();
  const advanced = useAdvanced();
  const version = useAsync(() => call("app_version"), []);
  return (
    <Page title={t("Language and pages", "Jazyk a stránky")}>
      <Section title={t("Language and name", "Jazyk a jméno")}>
        <Card>
          <CardRow
            title={t("Language of the window", "Jazyk okna")}
            detail={t(
              "Agents answer in it too, unless you write to them in another language.",
              "Odpovídají v něm i agenti, pokud jim nepíšete v jiném jazyce.",
            )}
          >
            <Select
              label={t("Language", "Jazyk")}
              value={language}
              options={(Object.keys(languages) as Language[]).map((value) => ({ value, label: languages[value] }))}
              onChange={chooseLanguage}
            />
          </CardRow>
          <Name />
        </Card>
      </Section>
      <Section title={t("Pages", "Stránky")}>
        <Card>
          <Toggle
            label={t("Advanced mode", "Pokročilý režim")}
            hint={t(
              "Shows pages and details you don't need for everyday work.",
              "Zobrazí stránky a podrobnosti, které každodenní práce nepotřebuje.",
            )}
            checked={advanced}
            onChange={() => setAdvanced(!isAdvanced())}
          />
          <Toggle
            label={t("Narrow dock", "Úzký dok")}
            hint={t("Only icons, without page names.", "Jen ikony stránek, bez jejich názvů.")}
            checked={compact}
            onChange={setCompactDock}
          />
          <PagePlacement />
        </Card>
      </Section>
      {(advanced || !summarises) && (
        <Section title={t("Chats", "Chaty")}>
          <Card>
            <Toggle
              label={t("Summaries of chats", "Souhrny chatů")}
              hint={t(
                "Long chats are summed up now and then, so that agents remember them. That uses the chat's account.",
                "Dlouhé chaty se občas shrnou, aby si je agenti pamatovali. Použije se k tomu účet chatu.",
              )}
              checked={summarises}
              onChange={(enabled) => saveRecord("settings", { id: summaries, enabled })}
            />
          </Card>
        </Section>
      )}
      <Section title={t("About", "O aplikaci")}>
        <Card>
          <CardRow title="Tavrel" detail={version.value && t("Version {0}", "Verze {0}", version.value)} />
        </Card>
      </Section>
    </Page>
  );
}
