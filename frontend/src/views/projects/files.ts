import { call } from "../../bridge/call";
import { go } from "../../frame/place";
import { fileName } from "../../parts/FileChip";
import { notify, report } from "../../parts/Toast";
import { counted, t } from "../../texts";
import { attachTo } from "../chat/files";
import { isDocument, letAgentsKnow } from "./documents";

/** Where a project's files are: its own folder, the one in which agents work, and what went along with messages. */
export const places = {
  own: () => t("Files", "Soubory"),
  work: () => t("What agents are working on", "Na čem pracují agenti"),
  chats: () => t("From the chats", "Z chatů"),
};
export type Place = keyof typeof places;
export const isPlace = (name: string | undefined): name is Place => name !== undefined && Object.hasOwn(places, name);

interface Folder {
  place: Place;
  /** The way to it from the top of its place. */
  folder: string;
  path: string;
  /** "bytes changed name/" of each thing in it. */
  items: string;
  /** Of the chat that the files went along with. */
  title: string;
  /** How many there are, also when only the latest are listed. */
  count?: number;
}

export interface Listing {
  folders: Folder[];
  /** Whether the other places of the project hold anything. */
  work?: boolean;
  chats?: boolean;
  /** There are more of that name than are listed. */
  more?: boolean;
}

interface Actions {
  list: {
    payload: { projectId: string; place?: Place; folder?: string; find?: string; latest?: number };
    result: Listing;
  };
  add: { payload: { projectId: string; folder: string; paths: string[] }; result: string[] };
  open: { payload: { path: string }; result: true | { shown: true } };
  reveal: { payload: { path: string }; result: true };
  preview: { payload: { path: string }; result: string | null };
  openFolder: { payload: { projectId: string }; result: { folder: string } };
}

export const filesAction = <Name extends keyof Actions>(action: Name, payload: Actions[Name]["payload"]) =>
  call("files_action", { action, payload }) as Promise<Actions[Name]["result"]>;

export interface Entry {
  name: string;
  /** Missing for a folder. */
  bytes?: number;
  changed: number;
  in: Folder;
}

export const pathOf = (entry: Entry) => `${entry.in.path}/${entry.name}`;

/** The address of a folder below the project's files. */
export const wayInto = (entry: Entry) => [
  entry.in.place,
  ...(entry.in.folder ? entry.in.folder.split("/") : []),
  entry.name,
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
        in: folder,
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

/** The names come in their order already. */
export function entriesOf({ folders }: Listing, order: Order): Entry[] {
  const entries = folders.flatMap(entriesIn);
  const { by } = orders[order];
  return by ? entries.sort((left, right) => by(right) - by(left)) : entries;
}

/** Copies files into the project's folder and names what did not come along. */
export async function addFiles(projectId: string, folder: string, paths: readonly string[]): Promise<void> {
  const left: string[] = [];
  const added: string[] = [];
  let problem: unknown;
  for (const path of paths) {
    try {
      const copies = await filesAction("add", { projectId, folder, paths: [path] });
      if (copies.length > 0) added.push(...copies);
      else left.push(fileName(path));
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
            run: () => letAgentsKnow(projectId, documents),
          }
        : undefined,
    );
  if (left.length > 0)
    report(
      t(
        "Only files can be added, so this was left out: {0}",
        "Přidat jde jen soubory, vynecháno: {0}",
        left.join(", "),
      ),
    );
  if (problem !== undefined) report(problem);
}

export async function openEntry(path: string): Promise<void> {
  const outcome = await filesAction("open", { path });
  if (outcome !== true)
    notify(
      t(
        "Programs can't be started from here, so the file is shown in its folder.",
        "Programy se odsud nespouštějí; soubor se ukázal ve své složce.",
      ),
    );
}

/** A new chat of the project that begins with the file. */
export function askAbout(projectId: string, path: string) {
  attachTo("new", [path]);
  go("chat", "new", "", projectId);
}
