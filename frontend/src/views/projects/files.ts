import { call } from "../../bridge/call";
import { prepareMessage } from "../../frame/newMessage";
import { fileName } from "../../components/FileChip";
import { notify, report } from "../../components/Toast";
import { counted, currentLanguage, t } from "../../texts";
import { createMatcher } from "../../texts/textSearch";
import { type Document, type KnownDocuments, isDocument, addDocuments } from "./documents";

const files = () => t("Files", "Soubory");
/**
 * Locations of a project's files. `own` is the user's folder and `work` the one in which agents work; both are shown as
 * one list. `chats` are files that were sent with messages.
 */
export const places = { all: files, own: files, work: files, chats: () => t("From the chats", "Z chatů") };
export type Place = keyof typeof places;
export const isPlace = (name: string | undefined): name is Place => name !== undefined && Object.hasOwn(places, name);

interface Folder {
  place: Place;
  /** Path from the top of its place. */
  folder: string;
  path: string;
  /** "bytes changed name/" for each entry. Folders have "-" instead of bytes. */
  items: string;
  /** Title of the chat in which the files were sent. */
  title: string;
}

export interface Listing {
  folders: Folder[];
  /** The folder that was chosen for the project doesn't exist. */
  gone?: boolean;
  /** Whether any files were sent with messages. */
  chats?: boolean;
  /** More files match the name than are listed. */
  more?: boolean;
}

interface Actions {
  list: {
    payload: { projectId: string; place: Place; folder?: string; find?: string };
    result: Listing;
  };
  add: { payload: { projectId: string; place: Place; folder: string; paths: string[] }; result: string[] };
  open: { payload: { projectId: string; path: string }; result: true | { shown: true } };
  reveal: { payload: { projectId: string; path: string }; result: true };
  preview: { payload: { projectId: string; path: string }; result: string | null };
  openFolder: { payload: { projectId: string }; result: { folder: string } };
}

export const filesAction = <Name extends keyof Actions>(action: Name, payload: Actions[Name]["payload"]) =>
  call("files_action", { action, payload }) as Promise<Actions[Name]["result"]>;

export interface Entry {
  name: string;
  /** Undefined for a folder. */
  bytes?: number;
  changed: number;
  /** The folder that contains it. Undefined for a document whose file is elsewhere. */
  parent?: Folder;
  /** The document that agents know of this file. */
  document?: Document;
}

/** Returns the path of a file. For a document without a file, returns a unique key. */
export const pathOf = (entry: Entry) => `${entry.parent?.path ?? entry.document?.id}/${entry.name}`;

/** Returns the route of a folder within the project's files. */
export const folderRoute = (name: string, { place, folder }: Folder) => [
  place,
  ...(folder ? folder.split("/") : []),
  name,
];

function entriesIn(folder: Folder): Entry[] {
  return folder.items
    .split("/")
    .slice(0, -1)
    .map((row) => {
      const first = row.indexOf(" ");
      const second = row.indexOf(" ", first + 1);
      const bytes = row.slice(0, first);
      return {
        name: row.slice(second + 1),
        bytes: bytes === "-" ? undefined : Number(bytes),
        changed: Number(row.slice(first + 1, second)),
        parent: folder,
      };
    });
}

const byName: { label: () => string; by?: (entry: Entry) => number } = { label: () => t("Name", "Název") };
export const orders = {
  name: byName,
  newest: { label: () => t("Newest", "Nejnovější"), by: ({ changed }: Entry) => changed },
  largest: { label: () => t("Largest", "Největší"), by: ({ bytes = 0 }: Entry) => bytes },
};
export type Order = keyof typeof orders;

export const nameOf = ({ title }: Document) => title || t("Document", "Dokument");

/** Whether the document still matches the file. Agents know the text that the file had when it was added. */
const matchesFile = ({ bytes, addedAt }: Document, file: Entry) =>
  bytes === file.bytes && file.changed <= (addedAt ?? 0);

