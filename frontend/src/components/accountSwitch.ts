import type { AccountSwitch } from "../bridge/records";
import { t } from "../texts";

/** Describes why another account continues, and which one. */
export function describeAccountSwitch({ from, to, reason }: AccountSwitch): string {
  const before = from.alias || t("The account", "Účet");
  const next = to.alias || t("another account", "jiný účet");
  switch (reason) {
    case "credits":
      return t(
        "{0} needs extra credits on this plan. Sonnet takes over.",
        "{0} v tomto tarifu vyžaduje kredity navíc. Pokračuje Sonnet.",
        from.model || t("The usual model", "Obvyklý model"),
      );
    case "sign-in":
      return t(
        "{0} needs you to sign in again. {1} takes over.",
        "{0}: je potřeba nové přihlášení. Pokračuje {1}.",
        before,
        next,
      );
    case "overloaded":
      return t(
        "{0}: the service is overloaded. {1} takes over.",
        "{0}: služba je přetížená. Pokračuje {1}.",
        before,
        next,
      );
    default:
      return t("{0} has reached its limit. {1} takes over.", "{0}: limit je vyčerpaný. Pokračuje {1}.", before, next);
  }
}
