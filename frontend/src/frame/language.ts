import { interfaceState, readLocal, savePreference } from "../bridge/interfaceState";
import { saveRecord, workspace } from "../bridge/workspace";
import { type Language, currentLanguage, detectLanguage, isLanguage, setLanguage } from "../texts";

const settingsRow = "ui-language";

/** Stores the language in the workspace as well, since agents answer in the language of the interface. */
async function saveToWorkspace(language: Language) {
  const { state, settings } = workspace.get();
  if (state !== "ready" || settings.find(({ id }) => id === settingsRow)?.language === language) return;
  await saveRecord("settings", { id: settingsRow, language });
}

export async function chooseLanguage(language: Language) {
  savePreference("lang", language);
  await setLanguage(language);
  await saveToWorkspace(language);
}

export async function initLanguage() {
  await setLanguage(detectLanguage(() => localStorage.getItem("quarn:lang"), navigator.languages));
}

/** Switches to the stored language once that is loaded, and stores the language in use in the workspace. */
export function syncLanguage() {
  let isSaved = false;
  const applyStored = () => {
    const { lang } = interfaceState.get();
    if (isLanguage(lang) && lang !== currentLanguage()) void setLanguage(lang);
  };
  applyStored();
  interfaceState.subscribe(applyStored);
  workspace.subscribe(() => {
    if (isSaved || workspace.get().state !== "ready") return;
    isSaved = true;
    saveToWorkspace(currentLanguage()).catch(() => (isSaved = false));
  });
}

/** Saves a language that only the page remembers, so that the back end and its backups have it again. */
export function restoreLanguage() {
  const remembered = readLocal().lang;
  if (interfaceState.get().lang === undefined && isLanguage(remembered)) savePreference("lang", remembered);
}
