import { useEffect, useRef } from "react";
import { call } from "../../bridge/call";
import type { Account, Conversation, Organization, Task } from "../../bridge/records";
import { askedOf, decideRun } from "../../bridge/runs";
import { loadWholeRun } from "../../bridge/wholeRuns";
import { refreshWorkspace, workspace, workspaceCall } from "../../bridge/workspace";
import { currentLanguage } from "../../texts";
import { reloadChats } from "./list";

/** What the person chose for one chat; what is missing is left to the agent and the account. */
export type ChatChoice = NonNullable<Organization["chatChoice"]>;

const none: ChatChoice = {};

/** What the person has chosen for a chat. Without its account nothing of it holds. */
export function choiceOf(
  organization: Pick<Organization, "chatChoice"> | undefined,
  accounts: readonly Account[],
): ChatChoice {
  const choice = organization?.chatChoice ?? none;
  const account = accounts.find(({ id }) => id === choice.accountId);
  return choice.accountId && account?.status !== "connected" ? none : choice;
}

export interface Message {
  text: string;
  files?: string[];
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

/**
 * Sends a message; the back end finds who answers in the chat. The answer is the run that took it, which may be one that
 * was already working.
 */
export async function send(conversationId: string, message: Message) {
  const { text, files, agentId = "", branch, waitsFor, continueFrom, again } = message;
  const task = await call("create_run", {
    conversationId,
    accountId: "",
    agentId,
    model: "",
    prompt: text,
    includeContext: true,
    includeHistory: true,
    attachments: files?.length ? files : null,
    branch,
    dependsOn: waitsFor ? [waitsFor] : null,
    continueFrom,
    again,
    language: currentLanguage(),
  });
  void reloadChats(); // the chat comes first now
  await refreshWorkspace();
  return task;
}

/** Sends what a run was asked once more. */
export async function retry(chat: string, task: Task, branch?: string) {
  return send(chat, {
    text: askedOf(task.cut ? await loadWholeRun(task.id) : task),
    files: task.attachments?.map(({ path }) => path) ?? task.chosenFiles,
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
  const project = workspace.get().projects.find(({ id }) => id === projectId)?.id ?? ""; // a task may name one that is gone
  const { id } = await workspaceCall("newConversation", {
    accountId: choice.accountId ?? "",
    agentId,
    projectId: project,
    title,
  });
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
  const task = await send(chat.id, { text, agentId }).catch(async (refusal) => {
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
