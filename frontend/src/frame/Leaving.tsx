import { useEffect, useState } from "react";
import { closeWindow } from "../bridge/call";
import { isWritingDown } from "../bridge/recordings";
import { isShown } from "../bridge/runs";
import { workspace } from "../bridge/workspace";
import { Button } from "../parts/Button";
import { Dialog } from "../parts/Dialog";
import { t } from "../texts";

const isWorking = () =>
  Object.values(workspace.get().tasks).some(
    (task) => ["running", "queued", "preparing-attachments"].includes(task.status) && isShown(task),
  );

/**
 * The window asks the page before it closes. Agents that are at work would end with it, and a recording that becomes a text
 * would have to begin again, so the person decides.
 */
export function Leaving() {
  const [asking, setAsking] = useState<"agents" | "recording">();
  useEffect(() => {
    const ask = (event: Event) => {
      const reason = isWorking() ? "agents" : isWritingDown() ? "recording" : undefined;
      if (!reason) return;
      event.preventDefault();
      setAsking(reason);
    };
    window.addEventListener("tavrel-closing", ask);
    return () => window.removeEventListener("tavrel-closing", ask);
  }, []);
  if (!asking) return null;
  const stay = () => setAsking(undefined);
  const hasAgents = asking === "agents";
  return (
    <Dialog
      title={
        hasAgents
          ? t("Agents are still at work", "Agenti ještě pracují")
          : t("A recording is still being written down", "Nahrávka se ještě zapisuje")
      }
      lead={
        hasAgents
          ? t(
              "If you close Tavrel now, they will stop right away. What they have done so far is kept.",
              "Když teď Tavrel zavřete, agenti hned přestanou. Co už udělali, zůstane.",
            )
          : t(
              "If you close Tavrel now, it has to begin again next time.",
              "Když teď Tavrel zavřete, bude se příště muset začít znovu.",
            )
      }
      onClose={stay}
      footer={
        <>
          <Button tone="danger" onPress={closeWindow}>
            {hasAgents ? t("Stop them and close", "Zastavit je a zavřít") : t("Close anyway", "Přesto zavřít")}
          </Button>
          <Button tone="main" onPress={stay}>
            {t("Stay", "Zůstat")}
          </Button>
        </>
      }
    />
  );
}
