import type { ViewProps } from "../../frame/views";
import { go } from "../../frame/place";
import { Tabs } from "../../parts/Choice";
import { Page } from "../../parts/Page";
import { t } from "../../texts";
import { Appearance } from "./Appearance";
import { Folders } from "./Folders";
import { General } from "./General";
import { Storage } from "./Storage";

const parts = {
  look: { name: () => t("Appearance", "Vzhled"), page: Appearance },
  general: { name: () => t("Language and pages", "Jazyk a stránky"), page: General },
  folders: { name: () => t("Folders", "Složky"), page: Folders },
  storage: { name: () => t("Storage", "Úložiště"), page: Storage },
};

type Part = keyof typeof parts;

export default function Settings({ rest: [wanted = ""] }: ViewProps) {
  const part = (Object.hasOwn(parts, wanted) ? wanted : "look") as Part;
  const Shown = parts[part].page;
  return (
    <Page title={t("Settings", "Nastavení")}>
      <Tabs
        label={t("Settings", "Nastavení")}
        value={part}
        tabs={(Object.keys(parts) as Part[]).map((value) => ({ value, label: parts[value].name() }))}
        onChange={(value) => go("settings", value)}
      >
        <Shown />
      </Tabs>
    </Page>
  );
}
