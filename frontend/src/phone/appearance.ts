import { createStore } from "../bridge/store";
import { prefersDark, resolveTheme, themes } from "../design/themes";
import { type Language, detectLanguage, isLanguage, setLanguage } from "../texts";
import { givenLanguage, writeStorage, readStorage } from "./api/device";

function storedTheme(): string {
  try {
    const { theme } = JSON.parse(readStorage("tavrel-prefs") ?? "{}");
    return Object.hasOwn(themes, theme) ? theme : "system";
  } catch {
    return "system";
  }
}

export const theme = createStore(storedTheme());

function apply() {
  document.documentElement.dataset.theme = resolveTheme(theme.get());
  const ground = getComputedStyle(document.body).backgroundColor;
  document.querySelector("meta[name=theme-color]")?.setAttribute("content", ground);
}

export function syncAppearance() {
  apply();
  theme.subscribe(apply);
  prefersDark.addEventListener("change", apply);
}

export function chooseTheme(next: string) {
  writeStorage("tavrel-prefs", JSON.stringify({ theme: next }));
  theme.set(next);
}

export function chooseLanguage(language: Language) {
  writeStorage("tavrel-lang", language);
  return setLanguage(language);
}

/** Sets the language: the one chosen on this phone, else the computer's, which the link contains, else the system's. */
export function initLanguage() {
  const chosen = readStorage("tavrel-lang");
  if (!chosen && isLanguage(givenLanguage)) return chooseLanguage(givenLanguage);
  return setLanguage(detectLanguage(() => chosen ?? null, navigator.languages));
}
