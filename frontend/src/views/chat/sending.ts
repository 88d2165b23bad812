import { useEffect, useRef } from "react";
import { call } from "../../bridge/call";
import { takesWork } from "../../bridge/limits";
import { joinProject } from "../../bridge/membership";
import { methodOf } from "../../bridge/methods";
import type { Account, Agent, Conversation, Organization, Task } from "../../bridge/records";
import { askedOf, decideRun } from "../../bridge/runs";
import { sameMembers } from "../../bridge/store";
import { loadWholeRun } from "../../bridge/wholeRuns";
import { refreshWorkspace, workspace, workspaceCall } from "../../bridge/workspace";
import { report } from "../../parts/Toast";
import { currentLanguage } from "../../texts";
import { reloadChats } from "./list";
import { organize, organized } from "./organize";

/** What the person chose for one chat; what is missing is left to the agent and the account. */
export type ChatChoice = NonNullable<Organization["chatChoice"]>;

const none: ChatChoice = {};

/**
 * What the person has chosen for a chat. Without its account nothing of it holds, and an account without a model is only
 * the one that answers.
 */
export function choiceOf(
  organization: Organization | undefined,
  accounts: readonly Account[],
  agent?: Agent,
): ChatChoice {
  const choice = organization?.chatChoice ?? none;
  if (!choice.accountId) return choice;
  if (accounts.find(({ id }) => id === choice.accountId)?.status !== "connected") return none;
  const isOfAgent = choice.accountId === agent?.accountId && choice.model === agent.model;
  return choice.model === undefined || isOfAgent ? { effort: choice.effort } : choice;
}

/** The choice with the account that answers: phones pass by one that names none. */
export function withAnswering(choice: ChatChoice, agent: Agent | undefined, accountId: string): ChatChoice {
  if (choice.accountId || accountId === "auto") return choice;
  const model = accountId === agent?.accountId ? agent.model : undefined;
  return { accountId, ...(model && { model }), ...(choice.effort && { effort: choice.effort }) };
}

const chosenFor = (chat: string) => organized.get()[chat]?.chatChoice;

/** On the phone the chat goes on as it does here. */
async function keepAnswering(choice: ChatChoice, agent: Agent, { conversationId, accountId }: Task) {
  const isLeftOpen = !agent.accountId || agent.accountId === "auto";
  if (choice.accountId || !(isLeftOpen || choice.effort)) return;
  const chatChoice = withAnswering(choice, agent, accountId);
  if (!sameMembers(chosenFor(conversationId), chatChoice)) await organize(conversationId, { chatChoice });
}

/** Whether an account can do what its agent may, as "Automatic" looks at it. */
export const canServe = (account: Account, agent: Agent | undefined, forAsking: readonly string[] = []) =>
  agent?.permission === "ask"
    ? forAsking.includes(account.id)
    : Boolean(methodOf(account).agent) || (agent?.permission ?? "read-only") === "read-only";

/** The account and model that a message goes to. */
export function routeOf(
  choice: ChatChoice,
  agent: Agent | undefined,
  chat: Pick<Conversation, "accountId" | "type"> | undefined,
  accounts: readonly Account[],
  hasFiles = false,
): { accountId: string; model: string } {
  const connected = (id: string | undefined) =>
    accounts.find((one) => one.id === id && one.status === "connected" && (!hasFiles || methodOf(one).files))?.id;
  // A chat stays with its account as long as that can answer: the agent's program remembers what was said.
  const accountId =
    choice.accountId || agent?.accountId || (chat?.type === "native" && connected(chat.accountId)) || "auto";
  const ofAgent = accountId === agent?.accountId ? agent.model : undefined;
  return { accountId, model: choice.model || ofAgent || "" };
}

export interface Message {
  text: string;
  files?: string[];
  choice: ChatChoice;
  agentId?: string;
  /** The end of the chosen way through an imported chat. */
  branch?: string;
  /** The run that has to succeed first. */
  waitsFor?: string;
  /** Goes on with what this run has left unfinished. */
  continueFrom?: string;
  /** The run that is tried once more: what another agent wrote stays that agent's. */
  again?: string;
}

/** The account that got the latest files of a chat: only there are they known. */
const whoHasFiles = (chat: string) =>
  Object.values(workspace.get().tasks).findLast(
    ({ conversationId, attachments }) => conversationId === chat && attachments?.length,
  )?.accountId;

