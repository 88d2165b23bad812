import { call } from "../../bridge/call";
import { createStore, loaderOf } from "../../bridge/store";
import { refreshWorkspace, saveRecord } from "../../bridge/workspace";
import { beginMessage } from "../../frame/newMessage";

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
const act = (action: string, payload: object = {}) =>
  call("ideas_action", { action, payload: { ...payload, confirmed: true } });

const ideasIn = (list: unknown): State => ({ ideas: (list as { tasks: Idea[] }).tasks });

export const loadIdeas = loaderOf(ideasState, async () => ideasIn(await act("list")));

const change =
  <Given extends object>(action: string) =>
  async (given: Given): Promise<Idea> => {
    try {
      return (await act(action, given)) as Idea;
    } finally {
      await loadIdeas(); // others may have removed it meanwhile
    }
  };

const add = change<{ text: string; sourceId: string }>("add");
const newSource = () => `tavrel-${crypto.randomUUID()}`;
/** The last request, until it is known to have arrived. A shared list detects a repeated one by its source. */
let sent = { text: "", sourceId: "" };

export async function addIdea(text: string): Promise<Idea> {
  if (sent.text !== text) sent = { text, sourceId: newSource() };
  const idea = await add(sent);
  sent = { text: "", sourceId: "" };
  return idea;
}
export const rewriteIdea = change<{ id: string; text: string }>("edit");
export const markIdea = change<{ id: string; done: boolean }>("toggle");
export const removeIdea = change<{ id: string }>("delete");

export async function bringBack({ title, done }: Idea): Promise<void> {
  const { id } = await addIdea(title);
  if (done) await markIdea({ id, done });
}

export const linkRow = "zelmail-ideas";

export async function shareIdeas(url: string, token: string): Promise<void> {
  await saveRecord("settings", { id: linkRow, enabled: true, url, token });
  ideasState.set({});
  await loadIdeas();
}

export async function keepIdeasHere(): Promise<void> {
  ideasState.set(ideasIn(await act("disconnect")));
  await refreshWorkspace();
}

/** Begins a chat with the idea. It is added below the text that is already in the field. */
export const talkOver = ({ title }: Idea) => beginMessage(title);
