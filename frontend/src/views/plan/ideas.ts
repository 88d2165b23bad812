import { call } from "../../bridge/call";
import { createStore, createLoader } from "../../bridge/store";
import { refreshWorkspace, saveRecord } from "../../bridge/workspace";
import { prepareMessage } from "../../frame/newMessage";

export interface Idea {
  id: string;
  title: string;
  done: boolean;
}

interface State {
  ideas?: Idea[];
  problem?: unknown;
}
export const ideasState = createStore<State>({});

// Pressing a button that names the action counts as the user's confirmation.
const ideaAction = (action: string, payload: object = {}) =>
  call("ideas_action", { action, payload: { ...payload, confirmed: true } });

const toState = (list: unknown): State => ({ ideas: (list as { tasks: Idea[] }).tasks });

export const loadIdeas = createLoader(ideasState, async () => toState(await ideaAction("list")));

const createChange =
  <Payload extends object>(action: string) =>
  async (payload: Payload): Promise<Idea> => {
    try {
      return (await ideaAction(action, payload)) as Idea;
    } finally {
      await loadIdeas(); // others may have removed it meanwhile
    }
  };

const add = createChange<{ text: string; sourceId: string }>("add");
const newSource = () => `tavrel-${crypto.randomUUID()}`;
/** The last request, until it is known to have arrived. A shared list detects a repeated one by its source. */
let lastRequest = { text: "", sourceId: "" };

export async function addIdea(text: string): Promise<Idea> {
  if (lastRequest.text !== text) lastRequest = { text, sourceId: newSource() };
  const idea = await add(lastRequest);
  lastRequest = { text: "", sourceId: "" };
  return idea;
}
export const rewriteIdea = createChange<{ id: string; text: string }>("edit");
export const setIdeaDone = createChange<{ id: string; done: boolean }>("toggle");
export const removeIdea = createChange<{ id: string }>("delete");

export async function restoreIdea({ title, done }: Idea): Promise<void> {
  const { id } = await addIdea(title);
  if (done) await setIdeaDone({ id, done });
}

export const sharingRow = "zelmail-ideas";

export async function shareIdeas(url: string, token: string): Promise<void> {
  await saveRecord("settings", { id: sharingRow, enabled: true, url, token });
  ideasState.set({});
  await loadIdeas();
}

export async function stopSharingIdeas(): Promise<void> {
  ideasState.set(toState(await ideaAction("disconnect")));
  await refreshWorkspace();
}

/** Begins a chat with the idea. It is added below the text that is already in the field. */
export const discussIdea = ({ title }: Idea) => prepareMessage(title);
