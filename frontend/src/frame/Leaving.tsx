import { useEffect, useState } from "react";
import { isFilling } from "../bridge/boards";
import { closeWindow } from "../bridge/call";
import { isWritingDown } from "../bridge/recordings";
import { isShown } from "../bridge/runs";
import { workspace } from "../bridge/workspace";
import { Button } from "../parts/Button";
import { Dialog } from "../parts/Dialog";
import { t } from "../texts";

interface Reason {
  holds: () => boolean;
  title: () => string;
  lead: () => string;
  close?: () => string;
}

const reasons: Reason[] = [
  {
    holds: () =>
      Object.values(workspace.get().tasks).some(
        (task) => ["running", "queued", "preparing-attachments"].includes(task.status) && isShown(task),
      ),
    title: () => t("Agents are still at work", "Agenti ještě pracují"),
    lead: () =>
      t(
        "If you close Tavrel now, they will stop right away. What they have done so far is kept.",
        "Když teď Tavrel zavřete, agenti hned přestanou. Co už udělali, zůstane.",
      ),
    close: () => t("Stop them and close", "Zastavit je a zavřít"),
  },
  {
    holds: isWritingDown,
    title: () => t("A recording is still being written down", "Nahrávka se ještě zapisuje"),
    lead: () =>
      t(
        "If you close Tavrel now, it has to begin again next time.",
        "Když teď Tavrel zavřete, bude se příště muset začít znovu.",
      ),
  },
  {
    holds: isFilling,
    title: () => t("A board is still being filled", "Nástěnka se ještě plní"),
    lead: () =>
      t(
        "If you close Tavrel now, what isn't there yet won't be added.",
        "Když teď Tavrel zavřete, co tam ještě není, se nepřidá.",
      ),
  },
];

/**
 * The window asks the page before it closes. Agents that are at work would end with it, and a recording that becomes a text
 * would have to begin again, so the person decides.
 */
export function Leaving() {
  const [reason, setReason] = useState<Reason>();
  useEffect(() => {
    const ask = (event: Event) => {
      const found = reasons.find(({ holds }) => holds());
      if (!found) return;
      event.preventDefault();
      setReason(found);
    };
    window.addEventListener("tavrel-closing", ask);
    return () => window.removeEventListener("tavrel-closing", ask);
  }, []);
  if (!reason) return null;
  const stay = () => setReason(undefined);
  return (
    <Dialog
      above
      title={reason.title()}
      lead={reason.lead()}
      onClose={stay}
      footer={
        <>
          <Button tone="danger" onPress={closeWindow}>
            {reason.close?.() ?? t("Close anyway", "Přesto zavřít")}
          </Button>
          <Button tone="main" onPress={stay}>
            {t("Stay", "Zůstat")}
          </Button>
        </>
      }
    />
  );
}
