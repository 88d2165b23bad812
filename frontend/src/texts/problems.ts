import { Refusal, noAnswer } from "../bridge/call";
import { t } from ".";

const unchecked = () =>
  t(
    "The stored data could not be checked to the end. Nothing was changed.",
    "Uložená data se nepodařilo zkontrolovat do konce. Nic se nezměnilo.",
  );

/** Sentences that mean the same to a person. */
const alike = (messages: string[], words: () => string) =>
  Object.fromEntries(messages.map((message) => [message, words]));

/**
 * The back end's fixed sentences in words that fit this system and the reader's language. The key is the sentence, word
 * for word; one that is missing here is shown as it came.
 */
export const sentences: Record<string, () => string> = {
  [noAnswer]: () =>
    t(
      "Tavrel is not answering. Your text stays here; try again in a moment.",
      "Tavrel neodpovídá. Váš text tu zůstává; zkuste to za chvíli znovu.",
    ),
  "Windows data protection failed; local data was not reset": () =>
    t(
      "The sealed data could not be opened with your key. Nothing was changed.",
      "Zapečetěná data se nepodařilo otevřít vaším klíčem. Nic se nezměnilo.",
    ),
  "Cannot open Explorer": () => t("The file manager could not be opened.", "Správce souborů se nepodařilo otevřít."),
  "Windows could not open the browser": () =>
    t("The web browser could not be opened.", "Webový prohlížeč se nepodařilo otevřít."),
  "Windows directory unavailable": () => t("A system folder is not available.", "Systémová složka není dostupná."),
  "Select the official codex.exe or claude.exe, not a shell wrapper": () =>
    t(
      "Choose the official codex or claude program itself, not a script that starts it.",
      "Vyberte přímo oficiální program codex nebo claude, ne skript, který ho spouští.",
    ),
  "Git for Windows is required for work-mode restore points": () =>
    t(
      "Restore points need git. Install git and try again.",
      "Body obnovy potřebují git. Nainstalujte git a zkuste to znovu.",
    ),
  "Programs and scripts are not started from the chat; use Show in Explorer": () =>
    t(
      "Programs and scripts are not started from the chat. Show the file in its folder instead.",
      "Programy a skripty se z chatu nespouštějí. Zobrazte soubor v jeho složce.",
    ),
  "Backup cannot be decrypted by this Windows user; current data was not changed": () =>
    t(
      "This backup was sealed with another key and can't be opened here. Your data was not changed.",
      "Tato záloha je zapečetěná jiným klíčem a nejde tu otevřít. Vaše data se nezměnila.",
    ),
  "Local database operation failed; data was not reset": () =>
    t(
      "The workspace could not be read or written just now. Nothing was lost; try again.",
      "Pracovní prostor teď nešlo přečíst nebo zapsat. Nic se neztratilo; zkuste to znovu.",
    ),
  "Workspace needs an integrity check; no data was reset": () =>
    t(
      "The workspace has to be checked. Restart Tavrel; no data was changed.",
      "Pracovní prostor je potřeba zkontrolovat. Restartujte Tavrel; data se nezměnila.",
    ),
  "Workspace recovery failed; restart and check the database": () =>
    t(
      "The workspace could not recover by itself. Restart Tavrel to check it.",
      "Pracovní prostor se nedokázal sám zotavit. Restartujte Tavrel, aby se zkontroloval.",
    ),
  "Storage unavailable": () =>
    t("The storage is not available. Restart Tavrel.", "Úložiště není dostupné. Restartujte Tavrel."),
  "Could not read local database": () =>
    t("Your preferences could not be read.", "Vaše předvolby se nepodařilo přečíst."),
  "Could not save local data": () => t("Your preferences could not be saved.", "Vaše předvolby se nepodařilo uložit."),
  "This preference was saved by a newer Tavrel version; its data was kept": () =>
    t(
      "A newer Tavrel saved this preference. It was kept as it is.",
      "Tuto předvolbu uložila novější verze Tavrelu. Zůstala, jak je.",
    ),
  "Database is from a newer Tavrel version": () =>
    t(
      "This workspace was last used with a newer Tavrel. Update Tavrel to open it.",
      "Tento pracovní prostor naposledy používala novější verze Tavrelu. Aktualizujte Tavrel, abyste ho otevřeli.",
    ),
  "This link is not allowed": () => t("This link can't be opened from here.", "Tento odkaz odsud nejde otevřít."),
  "Cannot open the link": () => t("The link could not be opened.", "Odkaz se nepodařilo otevřít."),
  "Workspace operation failed": () =>
    t("That did not work. Nothing was changed; try again.", "To se nepodařilo. Nic se nezměnilo; zkuste to znovu."),
  "Provide a name up to 120 characters": () =>
    t("Give it a name of up to 120 characters.", "Zadejte název dlouhý nejvýše 120 znaků."),
  "Provide an account alias": () => t("Give the account a name.", "Pojmenujte účet."),
  "The project folder is unavailable. Choose an existing folder or leave it empty.": () =>
    t(
      "The project folder can't be found. Choose an existing folder or leave it empty.",
      "Složka projektu nejde najít. Vyberte existující složku, nebo ji nechte prázdnou.",
    ),
  "The workspace failed its startup integrity check; original data was not reset": () =>
    t("Some of the stored data is damaged. Nothing was deleted.", "Část uložených dat je poškozená. Nic se nesmazalo."),
  "The database check could not finish": unchecked,
  "Cannot check the database": unchecked,
  "Workspace is already open or its lock is unavailable": () =>
    t(
      "Another Tavrel window uses this workspace. Close it there, then start Tavrel again.",
      "Tento pracovní prostor používá jiné okno Tavrelu. Zavřete ho tam a spusťte Tavrel znovu.",
    ),
  "Tavrel was started from another app and sees a separate copy of its data": () =>
    t(
      "Another app started Tavrel with data of its own. Start Tavrel from the menu of your system instead.",
      "Tavrel spustila jiná aplikace s vlastními daty. Spusťte ho raději z nabídky systému.",
    ),
  "No verified healthy backup is available; original data was kept": () =>
    t(
      "There is no sound backup to go back to. Your data was kept as it is.",
      "Není tu žádná neporušená záloha, ke které se vrátit. Vaše data zůstala, jak jsou.",
    ),
  "No backup directory is available": () => t("There are no backups yet.", "Zatím tu nejsou žádné zálohy."),
  "The source changed during recovery; original data was kept": () =>
    t(
      "The data changed while the copy was made. Try again; the original data was kept.",
      "Data se během vytváření kopie změnila. Zkuste to znovu; původní data zůstala.",
    ),
  "No valid connected route. Check connections or configure the selected role and fallback.": () =>
    t(
      "No connected AI can answer this now. Check your accounts.",
      "Teď na to nemůže odpovědět žádná připojená AI. Zkontrolujte své účty.",
    ),
  "Check and connect this account before sending": () =>
    t(
      "This account is not connected. Connect it, then send again.",
      "Tento účet není připojený. Připojte ho a odešlete znovu.",
    ),
  "Message must contain 1–16000 characters": () =>
    t(
      "A message can have up to 16,000 characters. Put longer text into a file.",
      "Zpráva může mít nejvýše 16 000 znaků. Delší text vložte do souboru.",
    ),
  "Choose a model for this connection": () => t("Choose a model for this account.", "Vyberte pro tento účet model."),
  "This account is busy; wait for its current check or sign-in to finish": () =>
    t(
      "This account is being checked or signed in. Wait a moment.",
      "Tento účet se právě ověřuje nebo přihlašuje. Chvilku počkejte.",
    ),
  "The official sign-in could not start": () =>
    t(
      "The program's sign-in could not start. Is it installed?",
      "Přihlášení programu se nepodařilo spustit. Je nainstalovaný?",
    ),
  "Sign-in timed out. Start again and paste the final authorization code, not the email verification code.": () =>
    t(
      "The sign-in took too long. Start again; the code to paste is the long one that the page shows at the end.",
      "Přihlášení trvalo příliš dlouho. Začněte znovu; vkládá se dlouhý kód, který stránka ukáže nakonec.",
    ),
  "This is an email verification code. Enter it on the original browser sign-in page, finish authorization, then paste the long authorization code here.":
    () =>
      t(
        "That is the code from the e-mail. Enter it on the page in the browser; the long code comes after that.",
        "To je kód z e-mailu. Zadejte ho na stránce v prohlížeči; dlouhý kód přijde až potom.",
      ),
  "Paste the final authorization code from the browser, not an email code or a web address.": () =>
    t("Paste the long code that the page shows at the end.", "Vložte dlouhý kód, který stránka ukáže nakonec."),
  "Finish or cancel active tasks and imports before restoring": () =>
    t(
      "Agents still work. Let them finish or stop them, then restore.",
      "Agenti ještě pracují. Nechte je dokončit práci, nebo je zastavte, a pak obnovujte.",
    ),
  "The file no longer exists": () => t("The file is no longer there.", "Soubor už tam není."),
  "The service is unreachable": () =>
    t(
      "The service can't be reached. Is this computer online?",
      "Služba není dosažitelná. Je tento počítač připojený k internetu?",
    ),
  "The service refused this key": () =>
    t(
      "The service did not accept this key. Copy it again from its website.",
      "Služba tento klíč nepřijala. Zkopírujte ho z jejího webu znovu.",
    ),
  "This does not look like an API key": () => t("This does not look like an API key.", "Tohle nevypadá jako klíč API."),
  ...alike(
    [
      "CLI executable not found",
      "claude.exe was not found. Install the official CLI and select its executable.",
      "codex.exe was not found. Install the official CLI and select its executable.",
    ],
    () =>
      t(
        "Its program is not on this computer. Install it, then connect again.",
        "Jeho program na tomto počítači není. Nainstalujte ho a připojte znovu.",
      ),
  ),
  "Enter the API key": () => t("It needs an API key.", "Potřebuje klíč API."),
  "Invalid answer from the service": () =>
    t("The answer was not that of an AI service. Check the address.", "Tak neodpovídá služba AI. Zkontrolujte adresu."),
  ...alike(["Ollama rejected model discovery", "Invalid Ollama model response", "No model catalog"], () =>
    t("Ollama's answer could not be understood. Is it up to date?", "Odpovědi Ollamy nešlo rozumět. Je aktuální?"),
  ),
  "Enter the address of the service": () => t("Enter the address of the service.", "Zadejte adresu služby."),
  "The address must not contain a name, password or query": () =>
    t("Give the address alone, without a name, password or query.", "Zadejte jen adresu, beze jména, hesla a dotazu."),
  "A home assistant must run on this computer, e.g. http://127.0.0.1:1234/v1": () =>
    t(
      "A service on this computer has an address like {0}",
      "Služba na tomto počítači má adresu jako {0}",
      "http://127.0.0.1:1234/v1",
    ),
  "A service on the internet must use https://": () =>
    t(
      "The address of a service on the internet must begin with https://",
      "Adresa služby na internetu musí začínat https://",
    ),
  "Account profile changed during its connection check. Check the new profile separately.": () =>
    t(
      "The account was changed while it was being checked. Check it again.",
      "Účet se během ověřování změnil. Ověřte ho znovu.",
    ),
  ...alike(
    [
      "The sign-in did not finish.",
      "The sign-in no longer accepts the code; start it again",
      "This sign-in already ended; start it again",
    ],
    () => t("The sign-in was not finished. Try again.", "Přihlášení se nedokončilo. Zkuste to znovu."),
  ),
  "Select a model discovered from this Ollama account": () =>
    t("Choose one of the models that Ollama has.", "Vyberte jeden z modelů, které Ollama má."),
  "Zozeva chat requires a supported, approved OVRELA bridge; status alone is not a connection": () =>
    t(
      "This kind of account can't answer in chats yet. Choose another one.",
      "Tento druh účtu v chatech zatím odpovídat neumí. Vyberte jiný.",
    ),
  "CLI status timed out": () =>
    t("Its program did not answer in time. Try again.", "Jeho program včas neodpověděl. Zkuste to znovu."),
  "Configuration changed. Check connection.": () =>
    t("It was changed. Connect it again.", "Změnil se. Připojte ho znovu."),
  "Work mode needs a folder: choose the common working folder in Settings or link a folder to this project": () =>
    t(
      "Agents need a folder to work in. Choose one in Settings under Folders, or give this project its own.",
      "Agenti potřebují složku, kde budou pracovat. Vyberte ji v Nastavení pod Složkami, nebo dejte projektu vlastní.",
    ),
  "The approved working folder is unavailable; no fallback directory was used": () =>
    t(
      "The working folder is not there at the moment. Connect its drive, or choose another one in Settings.",
      "Pracovní složka teď není dostupná. Připojte její disk, nebo vyberte jinou v Nastavení.",
    ),
  "Choose a working-files directory outside system, credential and excluded service folders": () =>
    t(
      "Agents may not work in this folder: the system or other programs keep their own things there.",
      "V této složce agenti pracovat nesmějí: systém nebo jiné programy tam mají své věci.",
    ),
  "Keep working files separate from the application and its private data": () =>
    t(
      "Tavrel keeps its own data in this folder. Choose another one.",
      "V této složce má Tavrel vlastní data. Vyberte jinou.",
    ),
  "Finish or cancel active tasks before changing the working folder": () =>
    t(
      "Agents are at work. Wait until they finish, or stop them, and choose the folder then.",
      "Agenti právě pracují. Počkejte, až skončí, nebo je zastavte, a pak složku vyberte.",
    ),
  "Wait until running tasks and imports finish": () =>
    t(
      "Something is still at work. Try again when it has finished.",
      "Něco se ještě dokončuje. Zkuste to znovu, až to skončí.",
    ),
  "Work modes need a Claude Code, Codex, Gemini CLI or ACP agent account": () =>
    t(
      "This agent may act, and that needs a Claude, ChatGPT or Gemini account. Connect one, or let the agent only answer.",
      "Tento agent smí jednat a k tomu je potřeba účet Claude, ChatGPT nebo Gemini. Připojte ho, nebo nechte agenta jen odpovídat.",
    ),
  ...alike(["Attach at most 20 files", "Attach at most 20 files in one message"], () =>
    t("Up to 20 files can go with one message.", "K jedné zprávě lze přiložit nejvýše 20 souborů."),
  ),
  "A folder can have at most 5000 files; attach a smaller folder or a ZIP": () =>
    t(
      "This folder has more than 5,000 files. Choose a smaller one, or pack it into a ZIP file.",
      "Tato složka má více než 5 000 souborů. Vyberte menší, nebo ji zabalte do souboru ZIP.",
    ),
  "A folder can hold at most 1 GB; attach a smaller folder or a ZIP": () =>
    t("This folder is larger than 1 GB. Choose a smaller one.", "Tato složka je větší než 1 GB. Vyberte menší."),
  ...alike(["An attached file no longer exists", "An attached image no longer exists"], () =>
    t("An attached file is no longer there. Attach it again.", "Přiložený soubor už tam není. Přiložte ho znovu."),
  ),
  ...alike(["Cannot read an attached file", "Cannot read an attached file name", "Cannot read an attached image"], () =>
    t("An attached file can't be read.", "Přiložený soubor nejde přečíst."),
  ),
  "Cannot read the folder": () => t("This folder can't be read.", "Tuto složku nejde přečíst."),
  ...alike(["Paste a PNG, JPEG, WebP or GIF image", "Attach PNG, JPEG, WebP or GIF images"], () =>
    t("Pictures can be PNG, JPEG, WebP or GIF.", "Obrázky mohou být PNG, JPEG, WebP nebo GIF."),
  ),
  ...alike(["The pasted image could not be read", "This image cannot be opened"], () =>
    t("This picture can't be opened.", "Tento obrázek nejde otevřít."),
  ),
  "Each image must be 10 MB or smaller": () => t("A picture can have up to 10 MB.", "Obrázek může mít nejvýše 10 MB."),
  "Images in one message can have at most 20 MB together; send them in parts": () =>
    t(
      "The pictures of one message can have up to 20 MB together. Send them in parts.",
      "Obrázky v jedné zprávě mohou mít dohromady nejvýše 20 MB. Pošlete je po částech.",
    ),
  "Attachments need a Codex or Claude Code account": () =>
    t(
      "Files can go to Claude and ChatGPT accounts only. Choose one of them for this chat.",
      "Soubory lze poslat jen účtům Claude a ChatGPT. Vyberte pro tento chat jeden z nich.",
    ),
  ...alike(["Provider timed out", "Local provider timed out"], () =>
    t("The AI did not answer in time. Try again.", "AI neodpověděla včas. Zkuste to znovu."),
  ),
  "The service sent no answer": () =>
    t("The service sent no answer. Try again.", "Služba neposlala žádnou odpověď. Zkuste to znovu."),
  ...alike(
    [
      "The answer was cut off",
      "The answer was cut off before the service confirmed completion",
      "Provider stream ended without a completed response",
      "CLI stream failed",
    ],
    () =>
      t("The connection broke before the answer was complete.", "Spojení se přerušilo dřív, než byla odpověď celá."),
  ),
  ...alike(["Failed to start official CLI", "Cannot launch official CLI"], () =>
    t(
      "The AI's program could not be started. Is it still installed?",
      "Program AI se nepodařilo spustit. Je ještě nainstalovaný?",
    ),
  ),
  ...alike(
    ["Local Ollama is unavailable", "Ollama request failed; check local service", "Ollama stream interrupted"],
    () => t("Ollama does not answer. Is it running on this computer?", "Ollama neodpovídá. Běží na tomto počítači?"),
  ),
  "Application stopped before this run completed. Review before retrying.": () =>
    t("Tavrel was closed before this was finished.", "Tavrel se zavřel dřív, než to bylo hotové."),
  "A dependency did not complete. Review and request a new run.": () =>
    t("Something that this depends on did not finish.", "Nedokončilo se něco, na čem tohle závisí."),
  "Provider answered but local saving failed. Keep this window open and copy the response before retrying.": () =>
    t(
      "The answer came but could not be saved. Copy it before you close this window.",
      "Odpověď přišla, ale nepodařilo se ji uložit. Zkopírujte si ji, než toto okno zavřete.",
    ),
  ...alike(
    [
      "Account configuration changed after this request. Create a new run for approval.",
      "The work folder changed after approval. Create a new request.",
      "The working folder changed after approval preview. Create a new request.",
      "This older request has no context preview. Retry with new approval before running.",
    ],
    () =>
      t(
        "Account or folder have changed since you asked. Send the message again.",
        "Účet nebo složka se od vašeho požadavku změnily. Odešlete zprávu znovu.",
      ),
  ),
  ...alike(["Task has already been decided", "This task is not running or queued"], () =>
    t("This is already settled.", "O tom už je rozhodnuto."),
  ),
  "Stop or decide this chat's running work before deleting it": () =>
    t(
      "An agent still works in this chat or waits for you. Stop it first.",
      "V tomto chatu ještě pracuje agent, nebo na vás čeká. Nejdřív ho zastavte.",
    ),
  ...alike(
    [
      "Finish, cancel or reject this record's pending tasks first",
      "Finish, cancel or reject this account's pending tasks first",
    ],
    () =>
      t(
        "It still has work under way or waiting for you. Finish or stop that first.",
        "Ještě má práci, která běží nebo na vás čeká. Nejdřív ji dokončete nebo zastavte.",
      ),
  ),
  "These changes are already being applied": () =>
    t("These changes are being taken over right now.", "Tyto změny se právě přebírají."),
  "The run's work copy is missing; nothing was changed": () =>
    t(
      "The copy with these changes is gone. Your folder was not changed.",
      "Kopie s těmito změnami už není. Vaše složka se nezměnila.",
    ),
  "Folder restore failed; the safety restore point was kept": () =>
    t(
      "Not everything could be undone. What was there before is kept.",
      "Nepodařilo se vrátit vše. Předchozí stav zůstal uložený.",
    ),
  ...alike(
    [
      "Sign-in expired: renew the sign-in, then check the connection.",
      "Sign in to this account profile using the official CLI.",
    ],
    () => t("Its sign-in has run out. Connect it again.", "Jeho přihlášení vypršelo. Připojte ho znovu."),
  ),
  ...alike(
    [
      "Choose a local drive folder. Mapped network workspaces are not supported yet.",
      "Choose a local drive folder. Network workspaces are not supported yet.",
    ],
    () =>
      t(
        "Choose a folder on this computer; network drives don't work here.",
        "Vyberte složku v tomto počítači; síťové disky tu nefungují.",
      ),
  ),
  "Choose a named folder, not an entire drive": () =>
    t("Choose a folder, not a whole drive.", "Vyberte složku, ne celý disk."),
  ...alike(
    ["The application cannot write to this folder", "Working-folder write check failed; configuration was not changed"],
    () =>
      t(
        "Nothing can be written into this folder. Choose another one.",
        "Do této složky nejde zapisovat. Vyberte jinou.",
      ),
  ),
  ...alike(
    [
      "Choose an existing folder",
      "The folder does not exist",
      "Folder is unavailable",
      "Project folder is unavailable",
      "Linked project folder is unavailable",
    ],
    () => t("This folder can't be found.", "Tuto složku nejde najít."),
  ),
  ...alike(["Cannot open the folder", "The file could not be opened"], () =>
    t("It could not be opened.", "Nepodařilo se to otevřít."),
  ),
  "No terminal program is installed": () =>
    t("No terminal program is installed.", "Není nainstalovaný žádný terminál."),
  "The project icon must be a PNG, JPEG, GIF or WebP picture up to 1 MB": () =>
    t(
      "The picture can be PNG, JPEG, GIF or WebP, up to 1 MB.",
      "Obrázek může být PNG, JPEG, GIF nebo WebP, nejvýše 1 MB.",
    ),
  "Conversation not found": () => t("This chat is no longer here.", "Tento chat tu už není."),
  "There is nothing to summarise yet": () => t("There is nothing to summarise yet.", "Zatím není co shrnout."),
};

