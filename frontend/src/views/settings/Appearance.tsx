import { savePlain, usePlain } from "../../bridge/interfaceState";
import { type Look, type Theme, defaultLook, defaultTheme, looks, shownTheme, themes } from "../../design/themes";
import { Choices } from "../../parts/Choice";
import { Page, Section } from "../../parts/Page";
import { t } from "../../texts";
import css from "./Appearance.module.css";

/** Preview of the window in the given colors and shapes. */
function Miniature({ theme, look }: { theme: string; look: string }) {
  return (
    <span className={css.miniature} data-theme={shownTheme(theme)} data-look={look} aria-hidden="true">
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
  const theme = (usePlain("theme") ?? defaultTheme) as Theme;
  const look = (usePlain("look") ?? defaultLook) as Look;
  return (
    <Page title={t("Appearance", "Vzhled")}>
      <Section title={t("Colours", "Barvy")}>
        <Choices
          shape="cards"
          label={t("Colours", "Barvy")}
          value={theme}
          options={keys(themes).map((value) => ({
            value,
            label: themes[value](),
            picture: <Miniature theme={value} look={look} />,
          }))}
          onChange={(value) => savePlain("theme", value)}
        />
      </Section>
      <Section
        title={t("Shapes", "Tvary")}
        lead={t(
          "How the window is laid out. Every shape works with every colour theme.",
          "Jak je okno poskládané. Každý tvar jde ke každé sadě barev.",
        )}
      >
        <Choices
          shape="cards"
          label={t("Shapes", "Tvary")}
          value={look}
          options={keys(looks).map((value) => ({
            value,
            label: looks[value](),
            picture: <Miniature theme={theme} look={value} />,
          }))}
          onChange={(value) => savePlain("look", value)}
        />
      </Section>
    </Page>
  );
}
