import type { Setting } from "../../bridge/records";
import { changeSetting } from "../../bridge/workspace";
import { t } from "../../texts";

/** Facts about the user's business for agents. Every answer is optional. */
export type Profile = Partial<Record<string, string>>;

const row = "business-profile";

export const storedProfile = (settings: readonly Setting[]) => settings.find(({ id }) => id === row);

/** Saves only what has changed, since another window may have saved other answers. */
export const saveProfile = (changes: Profile) => changeSetting(row, () => changes);

/** Maximum number of characters that agents read of one answer, and of all together. */
export const maxAnswerLength = 1200;
export const maxTotalLength = 4000;

export interface Question {
  id: string;
  name: () => string;
  hint?: () => string;
  /** Multi-line, for several sentences. */
  long?: boolean;
}

/** Questions that only some users need. They are shown once the user adds them. */
export const optionalQuestions = {
  voice: [
    { id: "tone", name: () => t("Tone", "Tón"), long: true },
    { id: "voiceWords", name: () => t("Words you use", "Slova, která používáte"), long: true },
    { id: "voiceAvoid", name: () => t("Words you avoid", "Slova, kterým se vyhýbáte"), long: true },
  ],
  work: [
    { id: "offer", name: () => t("Products and prices", "Produkty a ceny"), long: true },
    { id: "audience", name: () => t("Your customers", "Vaši zákazníci"), long: true },
    { id: "address", name: () => t("Address", "Adresa"), long: true },
    { id: "hours", name: () => t("Opening hours and holidays", "Otevírací doba a svátky"), long: true },
    { id: "companyId", name: () => t("Company ID", "IČO") },
    { id: "vatId", name: () => t("VAT ID", "DIČ") },
    { id: "facebook", name: () => "Facebook" },
    { id: "instagram", name: () => "Instagram" },
    { id: "tiktok", name: () => "TikTok" },
    { id: "x", name: () => "X" },
    { id: "linkedin", name: () => "LinkedIn" },
    { id: "google", name: () => "Google Business" },
    { id: "brand", name: () => t("Colours and logo", "Barvy a logo"), long: true },
  ],
  rules: [
    { id: "rules", name: () => t("Rules", "Pravidla"), long: true },
    { id: "faq", name: () => t("What customers often ask", "Na co se zákazníci často ptají"), long: true },
  ],
} satisfies Record<string, Question[]>;
