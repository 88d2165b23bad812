import { interfaceState } from "../bridge/interfaceState";
import { defaultLook, defaultTheme, looks, prefersDark, resolveTheme, themes } from "./themes";

function apply() {
  const { look = defaultLook, theme = defaultTheme } = interfaceState.get();
  const page = document.documentElement.dataset;
  page.look = Object.hasOwn(looks, look) ? look : defaultLook;
  page.theme = resolveTheme(Object.hasOwn(themes, theme) ? theme : defaultTheme);
  // The next start of the window uses this color until the page is loaded.
  const ground = getComputedStyle(document.body).backgroundColor;
  document.querySelector("meta[name=theme-color]")?.setAttribute("content", ground);
}

export function syncAppearance() {
  apply();
  interfaceState.subscribe(apply);
  prefersDark.addEventListener("change", apply);
}
