import { t } from "../../texts";

/** Title and description of each built-in skill. Those for office work come first. */
const words = (): Record<string, [title: string, detail: string]> => ({
  "daily-brief": [
    t("Daily brief", "Denní přehled"),
    t("What is waiting for you today, on one page.", "Co vás dnes čeká, na jedné stránce."),
  ],
  "meeting-notes": [
    t("Meeting notes", "Zápis ze schůzky"),
    t(
      "Turns notes or a transcript into decisions, tasks and open questions.",
      "Z poznámek nebo přepisu udělá rozhodnutí, úkoly a otevřené otázky.",
    ),
  ],
  "customer-reply": [
    t("Replies to customers", "Odpovědi zákazníkům"),
    t(
      "Drafts a reply that keeps to your rules, and says when you should decide.",
      "Navrhne odpověď podle vašich pravidel a řekne, kdy máte rozhodnout vy.",
    ),
  ],
  "offer-writing": [
    t("Writing offers", "Psaní nabídek"),
    t(
      "Writes a clear offer and the e-mails that follow it.",
      "Napíše srozumitelnou nabídku a e-maily, které na ni navazují.",
    ),
  ],
  "invoice-check": [
    t("Checking invoices", "Kontrola faktur"),
    t(
      "Checks details, sums, VAT, due dates and duplicates.",
      "Zkontroluje údaje, součty, DPH, splatnosti a duplicity.",
    ),
  ],
  "contract-review": [
    t("Reading contracts", "Čtení smluv"),
    t(
      "Sums up money, dates, duties and risky clauses. Not legal advice.",
      "Shrne peníze, termíny, povinnosti a riziková ujednání. Není to právní rada.",
    ),
  ],
  "spend-audit": [
    t("Finding savings", "Hledání úspor"),
    t(
      "Finds subscriptions, price increases and trials that end soon. Never pays or cancels.",
      "Najde předplatná, zdražení a končící zkušební období. Nikdy neplatí ani neruší.",
    ),
  ],
  "data-quality": [
    t("Checking data", "Kontrola dat"),
    t(
      "Looks for duplicates, gaps and odd values in a table before you rely on it.",
      "Najde v tabulce duplicity, mezery a podivné hodnoty, než se na ni spolehnete.",
    ),
  ],
  "release-notes": [
    t("Release notes", "Poznámky k vydání"),
    t(
      "Says what is new in a version, with a checklist for the release.",
      "Napíše, co je ve verzi nové, a přidá seznam kontrol před vydáním.",
    ),
  ],
  "web-qa": [
    t("Testing websites", "Zkoušení webů"),
    t(
      "Tries a website in the browser and says what works and what doesn't.",
      "Vyzkouší web v prohlížeči a řekne, co funguje a co ne.",
    ),
  ],
  "accessibility-audit": [
    t("Accessibility check", "Kontrola přístupnosti"),
    t(
      "Checks whether everybody can use your pages, and says what to change.",
      "Zkontroluje, jestli vaše stránky může používat každý, a řekne, co změnit.",
    ),
  ],
  "bug-fix": [
    t("Fixing bugs", "Opravy chyb"),
    t(
      "Finds the cause of an error and fixes it with the smallest change.",
      "Najde příčinu chyby a opraví ji co nejmenší změnou.",
    ),
  ],
  "code-review": [
    t("Code review", "Kontrola kódu"),
    t(
      "Reads a code change and names bugs and missing tests. Changes nothing.",
      "Přečte změnu v kódu a ukáže chyby a chybějící testy. Nic nemění.",
    ),
  ],
  "security-review": [
    t("Security review", "Kontrola bezpečnosti"),
    t(
      "Finds security risks in code, settings or a website, and how to close them. Never attacks.",
      "Najde bezpečnostní rizika v kódu, nastavení nebo na webu a řekne, jak je odstranit. Nikdy neútočí.",
    ),
  ],
});

export const titleOf = (name: string): string => words()[name]?.[0] ?? name;

/** Returns a description for the user. The skill's own one is written for agents. */
export const detailOf = ({ name, description }: { name: string; description: string }): string =>
  words()[name]?.[1] ?? description;

export function compareBuiltInSkills(left: { name: string }, right: { name: string }): number {
  const order = Object.keys(words());
  return order.indexOf(left.name) - order.indexOf(right.name);
}
