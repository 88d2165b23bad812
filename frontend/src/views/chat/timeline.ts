import { type Message, type Sender, type StoredFile, type Task, parseTimestamp } from "../../bridge/records";
import { userPromptOf, isOver, isShown } from "../../bridge/runs";

export interface MessageSender {
  agent: Sender;
  /** The message answers a question of this chat's agent. */
  answers: boolean;
}

/** A message from the user or another agent. */
export interface RequestEntry {
  kind: "request";
  key: string;
  from?: MessageSender;
  text: string;
  files: StoredFile[];
  /** Written while the agent was working on an earlier message. */
  added: boolean;
  message?: Message;
  /** The run that contains the text, if no message is stored. */
  task?: Task;
}

/** An answer, either complete or in progress. */
export interface AnswerEntry {
  kind: "answer";
  key: string;
  task?: Task;
  message?: Message;
}

/** Text that was not addressed to anybody. It is collapsed. */
export interface CollapsedEntry {
  kind: "collapsed";
  key: string;
  title: string;
  text: string;
  message: Message;
}

/** A note from Tavrel about a run. */
export interface NoteEntry {
  kind: "note";
  key: string;
  text: string;
  message: Message;
}

/** The work of the team that received the message above. */
interface TeamEntry {
  kind: "team";
  key: string;
  run: string;
}

export type Entry = RequestEntry | AnswerEntry | CollapsedEntry | NoteEntry | TeamEntry;

/** `collapsedTitle` is set if the message is collapsed. */
type TimelineMessage = Message & { collapsedTitle?: string };

interface Metadata {
  taskId?: string;
  followUpOf?: string;
  attachments?: StoredFile[] | null;
  askedBy?: Sender | null;
  answeredBy?: Sender | null;
  teamRunId?: string;
  tavrelNote?: boolean;
}

const senderOf = ({ askedBy, answeredBy }: Pick<Metadata, "askedBy" | "answeredBy">): MessageSender | undefined =>
  answeredBy ? { agent: answeredBy, answers: true } : askedBy ? { agent: askedBy, answers: false } : undefined;

const metadataOf = ({ metadata }: Message) => (metadata ?? {}) as Metadata;

function readMessage(message: TimelineMessage, tasks: Map<string, Task>): Entry {
  if (message.collapsedTitle)
    return { kind: "collapsed", key: message.id, title: message.collapsedTitle, text: message.text, message };
  const { taskId, followUpOf, attachments, tavrelNote, ...senders } = metadataOf(message);
  if (tavrelNote) return { kind: "note", key: message.id, text: message.text, message };
  const from = senderOf(senders);
  if (message.role === "assistant" && !from)
    return { kind: "answer", key: `answer-${taskId ?? message.id}`, task: tasks.get(taskId ?? ""), message };
  const key = taskId && message.role === "user" ? `asked-${taskId}` : message.id;
  return {
    kind: "request",
    key,
    from,
    text: message.text,
    files: attachments ?? [],
    added: !!followUpOf,
    message,
  };
}

const toRequestEntry = (task: Task): RequestEntry => ({
  kind: "request",
  key: `asked-${task.id}`,
  from: senderOf(task),
  text: userPromptOf(task),
  files: task.attachments ?? [],
  added: false,
  task,
});

/**
 * Returns the entries of a conversation: the stored messages, and between them the runs without a stored answer,
 * because they wait, work, were stopped or failed.
 */
export function buildTimeline(messages: readonly TimelineMessage[], all: readonly Task[]): Entry[] {
  const tasks = new Map(all.map((task) => [task.id, task]));
  const visible = messages.filter(
    ({ role, collapsedTitle }) => collapsedTitle || role === "user" || role === "assistant",
  );
  const positioned: { position: number; entry: Entry }[] = [];
  const answered = new Set<string>();
  const askedAt = new Map<string, number>();
  const lastOf = new Map<string, number>();
  // Compares rowids if possible, since timestamps are whole seconds and the clock may have been set back.
  const isEarlier = (message: TimelineMessage, task: Task) => {
    const asked = tasks.get(metadataOf(message).taskId ?? "")?.row;
    return asked === undefined ? parseTimestamp(message.timestamp) <= task.createdAt : asked <= (task.row ?? Infinity);
  };
  visible.forEach((message, position) => {
    const { taskId, followUpOf, teamRunId, tavrelNote } = metadataOf(message);
    if (tavrelNote) {
      // A note is not an answer, which can still follow.
    } else if (message.role === "assistant") answered.add(taskId ?? "");
    else if (taskId) askedAt.set(taskId, position);
    lastOf.set(followUpOf ?? taskId ?? "", position);
    positioned.push({ position, entry: readMessage(message, tasks) });
    if (teamRunId && message.role === "user")
      positioned.push({ position: position + 0.2, entry: { kind: "team", key: teamRunId, run: teamRunId } });
  });
  for (const task of all) {
    if (answered.has(task.id) || !isShown(task)) continue;
    const answer: AnswerEntry = { kind: "answer", key: `answer-${task.id}`, task };
    const question = askedAt.get(task.id);
    if (question !== undefined) {
      // Messages that are added while the answer grows are below it, where the user is looking.
      positioned.push({ position: (isOver(task) ? lastOf.get(task.id)! : question) + 0.3, entry: answer });
      continue;
    }
    const position = visible.findLastIndex((message) => isEarlier(message, task)) + 0.6;
    if (!task.continued && !task.switchedForTask && !task.reviewOf)
      positioned.push({ position, entry: toRequestEntry(task) });
    positioned.push({ position, entry: answer });
  }
  return positioned.sort((left, right) => left.position - right.position).map(({ entry }) => entry);
}
