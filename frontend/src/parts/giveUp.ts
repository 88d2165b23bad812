import { dropUnsaved, hasUnsaved, keepUnsaved, unsavedAt } from "../bridge/drafts";
import { t } from "../texts";
import { notify } from "./Toast";

/** Nothing of a form that was left without saving may be saved with it later, unless the person brings it back. */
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
