import { savePreference, usePreference } from "../../bridge/interfaceState";
import { type Look, type Theme, defaultLook, defaultTheme, looks, resolveTheme, themes } from "../../design/themes";
import { RadioGroup } from "../../components/Choice";
import { Page, Section } from "../../components/Page";
import { t } from "../../texts";
import css from "./Appearance.module.css";

/** Preview of the window in the given colors and shapes. */
function Miniature({ theme, look }: { theme: string; look: string }) {
  return (
    <span className={css.miniature} data-theme={resolveTheme(theme)} data-look={look} aria-hidden="true">
      <span className={css.dock}>
        <i />
        <i />
        <i />
      </span>
      <span className={css.pane}>
        <i />
        <i />
        <b />
      </span>
    </span>
  );
}

const keys = <Key extends string>(table: Record<Key, unknown>) => Object.keys(table) as Key[];

export default function Appearance() {
  const theme = (usePreference("theme") ?? defaultTheme) as Theme;
  const look = (usePreference("look") ?? defaultLook) as Look;
  return (
    <Page title={t("Appearance", "Vzhled")}>
      <Section title={t("Colours", "Barvy")}>
        <RadioGroup
          shape="cards"
          label={t("Colours", "Barvy")}
          value={theme}
          options={keys(themes).map((value) => ({
            value,
            label: themes[value](),
            picture: <Miniature theme={value} look={look} />,
          }))}
          onChange={(value) => savePreference("theme", value)}
        />
      </Section>
      <Section
        title={t("Shapes", "Tvary")}
        lead={t(
          "How the window is laid out. Every shape works with every colour theme.",
          "Jak je okno poskládané. Každý tvar jde ke každé sadě barev.",
        )}
      >
        <RadioGroup
          shape="cards"
          label={t("Shapes", "Tvary")}
          value={look}
          options={keys(looks).map((value) => ({
            value,
            label: looks[value](),
            picture: <Miniature theme={theme} look={value} />,
          }))}
          onChange={(value) => savePreference("look", value)}
        />
      </Section>
    </Page>
  );
}
