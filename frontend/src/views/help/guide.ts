import type { Language } from "../../texts";
import { t } from "../../texts";

export interface Topic {
  category: string;
  /** Title. */
  t: string;
  /** Search words. */
  k: string;
  /** Steps. */
  s: string[];
  /** A closing note. */
  n?: string;
}

export interface Guide {
  cats: Record<string, string>;
  a: Record<string, Topic>;
}

const guides: Record<Language, () => Promise<{ default: Guide }>> = {
  cs: () => import("guide:cs"),
  de: () => import("guide:de"),
  en: () => import("guide:en"),
  es: () => import("guide:es"),
  fr: () => import("guide:fr"),
  it: () => import("guide:it"),
  nl: () => import("guide:nl"),
  pl: () => import("guide:pl"),
  pt: () => import("guide:pt"),
};

export const loadGuide = async (language: Language) => (await guides[language]()).default;

/** What the steps call things, in the words that stand on the buttons. */
const names: Record<string, () => string> = {
  accounts: () => t("Accounts", "Účty"),
  addAccount: () => t("Add an account", "Přidat účet"),
  advanced: () => t("Advanced mode", "Pokročilý režim"),
  allowOnce: () => t("Allow once", "Povolit jednou"),
  alwaysAllow: () => t("Always allow", "Povolit vždy"),
  appearance: () => t("Appearance", "Vzhled"),
  attach: () => t("Attach", "Přiložit"),
  automatic: () => t("Automatic", "Automaticky"),
  chats: () => t("Chats", "Chaty"),
  connect: () => t("Connect", "Připojit"),
  filter: () => t("Filter", "Filtrovat"),
  goOn: () => t("Go on", "Pokračovat"),
  languagePages: () => t("Language and pages", "Jazyk a stránky"),
  letItStart: () => t("Let it start", "Spustit"),
  lookAt: () => t("Look at them", "Prohlédnout"),
  reception: () => t("Reception", "Recepce"),
  remembers: () => t("What the agent remembers", "Co si agent pamatuje"),
  repair: () => t("Repair", "Opravit"),
  settings: () => t("Settings", "Nastavení"),
  stop: () => t("Stop", "Zastavit"),
  summarise: () => t("Summarise now", "Shrnout teď"),
  tryAgain: () => t("Try again", "Zkusit znovu"),
  undo: () => t("Undo", "Vzít zpět"),
  useKey: () => t("Use a key", "Použít klíč"),
};

/** A step in pieces; every second one is the name of something in the window. */
export const readStep = (step: string) =>
  step.split(/\{(\w+)\}/).map((piece, index) => (index % 2 ? (names[piece]?.() ?? piece) : piece));
