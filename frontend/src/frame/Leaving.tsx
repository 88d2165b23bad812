import { useEffect, useState } from "react";
import { closeWindow } from "../bridge/call";
import { isShown } from "../bridge/runs";
import { workspace } from "../bridge/workspace";
import { Button } from "../parts/Button";
import { Dialog } from "../parts/Dialog";
import { t } from "../texts";

const isWorking = () =>
  Object.values(workspace.get().tasks).some(
    (task) => ["running", "queued", "preparing-attachments"].includes(task.status) && isShown(task),
  );

/** The window asks the page before it closes. Agents that are at work would end with it, so the person decides. */
export function Leaving() {
  const [asking, setAsking] = useState(false);
  useEffect(() => {
    const ask = (event: Event) => {
      if (!isWorking()) return;
      event.preventDefault();
      setAsking(true);
    };
    window.addEventListener("tavrel-closing", ask);
    return () => window.removeEventListener("tavrel-closing", ask);
  }, []);
  if (!asking) return null;
  const stay = () => setAsking(false);
  return (
    <Dialog
      title={t("Agents are still at work", "Agenti ještě pracují")}
      lead={t(
        "If you close Tavrel now, they will stop right away. What they have done so far is kept.",
        "Když teď Tavrel zavřete, agenti hned přestanou. Co už udělali, zůstane.",
      )}
      onClose={stay}
      footer={
        <>
          <Button tone="danger" onPress={closeWindow}>
            {t("Stop them and close", "Zastavit je a zavřít")}
          </Button>
          <Button tone="main" onPress={stay}>
            {t("Stay", "Zůstat")}
          </Button>
        </>
      }
    />
  );
}
