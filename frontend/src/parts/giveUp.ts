import { dropUnsaved, hasUnsaved, keepUnsaved, unsavedAt } from "../bridge/drafts";
import { t } from "../texts";
import { notify } from "./Toast";

/**
 * Discards unsaved changes of a form that is closed, so that a later save doesn't include them. Offers to undo that.
 */
export function giveUp(place: string, openAgain: () => void) {
  if (!hasUnsaved(place)) return;
  const changes = unsavedAt(place);
  const at = location.hash;
  dropUnsaved(place);
  notify(t("Changes discarded", "Změny zahozeny"), {
    label: t("Undo", "Vrátit zpět"),
    run: () => {
      keepUnsaved(place, changes);
      location.hash = at;
      openAgain();
    },
  });
}
