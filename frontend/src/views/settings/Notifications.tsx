import { saveRecord, useWorkspace } from "../../bridge/workspace";
import { Toggle } from "../../components/Choice";
import { Card, Page } from "../../components/Page";
import { t } from "../../texts";

const id = "run-notifications";

export default function Notifications() {
  const enabled = useWorkspace(({ settings }) => settings.find((row) => row.id === id)?.enabled !== false);
  return (
    <Page title={t("Notifications", "Oznámení")}>
      <Card>
        <Toggle
          label={t("Tell me when an agent has finished or needs me", "Upozornit, když agent skončí nebo mě potřebuje")}
          hint={t("Only while you're not looking at Tavrel.", "Jen když se na Tavrel právě nedíváte.")}
          checked={enabled}
          onChange={(enabled) => saveRecord("settings", { id, enabled })}
        />
      </Card>
    </Page>
  );
}
