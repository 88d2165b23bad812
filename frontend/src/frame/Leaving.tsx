import { useEffect, useState } from "react";
import { isAdding } from "../bridge/adding";
import { closeWindow } from "../bridge/call";
import { placeOfUnsaved } from "../bridge/drafts";
import { listen } from "../bridge/events";
import { isWritingDown } from "../bridge/recordings";
import { isOver, isShown } from "../bridge/runs";
import { workspace } from "../bridge/workspace";
import { Settled } from "../parts/Asking";
import { Button } from "../parts/Button";
import { Dialog, hasWrittenText } from "../parts/Dialog";
import { t } from "../texts";

interface Reason {
  holds: () => boolean;
  title: () => string;
  lead: () => string;
  close?: () => string;
  /** Returns the address where the user can resolve this after choosing to stay. */
  place?: () => string | undefined;
}

/** Ids of the pictures and videos that are being created. */
const making = new Set<string>();

const beginsAgain = () =>
  t(
    "If you close Tavrel now, it has to begin again next time.",
    "Když teď Tavrel zavřete, bude se příště muset začít znovu.",
  );

const reasons: Reason[] = [
  {
    holds: () =>
      Object.values(workspace.get().tasks).some(
        (task) => !isOver(task) && task.status !== "waiting-approval" && isShown(task),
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
    holds: () => hasWrittenText() || placeOfUnsaved() !== undefined,
    place: () => (hasWrittenText() ? undefined : placeOfUnsaved()),
    title: () => t("Changes aren't saved yet", "Změny ještě nejsou uložené"),
    lead: () =>
      t(
        "If you close Tavrel now, what you changed is lost.",
        "Když teď Tavrel zavřete, přijdete o to, co jste změnili.",
      ),
  },
  {
    holds: isWritingDown,
    title: () => t("A recording is still being turned into text", "Nahrávka se ještě přepisuje na text"),
    lead: beginsAgain,
  },
  {
    holds: () => making.size > 0,
    title: () => t("Something is still being made", "Ještě se něco vytváří"),
    lead: beginsAgain,
  },
  {
    holds: isAdding,
    title: () => t("Something is still being added", "Ještě se něco přidává"),
    lead: () => t("If you close Tavrel now, the rest won't be added.", "Když teď Tavrel zavřete, zbytek se nepřidá."),
  },
];

/**
 * Confirmation before the window closes, if that would stop agents, lose changes, or interrupt something that would
 * have to start again. The window dispatches `tavrel-closing` first and stays open if that event is canceled.
 */
export function Leaving() {
  const [reason, setReason] = useState<Reason>();
  useEffect(
    () =>
      listen("quarn:media-progress", ({ id, status }) => {
        if (status === "working") making.add(id);
        else if (status) making.delete(id);
      }),
    [],
  );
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
  const stay = () => {
    setReason(undefined);
    const place = reason.place?.();
    if (place !== undefined) location.hash = place;
  };
  const close = () => {
    const next = reasons.slice(reasons.indexOf(reason) + 1).find(({ holds }) => holds());
    if (next) setReason(next);
    else closeWindow();
  };
  return (
    <Dialog
      key={reason.title()}
      above
      title={reason.title()}
      lead={reason.lead()}
      onClose={stay}
      footer={
        <>
          <Settled>
            <Button tone="danger" onPress={close}>
              {reason.close?.() ?? t("Close anyway", "Přesto zavřít")}
            </Button>
          </Settled>
          <Button tone="main" data-first onPress={stay}>
            {t("Stay", "Zůstat")}
          </Button>
        </>
      }
    />
  );
}
