import { Refusal, noAnswer } from "../bridge/call";
import { t } from ".";

/**
 * The back end's fixed sentences in words that fit this system and the reader's language. The key is the sentence, word
 * for word; one that is missing here is shown as it came.
 */
export const sentences: Record<string, () => string> = {
  [noAnswer]: () => t("Tavrel is not answering. Your text stays here; try again in a moment.", "Tavrel neodpovídá. Váš text tu zůstává; zkuste to za chvíli znovu."),
  "Windows data protection failed; local data was not reset": () =>
    t("The sealed data could not be opened with your key. Nothing was changed.", "Zapečetěná data se nepodařilo otevřít vaším klíčem. Nic se nezměnilo."),
  "Cannot open Explorer": () => t("The file manager could not be opened.", "Správce souborů se nepodařilo otevřít."),
  "Windows could not open the browser": () => t("The web browser could not be opened.", "Webový prohlížeč se nepodařilo otevřít."),
  "Windows directory unavailable": () => t("A system folder is not available.", "Systémová složka není dostupná."),
  "Select the official codex.exe or claude.exe, not a shell wrapper": () =>
    t("Choose the official codex or claude program itself, not a script that starts it.", "Vyberte přímo oficiální program codex nebo claude, ne skript, který ho spouští."),
  "Git for Windows is required for work-mode restore points": () =>
    t("Restore points need git. Install git and try again.", "Body obnovy potřebují git. Nainstalujte git a zkuste to znovu."),
  "Programs and scripts are not started from the chat; use Show in Explorer": () =>
    t("Programs and scripts are not started from the chat. Show the file in its folder instead.", "Programy a skripty se z chatu nespouštějí. Zobrazte soubor v jeho složce."),
  "Backup cannot be decrypted by this Windows user; current data was not changed": () =>
    t("This backup was sealed with another key and can't be opened here. Your data was not changed.", "Tato záloha je zapečetěná jiným klíčem a nejde tu otevřít. Vaše data se nezměnila."),
  "Local database operation failed; data was not reset": () =>
    t("The workspace could not be read or written just now. Nothing was lost; try again.", "Pracovní prostor teď nešlo přečíst nebo zapsat. Nic se neztratilo; zkuste to znovu."),
  "Workspace needs an integrity check; no data was reset": () =>
    t("The workspace has to be checked. Restart Tavrel; no data was changed.", "Pracovní prostor je potřeba zkontrolovat. Restartujte Tavrel; data se nezměnila."),
  "Workspace recovery failed; restart and check the database": () =>
    t("The workspace could not recover by itself. Restart Tavrel to check it.", "Pracovní prostor se nedokázal sám zotavit. Restartujte Tavrel, aby se zkontroloval."),
  "Storage unavailable": () => t("The storage is not available. Restart Tavrel.", "Úložiště není dostupné. Restartujte Tavrel."),
  "Could not read local database": () => t("Your preferences could not be read.", "Vaše předvolby se nepodařilo přečíst."),
  "Could not save local data": () => t("Your preferences could not be saved.", "Vaše předvolby se nepodařilo uložit."),
  "This preference was saved by a newer Tavrel version; its data was kept": () =>
    t("A newer Tavrel saved this preference. It was kept as it is.", "Tuto předvolbu uložila novější verze Tavrelu. Zůstala, jak je."),
  "Database is from a newer Tavrel version": () =>
    t("This workspace was last used with a newer Tavrel. Update Tavrel to open it.", "Tento pracovní prostor naposledy používala novější verze Tavrelu. Aktualizujte Tavrel, abyste ho otevřeli."),
  "This link is not allowed": () => t("This link can't be opened from here.", "Tento odkaz odsud nejde otevřít."),
  "Cannot open the link": () => t("The link could not be opened.", "Odkaz se nepodařilo otevřít."),
  "Workspace operation failed": () => t("That did not work. Nothing was changed; try again.", "To se nepodařilo. Nic se nezměnilo; zkuste to znovu."),
  "Provide a name up to 120 characters": () => t("Give it a name of up to 120 characters.", "Zadejte název dlouhý nejvýše 120 znaků."),
  "Provide an account alias": () => t("Give the account a name.", "Pojmenujte účet."),
  "The project folder is unavailable. Choose an existing folder or leave it empty.": () =>
    t("The project folder can't be found. Choose an existing folder or leave it empty.", "Složka projektu nejde najít. Vyberte existující složku, nebo ji nechte prázdnou."),
};

const missingHandle = /^state not managed for field/;

/** The sentence that a person reads about a failure. */
export function explain(problem: unknown): string {
  const message = problem instanceof Error ? problem.message : String(problem);
  const words = sentences[message];
  if (words) return words();
  if (missingHandle.test(message))
    return t("The workspace is not open, so this is not possible now.", "Pracovní prostor není otevřený, takže to teď nejde.");
  if (problem instanceof Refusal || typeof problem === "string") return message;
  return t("Something went wrong: {0}", "Něco se pokazilo: {0}", message);
}