/** Marks the files that agents know. If all files of a project are listed, adds its other documents. */
function withDocuments(files: Entry[], { own, shared }: KnownDocuments, find: string | undefined): Entry[] {
  const unmatched = new Set(own);
  const named = new Map<string | null, Document[]>();
  for (const one of [...own, ...shared]) named.set(one.title, [...(named.get(one.title) ?? []), one]);
  const marked = files.map((file) => {
    const documents = (named.get(file.name) ?? []).filter((document) => matchesFile(document, file));
    documents.forEach((document) => unmatched.delete(document));
    return documents.length > 0 ? { ...file, document: documents[0] } : file;
  });
  if (find === undefined) return marked;
  const isFound = createMatcher(find);
  for (const document of unmatched) {
    const name = nameOf(document);
    if (isFound(name)) marked.push({ name, bytes: document.bytes ?? 0, changed: document.addedAt ?? 0, document });
  }
  return marked;
}

/** Sorts folders first, like the listing of each folder. */
function sortByName(entries: Entry[]): Entry[] {
  const { compare } = new Intl.Collator(currentLanguage(), { numeric: true });
  const isFile = ({ bytes }: Entry) => Number(bytes !== undefined);
  return entries.sort((left, right) => isFile(left) - isFile(right) || compare(left.name, right.name));
}

/** Returns the contents of a folder. `find` searches the whole project instead; an empty text matches all. */
export function entriesOf({ folders }: Listing, known: KnownDocuments, order: Order, find?: string): Entry[] {
  const files = folders.flatMap(entriesIn);
  const entries = withDocuments(files, known, find);
  const { by } = orders[order];
  if (by) return entries.sort((left, right) => by(right) - by(left));
  // The entries of a single folder are already sorted by name.
  return find === "" && (folders.length > 1 || entries.length > files.length) ? sortByName(entries) : entries;
}

/** Copies files into the open folder, and reports those that could not be added. */
export async function addFiles(
  projectId: string,
  place: Place,
  folder: string,
  paths: readonly string[],
): Promise<void> {
  const skipped: string[] = [];
  const added: string[] = [];
  let problem: unknown;
  for (const path of paths) {
    try {
      const copies = await filesAction("add", { projectId, place, folder, paths: [path] });
      if (copies.length > 0) added.push(...copies);
      else skipped.push(fileName(path));
    } catch (failure) {
      problem = failure;
      break;
    }
  }
  const documents = added.filter(isDocument);
  if (added.length > 0)
    notify(
      counted(
        added.length,
        ["{0} file added", "{0} files added"],
        ["{0} soubor přidán", "{0} soubory přidány", "{0} souborů přidáno"],
      ),
      documents.length > 0
        ? {
            label: t("Let agents use it", "Zpřístupnit agentům"),
            run: () => addDocuments(projectId, documents),
          }
        : undefined,
    );
  if (skipped.length > 0)
    report(
      t(
        "Only files can be added, so this was left out: {0}",
        "Přidat jde jen soubory, vynecháno: {0}",
        skipped.join(", "),
      ),
    );
  if (problem !== undefined) report(problem);
}

/** Opens a folder of the project in the file manager. Creates the project's own folder if it is missing. */
export const showFolder = (projectId: string, { place, folder, path }: Folder) =>
  projectId && place === "own" && !folder
    ? filesAction("openFolder", { projectId })
    : filesAction("open", { projectId, path });

export async function openFile(projectId: string, path: string): Promise<void> {
  const outcome = await filesAction("open", { projectId, path });
  if (outcome !== true)
    notify(
      t(
        "Programs can't be started from here, so the file is shown in its folder.",
        "Programy se odsud nespouštějí; soubor se ukázal ve své složce.",
      ),
    );
}

/** Begins a chat in the project with the file attached. */
export const askAbout = (projectId: string, path: string) => prepareMessage("", "", projectId, [path]);
