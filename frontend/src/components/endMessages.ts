import type { TaskStatus } from "../bridge/records";
import { t } from "../texts";

/** Messages for requests that ended without a complete answer and without an error. */
export const endMessages: Partial<Record<TaskStatus, () => string>> & { cancelled: () => string } = {
  cancelled: () => t("You stopped this answer.", "Tuto odpověď jste zastavili."),
  rejected: () => t("You didn't let this start.", "Spuštění jste nepovolili."),
  interrupted: () =>
    t("Tavrel was closed before this answer was finished.", "Tavrel se zavřel dřív, než byla odpověď hotová."),
  blocked: () => t("Something this depends on didn't finish.", "Nedokončilo se něco, na čem tohle závisí."),
};
