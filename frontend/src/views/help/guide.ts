import { guides } from "languages";
import { linkTo } from "../../frame/route";
import type { Language } from "../../texts";
import { t } from "../../texts";
import { createMatcher } from "../../texts/textSearch";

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

export const loadGuide = async (language: Language) => (await guides[language]()).default;

/** Names to which the steps refer, in the words of the buttons. */
const names: Record<string, () => string> = {
  accounts: () => `${t("Connections", "Propojení")} › ${t("Accounts & Providers", "Účty a poskytovatelé")}`,
  addAccount: () => t("Add an account", "Přidat účet"),
  addFile: () => t("Add a file", "Přidat soubor"),
  addFiles: () => t("Add", "Přidat"),
  addServer: () => t("Add a tool server", "Přidat server nástrojů"),
  advanced: () => t("Advanced mode", "Pokročilý režim"),
  agenda: () => `${t("Plan", "Plán")} › ${t("Calendar", "Kalendář")}`,
  agents: () => t("Agents", "Agenti"),
  allowOnce: () => t("Allow once", "Povolit jednou"),
  alwaysAllow: () => t("Always allow", "Povolit vždy"),
  appearance: () => t("Appearance", "Vzhled"),
  apply: () => t("Apply", "Převzít"),
  approve: () => t("Approve", "Schválit"),
  askAbout: () => t("Ask about it", "Zeptat se na to"),
  askAgain: () => t("Ask again", "Zeptat se znovu"),
  askAgent: () => t("Ask an agent", "Požádat agenta"),
  askMeHere: () => t("Ask me here", "Zeptat se mě"),
  asksFirst: () => t("Asks before acting", "Ptá se, než něco udělá"),
  attach: () => t("Attach", "Přiložit"),
  automatic: () => t("Automatic", "Automaticky"),
  backups: () => t("Backups", "Zálohy"),
  boards: () => `${t("Projects", "Projekty")} › ${t("Boards", "Nástěnky")}`,
  business: () => `${t("Contacts", "Kontakty")} › ${t("Your business", "Vaše firma")}`,
  calendars: () => `${t("Connections", "Propojení")} › ${t("Calendars", "Kalendáře")}`,
  callsYou: () => t("What it calls you", "Jak vás oslovuje"),
  changePost: () => t("Change", "Změnit"),
  channels: () => `${t("Promotion", "Propagace")} › ${t("Channels", "Kanály")}`,
  chats: () => t("Chats", "Chaty"),
  chooseFiles: () => t("Choose files", "Vybrat soubory"),
  chooseFolder: () => t("Choose a folder", "Vybrat složku"),
  cloudLibrary: () => t("Connect a folder in the cloud…", "Připojit složku v cloudu…").replace("…", ""),
  coins: () => t("Coins and shares", "Kryptoměny a akcie"),
  collage: () => t("Collage", "Koláž"),
  connect: () => t("Connect", "Připojit"),
  connectCalendar: () => t("Connect a calendar", "Připojit kalendář"),
  connectPhone: () => t("Connect a phone", "Připojit telefon"),
  connectRepository: () => t("Connect a repository", "Připojit repozitář"),
  contacts: () => t("Contacts", "Kontakty"),
  continue: () => t("Continue", "Pokračovat"),
  copyAnswer: () => t("Copy the answer", "Kopírovat odpověď"),
  createOne: () => t("Create one", "Vytvořit"),
  dictation: () => `${t("Settings", "Nastavení")} › ${t("Dictation", "Diktování")}`,
  discard: () => t("Discard", "Zahodit"),
  draftAgent: () => t("Draft the agent", "Navrhnout agenta"),
  editor: () => t("Editor", "Editor"),
  exactlySent: () => t("See exactly what is sent", "Co přesně se odešle"),
  fallbackAccounts: () => t("If its account can't continue", "Když jeho účet nemůže dál"),
  feedback: () => `${t("Help", "Nápověda")} › ${t("Write to us", "Napište nám")}`,
  files: () => t("Files", "Soubory"),
  filter: () => t("Filter", "Filtrovat"),
  folders: () => t("Folders", "Složky"),
  foldersToRead: () => t("Folders to read", "Složky ke čtení"),
  forAll: () => t("For all projects", "Pro všechny projekty"),
  forgetIt: () => t("Forget it", "Zapomenout"),
  gallery: () => `${t("Agents", "Agenti")} › ${t("Gallery", "Galerie")}`,
  github: () => `${t("Connections", "Propojení")} › GitHub`,
  give: () => t("Give", "Dát"),
  hire: () => t("Hire", "Najmout"),
  ideas: () => `${t("Plan", "Plán")} › ${t("Ideas", "Nápady")}`,
  import: () => `${t("Settings", "Nastavení")} › ${t("Import", "Import")}`,
  importBook: () => t("Import an address book", "Importovat adresář"),
  importFile: () => t("Import this", "Importovat"),
  importFolder: () => t("Import this", "Importovat"),
  instructions: () => t("Instructions", "Pokyny"),
  journal: () => `${t("Plan", "Plán")} › ${t("Journal", "Deník")}`,
  languagePages: () => `${t("Settings", "Nastavení")} › ${t("Language and pages", "Jazyk a stránky")}`,
  letAgentsUse: () => t("Let agents use it", "Zpřístupnit agentům"),
  letItStart: () => t("Let it start", "Spustit"),
  likeUs: () => t("Write like us", "Psát jako my"),
  lock: () => `${t("Settings", "Nastavení")} › ${t("Lock", "Zámek")}`,
  lockNow: () => t("Lock now", "Zamknout hned"),
  lockWindow: () => t("Lock the window", "Zamykat okno"),
  makeVideo: () => t("Make the video", "Vyrobit video"),
  marketingGuides: () => `${t("Promotion", "Propagace")} › ${t("Guides", "Návody")}`,
  mediaLibrary: () => `${t("Promotion", "Propagace")} › ${t("Library", "Knihovna")}`,
  newAgent: () => t("New agent", "Nový agent"),
  newBoard: () => t("New board", "Nová nástěnka"),
  newBriefing: () => t("New briefing", "Nový přehled"),
  newProject: () => t("New project", "Nový projekt"),
  newSchedule: () => t("New schedule", "Nový rozvrh"),
  news: () => `${t("Catalog", "Katalog")} › ${t("News", "Zprávy")}`,
  newWorkflow: () => t("New workflow", "Nový postup"),
  notifications: () => `${t("Settings", "Nastavení")} › ${t("Notifications", "Oznámení")}`,
  office: () => `${t("Agents", "Agenti")} › ${t("Office", "Kancelář")}`,
  oneVideo: () => t("One video", "Jedno video"),
  onlyAnswers: () => t("Only answers", "Jen odpovídá"),
  openBrowser: () => t("Open the browser", "Otevřít prohlížeč"),
  openOne: () => t("Open one", "Otevřít"),
  ownPicture: () => t("Own picture", "Vlastní obrázek"),
  ownSetup: () => t("Uses your own setup", "Používá vaše vlastní nastavení"),
  phone: () => `${t("Connections", "Propojení")} › ${t("Phone", "Telefon")}`,
  placeFreely: () => t("Place cards freely", "Rozmístit karty volně"),
  plan: () => t("Plan", "Plán"),
  posts: () => `${t("Promotion", "Propagace")} › ${t("Posts", "Příspěvky")}`,
  projects: () => t("Projects", "Projekty"),
  reception: () => t("Reception", "Recepce"),
  rememberedNotes: () => t("What agents remember", "Co si agenti pamatují"),
  remembers: () => t("What the agent remembers", "Co si agent pamatuje"),
  remove: () => t("Remove", "Odebrat"),
  repeatedly: () => t("Repeatedly", "Opakovaně"),
  restore: () => t("Restore", "Obnovit"),
  review: () => t("Review", "Prohlédnout"),
  runNow: () => t("Run now", "Spustit teď"),
  save: () => t("Save", "Uložit"),
  saveAsFile: () => t("Save as a file", "Uložit jako soubor"),
  saveCopy: () => t("Save a copy", "Uložit kopii"),
  saveTemplate: () => t("Save this text as a template", "Uložit napsané jako šablonu"),
  scheduled: () => `${t("Catalog", "Katalog")} › ${t("Scheduled", "Naplánované")}`,
  select: () => t("Select", "Označit"),
  settings: () => t("Settings", "Nastavení"),
  showEvents: () => t("Show its events", "Ukázat události"),
  showToAgent: () => t("Show it something", "Něco mu ukázat"),
  signIn: () => t("Sign in", "Přihlásit"),
  skills: () => `${t("Agents", "Agenti")} › ${t("Skills", "Dovednosti")}`,
  speak: () => t("Speak", "Mluvit"),
  start: () => t("Start", "Spustit"),
  startTeam: () => t("Start the team", "Spustit tým"),
  statistics: () => `${t("Work", "Práce")} › ${t("Statistics", "Statistiky")}`,
  stop: () => t("Stop", "Zastavit"),
  stopTeam: () => t("Stop the team", "Zastavit tým"),
  storage: () => `${t("Settings", "Nastavení")} › ${t("Storage", "Úložiště")}`,
  summarise: () => t("Summarise now", "Shrnout teď"),
  takeOver: () => t("Take over", "Převzít"),
  tasks: () => t("Tasks", "Úkoly"),
  templates: () => t("Request templates", "Šablony požadavků"),
  terminal: () => t("Terminal", "Terminál"),
  test: () => t("Test", "Vyzkoušet"),
  toolServers: () => `${t("Connections", "Propojení")} › ${t("Tool servers", "Servery nástrojů")}`,
  tryAgain: () => t("Try again", "Zkusit znovu"),
  turnIntoText: () => t("Turn it into text", "Převést na text"),
  undo: () => t("Undo", "Vrátit zpět"),
  updates: () => `${t("Help", "Nápověda")} › ${t("Updates", "Aktualizace")}`,
  useKey: () => t("Use a key", "Použít klíč"),
  wentOut: () => t("Went out", "Vyšlo"),
  withdraw: () => t("Withdraw", "Vzít zpět"),
  withTeam: () => t("With a team", "S týmem"),
  work: () => t("Work", "Práce"),
  workflows: () => `${t("Catalog", "Katalog")} › ${t("Workflows", "Pracovní postupy")}`,
  whoChecks: () => t("Who checks its answers", "Kdo kontroluje jeho odpovědi"),
  worksFreely: () => t("Works freely", "Pracuje volně"),
  worksInFolder: () => t("Works in its folder", "Pracuje ve své složce"),
  writeWithAgent: () => t("Write with an agent", "Napsat s agentem"),
};

