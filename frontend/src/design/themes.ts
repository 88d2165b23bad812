import { t } from "../texts";

export const looks = {
  bento: () => t("Tiles", "Dlaždice"),
  classic: () => t("Classic", "Klasický"),
  frost: () => t("Frost", "Námraza"),
  aurora: () => t("Airy", "Vzdušný"),
  spatial: () => t("Floating", "Vznášený"),
  prism: () => t("Edge", "Hrana"),
  obsidian: () => t("Dark dock", "Tmavý dok"),
};

export const themes = {
  system: () => t("Match the system", "Podle systému"),
  light: () => t("Light", "Světlý"),
  paper: () => t("Paper", "Papír"),
  porcelain: () => t("Porcelain", "Porcelán"),
  mist: () => t("Mist", "Mlha"),
  mint: () => t("Mint", "Máta"),
  dune: () => t("Dune", "Duna"),
  lavender: () => t("Lavender", "Levandule"),
  cashmere: () => t("Cashmere", "Kašmír"),
  dark: () => t("Dark", "Tmavý"),
  graphite: () => t("Graphite", "Grafit"),
  ocean: () => t("Ocean", "Oceán"),
  aurora: () => t("Aurora", "Polární záře"),
  sunset: () => t("Sunset", "Západ slunce"),
};

export type Look = keyof typeof looks;
export type Theme = keyof typeof themes;

export const defaultLook: Look = "bento";
export const defaultTheme: Theme = "system";

export const prefersDark = window.matchMedia("(prefers-color-scheme: dark)");

/** Returns the theme whose colors are shown, which for "system" depends on the system. */
export const resolveTheme = (theme: string): string =>
  theme === "system" ? (prefersDark.matches ? "dark" : "light") : theme;
