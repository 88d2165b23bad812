import { createStore } from "../bridge/store";
import { prefersDark, shownTheme, themes } from "../design/themes";
import { type Language, firstLanguage, isLanguage, setLanguage } from "../texts";
import { givenLanguage, keep, read } from "./talk/device";

function storedTheme(): string {
  try {
    const { theme } = JSON.parse(read("tavrel-prefs") ?? "{}");
    return Object.hasOwn(themes, theme) ? theme : "system";
  } catch {
    return "system";
  }
}

export const theme = createStore(storedTheme());

function apply() {
  document.documentElement.dataset.theme = shownTheme(theme.get());
  const ground = getComputedStyle(document.body).backgroundColor;
  document.querySelector("meta[name=theme-color]")?.setAttribute("content", ground);
}

export function followAppearance() {
  apply();
  theme.subscribe(apply);
  prefersDark.addEventListener("change", apply);
}

export function chooseTheme(next: string) {
  keep("tavrel-prefs", JSON.stringify({ theme: next }));
  theme.set(next);
}

export function chooseLanguage(language: Language) {
  keep("tavrel-lang", language);
  return setLanguage(language);
}

/** Sets the language: the one chosen on this phone, else the computer's, which the link contains, else the system's. */
export function startLanguage() {
  const chosen = read("tavrel-lang");
  if (!chosen && isLanguage(givenLanguage)) return chooseLanguage(givenLanguage);
  return setLanguage(firstLanguage(() => chosen ?? null, navigator.languages));
}