/** Sentences that name something: a file, an account, or what a program said. */
const patterns: [RegExp, (...parts: string[]) => string][] = [
  [
    /^state not managed for field/,
    () =>
      t(
        "The workspace is not open, so this is not possible now.",
        "Pracovní prostor není otevřený, takže to teď nejde.",
      ),
  ],
  [
    /^(.+) reported an unsuccessful result(?:: (.*?))?\.?(?: Any reported token measurements were retained\.)?$/s,
    (program, reason) => {
      if (!reason) return t("{0} could not answer.", "{0} nemohl odpovědět.", program);
      return /\b401\b|authenticat/i.test(reason)
        ? t(
            "{0} no longer accepts this sign-in. Connect the account again.",
            "{0} už toto přihlášení nepřijímá. Připojte účet znovu.",
            program,
          )
        : t("{0} could not answer: {1}", "{0} nemohl odpovědět: {1}", program, reason);
    },
  ],
  [
    /CLI said: unexpected status 401 /,
    () =>
      t(
        "{0} no longer accepts this sign-in. Connect the account again.",
        "{0} už toto přihlášení nepřijímá. Připojte účet znovu.",
        "Codex",
      ),
  ],
  [
    /^Official CLI exited with (?:code -?\d+|no exit code) and [\w ]+\.(?: CLI said: (.+)| Check .+)$/s,
    (said) =>
      said
        ? t(
            "The AI's program ended without an answer. It said: {0}",
            "Program AI skončil bez odpovědi. Řekl: {0}",
            explain(said),
          )
        : t(
            "The AI's program ended without an answer. Try again; if that does not help, check the account.",
            "Program AI skončil bez odpovědi. Zkuste to znovu; pokud to nepomůže, zkontrolujte účet.",
          ),
  ],
  [
    /^These files changed in the folder too since the run started: (.+)\. Review them, then/s,
    (files) =>
      t(
        "These files have changed in your folder meanwhile: {0}. Drop the agent's changes, or ask it again.",
        "Tyto soubory se ve vaší složce mezitím změnily: {0}. Zahoďte změny agenta, nebo ho požádejte znovu.",
        files,
      ),
  ],
  [
    /^This provider account is already connected as (.+)\. Use that connection/s,
    (alias) =>
      t(
        "The same account is already connected as {0}. Use that one, or sign in with another.",
        "Stejný účet už je připojený jako {0}. Použijte ten, nebo se přihlaste jiným.",
        alias,
      ),
  ],
  [
    /^The service answered (\d+)$/,
    (status) =>
      t(
        "The service answered with error {0}. Try again later.",
        "Služba odpověděla chybou {0}. Zkuste to později.",
        status,
      ),
  ],
  [/^(.+) is larger than 200 MB$/s, (file) => t("{0} is larger than 200 MB.", "{0} má více než 200 MB.", file)],
  [/^Cannot copy (.+)$/s, (file) => t("{0} could not be copied.", "{0} se nepodařilo zkopírovat.", file)],
  [
    /^Restore point failed: (.+)$/s,
    (reason) => t("The restore point could not be made: {0}", "Bod obnovy se nepodařilo vytvořit: {0}", reason),
  ],
];

/** The sentence that a person reads about a failure. */
export function explain(problem: unknown): string {
  const message = problem instanceof Error ? problem.message : String(problem);
  if (Object.hasOwn(sentences, message)) return sentences[message]!();
  for (const [pattern, words] of patterns) {
    const found = pattern.exec(message);
    if (found) return words(...(found.slice(1) as string[]));
  }
  if (problem instanceof Refusal || typeof problem === "string") return message;
  return t("Something went wrong: {0}", "Něco se pokazilo: {0}", message);
}
