import { call } from "../../bridge/call";
import { changeKept } from "../../bridge/interfaceState";
import { createStore, loaderOf } from "../../bridge/store";
import { refreshWorkspace, saveRecord } from "../../bridge/workspace";
import { go } from "../../frame/place";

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

// A press on a button that says what it does is the person's yes.
const act = (action: string, payload: object = {}) =>
  call("ideas_action", { action, payload: { ...payload, confirmed: true } });

const ideasIn = (list: unknown): State => ({ ideas: (list as { tasks: Idea[] }).tasks });

export const loadIdeas = loaderOf(ideasState, async () => ideasIn(await act("list")));

const change =
  <Given extends object>(action: string) =>
  async (given: Given): Promise<Idea> => {
    const idea = (await act(action, given)) as Idea;
    await loadIdeas();
    return idea;
  };

/** By the `sourceId` a shared list knows an idea that is sent a second time. */
export const addIdea = change<{ text: string; sourceId: string }>("add");
export const rewriteIdea = change<{ id: string; text: string }>("edit");
export const markIdea = change<{ id: string; done: boolean }>("toggle");
export const removeIdea = change<{ id: string }>("delete");

export const newSource = () => `tavrel-${crypto.randomUUID()}`;

export async function bringBack({ title, done }: Idea): Promise<void> {
  const { id } = await addIdea({ text: title, sourceId: newSource() });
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

/** The idea stands in the field of a new chat, below what was written there already. */
export function talkOver({ title }: Idea): void {
  changeKept("chatDrafts", (drafts) => {
    const written = drafts?.new;
    return { ...drafts, new: typeof written === "string" && written ? `${written}\n\n${title}` : title };
  });
  go("chat", "new");
}
