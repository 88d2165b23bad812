import { interfaceState, readLocal, savePlain } from "../bridge/interfaceState";
import { saveRecord, workspace } from "../bridge/workspace";
import { type Language, currentLanguage, firstLanguage, isLanguage, setLanguage } from "../texts";

const settingsRow = "ui-language";

/** The agents answer in the language of the interface, so the workspace has to know it too. */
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

/** Takes over the stored language once it is known, and stores the one in use when none is. */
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

/** A language that only the page remembers goes back to where the program and its backups find it. */
export function keepLanguage() {
  const remembered = readLocal().lang;
  if (interfaceState.get().lang === undefined && isLanguage(remembered)) savePlain("lang", remembered);
}
