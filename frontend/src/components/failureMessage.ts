import type { Task } from "../bridge/records";
import { t } from "../texts";

/**
 * Tavrel's own messages for failures that each service words differently. For the others, the service's message is
 * shown.
 */
export const failureMessages: Record<NonNullable<Task["failureKind"]>, (() => string) | undefined> = {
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

/** Returns the message that tells the user why a run failed. */
export const failureMessage = ({ failureKind = "other", error }: Pick<Task, "failureKind" | "error">) =>
  failureMessages[failureKind]?.() ?? error;
