import type { Task } from "../bridge/records";
import { t } from "../texts";

/** Why a run failed. Services have many words for a chat that is longer than their model can take. */
export const problemOf = ({ failureKind, error }: Pick<Task, "failureKind" | "error">) =>
  failureKind === "long"
    ? t(
        "The conversation is too long for the model. Start a new chat or shorten the message.",
        "Konverzace je pro model příliš dlouhá. Začněte nový chat nebo zprávu zkraťte.",
      )
    : error;
