import { useEffect, useRef } from "react";
import { call } from "../../bridge/call";
import type { Account, Conversation, Organization, Task } from "../../bridge/records";
import { userPromptOf, decideRun } from "../../bridge/runs";
import { loadWholeRun } from "../../bridge/wholeRuns";
import { refreshWorkspace, workspace, workspaceCall } from "../../bridge/workspace";
import { currentLanguage } from "../../texts";
import { reloadChats } from "./list";

/** The user's choices for a chat. Missing ones are left to the agent and the account. */
export type ChatChoice = NonNullable<Organization["chatChoice"]>;

const none: ChatChoice = {};

/** Returns the user's choices for a chat, none if they name an account that is no longer connected. */
export function choiceOf(
  organization: Pick<Organization, "chatChoice"> | undefined,
  accounts: readonly Account[],
): ChatChoice {
  const choice = organization?.chatChoice ?? none;
  const account = accounts.find(({ id }) => id === choice.accountId);
  return choice.accountId && account?.status !== "connected" ? none : choice;
}

export interface OutgoingMessage {
  text: string;
  files?: string[];
  agentId?: string;
  /** Id of the last message in the chosen branch of the chat. */
  branch?: string;
  /** Id of the run that has to succeed first. */
  awaitedRun?: string;
  /** Id of an unfinished run that this message continues. */
  continueFrom?: string;
  /** Id of the run to repeat. A request from another agent keeps its author. */
  repeatedRun?: string;
}

/**
 * Sends a message. The back end determines who answers. Returns the run that received the message, which can be one
 * that was already working.
 */
export async function send(conversationId: string, message: OutgoingMessage) {
  const { text, files, agentId = "", branch, awaitedRun, continueFrom, repeatedRun } = message;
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
    dependsOn: awaitedRun ? [awaitedRun] : null,
    continueFrom,
    again: repeatedRun,
    language: currentLanguage(),
  });
  void reloadChats(); // the chat is now the first in the list
  await refreshWorkspace();
  return task;
}

/** Sends the request of a run again. */
export async function retry(chat: string, task: Task, branch?: string) {
  return send(chat, {
    text: userPromptOf(task.cut ? await loadWholeRun(task.id) : task),
    files: task.attachments?.map(({ path }) => path) ?? task.chosenFiles,
    branch,
    agentId: task.agentId,
    repeatedRun: task.id,
  });
}

/** Creates a chat for its first message. Without a title, it is named after that message. */
export async function createChat(
  agentId: string,
  projectId: string,
  choice: ChatChoice,
  title?: string,
): Promise<Conversation> {
  const project = workspace.get().projects.find(({ id }) => id === projectId)?.id ?? ""; // the project may be deleted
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

async function deleteEmptyChat(id: string) {
  const { messages } = await workspaceCall("conversation", { id });
  if (messages.length === 0) await workspaceCall("deleteConversations", { ids: [id] });
  await reloadChats();
}

/**
 * Gives an agent a task in a new chat and returns the chat's id. The click counts as the user's approval, even if the
 * agent's runs wait for one.
 */
export async function assignTask(agentId: string, projectId: string, text: string, title?: string): Promise<string> {
  const chat = await createChat(agentId, projectId, {}, title);
  const task = await send(chat.id, { text, agentId }).catch(async (problem) => {
    await deleteEmptyChat(chat.id).catch(() => undefined);
    throw problem;
  });
  if (task.status === "waiting-approval") await decideRun(task.id, true);
  return chat.id;
}

/**
 * Returns a function that sends the first message of a chat. If the message is refused, the chat is used for the next
 * try. It is deleted when the user leaves without one or begins another chat.
 */
export function useFirstMessage() {
  const failedChat = useRef<string>(undefined);
  const isUnmounted = useRef(false);
  const drop = () => void (failedChat.current && deleteEmptyChat(failedChat.current).catch(() => undefined));
  useEffect(
    () => () => {
      isUnmounted.current = true;
      drop();
    },
    [],
  );
  return async <Sent>(chat: string, work: () => Promise<Sent>): Promise<Sent> => {
    if (failedChat.current !== chat) drop();
    failedChat.current = undefined;
    try {
      return await work();
    } catch (failure) {
      failedChat.current = chat;
      if (isUnmounted.current) drop();
      throw failure;
    }
  };
}
