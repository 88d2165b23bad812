import { interfaceState, readLocal, savePlain } from "../bridge/interfaceState";
import { saveRecord, workspace } from "../bridge/workspace";
import { type Language, currentLanguage, firstLanguage, isLanguage, setLanguage } from "../texts";

const settingsRow = "ui-language";

/** Stores the language in the workspace as well, since agents answer in the language of the interface. */
async function tellWorkspace(language: Language) {
  const { state, settings } = workspace.get();
  if (state !== "ready" || settings.find(({ id }) => id === settingsRow)?.language === language) return;
  await saveRecord("settings", { id: settingsRow, language });
}

export async function chooseLanguage(language: Language) {
  savePlain("lang", language);
  await setLanguage(language);
  await tellWorkspace(language);
}

export async function startLanguage() {
  await setLanguage(firstLanguage(() => localStorage.getItem("quarn:lang"), navigator.languages));
}

/** Switches to the stored language once that is loaded, and stores the language in use in the workspace. */
export function followLanguage() {
  let told = false;
  const takeOver = () => {
    const { lang } = interfaceState.get();
    if (isLanguage(lang) && lang !== currentLanguage()) void setLanguage(lang);
  };
  takeOver();
  interfaceState.subscribe(takeOver);
  workspace.subscribe(() => {
    if (told || workspace.get().state !== "ready") return;
    told = true;
    tellWorkspace(currentLanguage()).catch(() => (told = false));
  });
}

/** Saves a language that only the page remembers, so that the back end and its backups have it again. */
export function keepLanguage() {
  const remembered = readLocal().lang;
  if (interfaceState.get().lang === undefined && isLanguage(remembered)) savePlain("lang", remembered);
}
