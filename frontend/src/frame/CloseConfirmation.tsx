import { useEffect, useState } from "react";
import { hasPendingAdditions } from "../bridge/pendingAdditions";
import { closeWindow } from "../bridge/call";
import { unsavedFormRoute } from "../bridge/drafts";
import { listen } from "../bridge/events";
import { isTranscribing } from "../bridge/transcription";
import { isOver, isShown } from "../bridge/runs";
import { workspace } from "../bridge/workspace";
import { ClickGuard } from "../components/QuestionCard";
import { Button } from "../components/Button";
import { Dialog, hasWrittenText } from "../components/Dialog";
import { t } from "../texts";

interface Reason {
  applies: () => boolean;
  title: () => string;
  lead: () => string;
  close?: () => string;
  /** Returns the route where the user can resolve this after choosing to stay. */
  route?: () => string | undefined;
}

/** Ids of the pictures and videos that are being created. */
const pendingMedia = new Set<string>();

const restartText = () =>
  t(
    "If you close Tavrel now, it has to begin again next time.",
    "Když teď Tavrel zavřete, bude se příště muset začít znovu.",
  );

const reasons: Reason[] = [
  {
    applies: () =>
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
    applies: () => hasWrittenText() || unsavedFormRoute() !== undefined,
    route: () => (hasWrittenText() ? undefined : unsavedFormRoute()),
    title: () => t("Changes aren't saved yet", "Změny ještě nejsou uložené"),
    lead: () =>
      t(
        "If you close Tavrel now, what you changed is lost.",
        "Když teď Tavrel zavřete, přijdete o to, co jste změnili.",
      ),
  },
  {
    applies: isTranscribing,
    title: () => t("A recording is still being turned into text", "Nahrávka se ještě přepisuje na text"),
    lead: restartText,
  },
  {
    applies: () => pendingMedia.size > 0,
    title: () => t("Something is still being made", "Ještě se něco vytváří"),
    lead: restartText,
  },
  {
    applies: hasPendingAdditions,
    title: () => t("Something is still being added", "Ještě se něco přidává"),
    lead: () => t("If you close Tavrel now, the rest won't be added.", "Když teď Tavrel zavřete, zbytek se nepřidá."),
  },
];

/**
 * Confirmation before the window closes, if that would stop agents, lose changes, or interrupt something that would
 * have to start again. The window dispatches `tavrel-closing` first and stays open if that event is canceled.
 */
export function CloseConfirmation() {
  const [reason, setReason] = useState<Reason>();
  useEffect(
    () =>
      listen("quarn:media-progress", ({ id, status }) => {
        if (status === "working") pendingMedia.add(id);
        else if (status) pendingMedia.delete(id);
      }),
    [],
  );
  useEffect(() => {
    const ask = (event: Event) => {
      const found = reasons.find(({ applies }) => applies());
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
    const route = reason.route?.();
    if (route !== undefined) location.hash = route;
  };
  const close = () => {
    const next = reasons.slice(reasons.indexOf(reason) + 1).find(({ applies }) => applies());
    if (next) setReason(next);
    else closeWindow();
  };
  return (
    <Dialog
      key={reason.title()}
      aboveLock
      title={reason.title()}
      lead={reason.lead()}
      onClose={stay}
      footer={
        <>
          <ClickGuard>
            <Button tone="danger" onPress={close}>
              {reason.close?.() ?? t("Close anyway", "Přesto zavřít")}
            </Button>
          </ClickGuard>
          <Button tone="main" data-first onPress={stay}>
            {t("Stay", "Zůstat")}
          </Button>
        </>
      }
    />
  );
}
