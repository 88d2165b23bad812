import { t } from "../../texts";

/** The skills that come with the app, in words; those for the office first. */
const titles = (): Record<string, string> => ({
  "daily-brief": t("Daily brief", "Denní přehled"),
  "meeting-notes": t("Meeting notes", "Zápis ze schůzky"),
  "customer-reply": t("Replies to customers", "Odpovědi zákazníkům"),
  "offer-writing": t("Writing offers", "Psaní nabídek"),
  "invoice-check": t("Checking invoices", "Kontrola faktur"),
  "contract-review": t("Reading contracts", "Čtení smluv"),
  "spend-audit": t("Finding savings", "Hledání úspor"),
  "data-quality": t("Checking data", "Kontrola dat"),
  "release-notes": t("Release notes", "Poznámky k vydání"),
  "web-qa": t("Testing websites", "Zkoušení webů"),
  "accessibility-audit": t("Accessibility check", "Kontrola přístupnosti"),
  "bug-fix": t("Fixing bugs", "Opravy chyb"),
  "code-review": t("Code review", "Kontrola kódu"),
  "security-review": t("Security review", "Kontrola bezpečnosti"),
});

export const titleOf = (name: string): string => titles()[name] ?? name;

export function byUse(left: { name: string }, right: { name: string }): number {
  const order = Object.keys(titles());
  return order.indexOf(left.name) - order.indexOf(right.name);
}
