import { dropUnsaved, hasUnsaved, setUnsaved, unsavedAt } from "../bridge/drafts";
import { t } from "../texts";
import { notify } from "./Toast";

/**
 * Discards unsaved changes of a form that is closed, so that a later save doesn't include them. Offers to undo that.
 */
export function discardUnsaved(key: string, reopen: () => void) {
  if (!hasUnsaved(key)) return;
  const changes = unsavedAt(key);
  const at = location.hash;
  dropUnsaved(key);
  notify(t("Changes discarded", "Změny zahozeny"), {
    label: t("Undo", "Vrátit zpět"),
    run: () => {
      setUnsaved(key, changes);
      location.hash = at;
      reopen();
    },
  });
}