/** Sends a message. The answer is the run that took it, which may be one that was already working. */
export async function send(chat: Pick<Conversation, "id" | "accountId" | "type">, message: Message) {
  const { text, files, choice, agentId = "", branch, waitsFor, continueFrom, again } = message;
  const { agents, accounts, accountsForAsking, settings } = workspace.get();
  const agent = agents.find(({ id }) => id === agentId);
  const able = accounts.filter((one) => canServe(one, agent, accountsForAsking));
  const stays =
    able.find(({ id }) => id === whoHasFiles(chat.id)) ??
    able.find((one) => one.id === chat.accountId && takesWork(one, settings));
  const home = { ...chat, accountId: stays?.id ?? "" };
  const route = routeOf(choice, agent, home, accounts, Boolean(files?.length));
  const account = accounts.find(({ id }) => id === route.accountId);
  const before = chosenFor(chat.id);
  const task = await call("create_run", {
    ...route,
    conversationId: chat.id,
    agentId,
    prompt: text,
    includeContext: true,
    // Agent programs look into imported chats by themselves.
    includeHistory: !(account && methodOf(account).agent),
    effort: choice.effort || null,
    attachments: files?.length ? files : null,
    branch,
    dependsOn: waitsFor ? [waitsFor] : null,
    continueFrom,
    again,
    language: currentLanguage(),
  });
  void reloadChats(); // the chat comes first now
  // Whoever has chosen anew meanwhile keeps that.
  if (agent && sameMembers(chosenFor(chat.id), before)) keepAnswering(choice, agent, task).catch(report);
  await refreshWorkspace();
  return task;
}

/** Sends what a run was asked once more. */
export async function retry(
  chat: Pick<Conversation, "id" | "accountId" | "type">,
  task: Task,
  choice: ChatChoice,
  branch?: string,
) {
  return send(chat, {
    text: askedOf(task.cut ? await loadWholeRun(task.id) : task),
    files: task.attachments?.map(({ path }) => path) ?? task.chosenFiles,
    choice,
    branch,
    agentId: task.agentId,
    again: task.id,
  });
}

/** Opens a chat for its first message, after which it is called unless it has a title. */
export async function openChat(
  agentId: string,
  projectId: string,
  choice: ChatChoice,
  title?: string,
): Promise<Conversation> {
  const { agents, accounts, projects } = workspace.get();
  const agent = agents.find(({ id }) => id === agentId);
  const { accountId } = routeOf(choice, agent, undefined, accounts);
  const project = projects.find(({ id }) => id === projectId)?.id ?? ""; // a task may name one that is gone
  await joinProject(agentId, project);
  const { id } = await workspaceCall("newConversation", { accountId, agentId, projectId: project, title });
  if (Object.values(choice).some(Boolean)) await workspaceCall("organize", { id, patch: { chatChoice: choice } });
  void reloadChats();
  return (await workspaceCall("conversation", { id })).header;
}

async function dropEmpty(id: string) {
  const { messages } = await workspaceCall("conversation", { id });
  if (messages.length === 0) await workspaceCall("deleteConversations", { ids: [id] });
  await reloadChats();
}

/**
 * Gives an agent a task in a chat of its own, by a press, which is the person's yes: also where its messages wait for
 * one. The answer is the chat's id.
 */
export async function giveTask(agentId: string, projectId: string, text: string, title?: string): Promise<string> {
  const chat = await openChat(agentId, projectId, {}, title);
  const task = await send(chat, { text, choice: {}, agentId }).catch(async (refusal) => {
    await dropEmpty(chat.id).catch(() => undefined);
    throw refusal;
  });
  if (task.status === "waiting-approval") await decideRun(task.id, true);
  return chat.id;
}

/**
 * Sends the first message of a chat. A chat whose message was refused takes the next try, and is gone when the person
 * leaves without one or begins another.
 */
export function useFirstMessage() {
  const refused = useRef<string>(undefined);
  const isLeft = useRef(false);
  const drop = () => void (refused.current && dropEmpty(refused.current).catch(() => undefined));
  useEffect(
    () => () => {
      isLeft.current = true;
      drop();
    },
    [],
  );
  return async <Sent>(chat: string, work: () => Promise<Sent>): Promise<Sent> => {
    if (refused.current !== chat) drop();
    refused.current = undefined;
    try {
      return await work();
    } catch (failure) {
      refused.current = chat;
      if (isLeft.current) drop();
      throw failure;
    }
  };
}
