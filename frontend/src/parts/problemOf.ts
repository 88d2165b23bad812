import type { Task } from "../bridge/records";
import { t } from "../texts";

/** What a chat says of a failure for which services have many words. Of others it shows what the service said. */
export const ownWords: Record<NonNullable<Task["failureKind"]>, (() => string) | undefined> = {
  long: () =>
    t(
      "The conversation is too long for the model. Start a new chat or shorten the message.",
      "Konverzace je pro model příliš dlouhá. Začněte nový chat nebo zprávu zkraťte.",
    ),
  limit: undefined,
  signin: undefined,
  busy: undefined,
  network: undefined,
  other: undefined,
};

/** Why a run failed. */
export const problemOf = ({ failureKind = "other", error }: Pick<Task, "failureKind" | "error">) =>
  ownWords[failureKind]?.() ?? error;