/** The names that are pages, with their routes. */
const pageRoutes: Record<string, Parameters<typeof linkTo>> = {
  accounts: ["connections", "accounts"],
  agenda: ["plan", "calendar"],
  agents: ["agents"],
  appearance: ["settings", "look"],
  backups: ["settings", "copies"],
  boards: ["projects", "boards"],
  business: ["contacts", "business"],
  calendars: ["connections", "calendars"],
  chats: ["chat"],
  contacts: ["contacts"],
  feedback: ["help", "feedback"],
  folders: ["settings", "folders"],
  gallery: ["agents", "gallery"],
  github: ["connections", "github"],
  ideas: ["plan", "ideas"],
  import: ["settings", "import"],
  journal: ["plan", "journal"],
  languagePages: ["settings", "general"],
  lock: ["settings", "lock"],
  marketingGuides: ["promotion", "guides"],
  mediaLibrary: ["promotion", "library"],
  news: ["catalog", "news"],
  notifications: ["settings", "notifications"],
  projects: ["projects"],
  reception: ["reception"],
  settings: ["settings"],
  skills: ["agents", "skills"],
  statistics: ["work", "statistics"],
  storage: ["settings", "storage"],
  tasks: ["plan", "tasks"],
  toolServers: ["connections", "servers"],
  updates: ["help", "updates"],
  work: ["work"],
};

/** Splits a step into text and names of things in the window, which alternate. Pages have an address. */
export const parseStep = (step: string): { text: string; href?: string }[] =>
  step.split(/\{(\w+)\}/).map((piece, index) => {
    if (index % 2 === 0) return { text: piece };
    return { text: names[piece]?.() ?? piece, href: pageRoutes[piece] && linkTo(...pageRoutes[piece]) };
  });

/** Searches the guide. Without a result, retries with shortened words, so that "letters" finds "letter". */
export function searchGuide(guide: Guide, search: string, maxShortenings = 3): [string, Topic][] {
  const matches = createMatcher(search);
  const words = ({ t, k, s, n = "" }: Topic) =>
    [t, k, ...[...s, n].flatMap(parseStep).map(({ text }) => text)].join(" ");
  const found = Object.entries(guide.a).filter(([, topic]) => matches(words(topic)));
  if (found.length > 0 || maxShortenings === 0) return found;
  return searchGuide(guide, search.replace(/(?<=\S{5})\S(?!\S)/g, ""), maxShortenings - 1);
}
