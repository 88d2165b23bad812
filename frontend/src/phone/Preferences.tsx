import { useStore } from "../bridge/store";
import { themes } from "../design/themes";
import { Button } from "../components/Button";
import { type Language, languages, t, useLanguage } from "../texts";
import { Sheet } from "./Sheet";
import { chooseLanguage, chooseTheme, theme } from "./appearance";
import css from "./phone.module.css";

interface SelectProps {
  label: string;
  value: string;
  options: [value: string, name: string][];
  onChange: (value: string) => unknown;
}

/** Drop-down list. Uses the phone's own one, which is made for thumbs. */
export function Select({ label, value, options, onChange }: SelectProps) {
  return (
    <label className={css.choice}>
      {label}
      <select value={value} onChange={(event) => void onChange(event.target.value)}>
        {options.map(([value, name]) => (
          <option key={value} value={value}>
            {name}
          </option>
        ))}
      </select>
    </label>
  );
}

export function Preferences({ onClose }: { onClose: () => void }) {
  const language = useLanguage();
  return (
    <Sheet title={t("Language and look", "Jazyk a vzhled")} onClose={onClose}>
      <Select
        label={t("Language", "Jazyk")}
        value={language}
        options={Object.entries(languages)}
        onChange={(next) => chooseLanguage(next as Language)}
      />
      <Select
        label={t("Colours", "Barvy")}
        value={useStore(theme)}
        options={Object.entries(themes).map(([id, name]) => [id, name()])}
        onChange={chooseTheme}
      />
      <Button tone="main" size="large" onPress={onClose}>
        {t("Done", "Hotovo")}
      </Button>
    </Sheet>
  );
}
