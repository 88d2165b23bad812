import { type Message, type Sender, type StoredFile, type Task, secondsOf } from "../../bridge/records";
import { askedOf, isOver, isShown } from "../../bridge/runs";

export interface From {
  agent: Sender;
  /** The message answers a question of this chat's agent. */
  answers: boolean;
}

/** A message from the user or another agent. */
export interface Asked {
  kind: "asked";
  key: string;
  from?: From;
  text: string;
  files: StoredFile[];
  /** Written while the agent was working on an earlier message. */
  added: boolean;
  message?: Message;
  /** The run that contains the text, if no message is stored. */
  task?: Task;
}

/** An answer, either complete or in progress. */
export interface Answered {
  kind: "answered";
  key: string;
  task?: Task;
  message?: Message;
}

/** Text that was not addressed to anybody. It is collapsed. */
export interface Aside {
  kind: "aside";
  key: string;
  title: string;
  text: string;
  message: Message;
}

/** A note from Tavrel about a run. */
export interface Note {
  kind: "note";
  key: string;
  text: string;
  message: Message;
}

/** The work of the team that received the message above. */
interface ByTeam {
  kind: "team";
  key: string;
  run: string;
}

export type Entry = Asked | Answered | Aside | Note | ByTeam;

/** `aside` is the title if the message is collapsed. */
type Said = Message & { aside?: string };

interface Facts {
  taskId?: string;
  followUpOf?: string;
  attachments?: StoredFile[] | null;
  askedBy?: Sender | null;
  answeredBy?: Sender | null;
  teamRunId?: string;
  tavrelNote?: boolean;
}

const fromOf = ({ askedBy, answeredBy }: Pick<Facts, "askedBy" | "answeredBy">): From | undefined =>
  answeredBy ? { agent: answeredBy, answers: true } : askedBy ? { agent: askedBy, answers: false } : undefined;

const factsOf = ({ metadata }: Message) => (metadata ?? {}) as Facts;

function readMessage(message: Said, tasks: Map<string, Task>): Entry {
  if (message.aside) return { kind: "aside", key: message.id, title: message.aside, text: message.text, message };
  const { taskId, followUpOf, attachments, tavrelNote, ...senders } = factsOf(message);
  if (tavrelNote) return { kind: "note", key: message.id, text: message.text, message };
  const from = fromOf(senders);
  if (message.role === "assistant" && !from)
    return { kind: "answered", key: `answer-${taskId ?? message.id}`, task: tasks.get(taskId ?? ""), message };
  const key = taskId && message.role === "user" ? `asked-${taskId}` : message.id;
  return {
    kind: "asked",
    key,
    from,
    text: message.text,
    files: attachments ?? [],
    added: !!followUpOf,
    message,
  };
}

const asked = (task: Task): Asked => ({
  kind: "asked",
  key: `asked-${task.id}`,
  from: fromOf(task),
  text: askedOf(task),
  files: task.attachments ?? [],
  added: false,
  task,
});

/**
 * Returns the entries of a conversation: the stored messages, and between them the runs without a stored answer,
 * because they wait, work, were stopped or failed.
 */
export function buildTimeline(messages: readonly Said[], all: readonly Task[]): Entry[] {
  const tasks = new Map(all.map((task) => [task.id, task]));
  const spoken = messages.filter(({ role, aside }) => aside || role === "user" || role === "assistant");
  const placed: { place: number; entry: Entry }[] = [];
  const answered = new Set<string>();
  const askedAt = new Map<string, number>();
  const lastOf = new Map<string, number>();
  // Compares rowids if possible, since timestamps are whole seconds and the clock may have been set back.
  const isEarlier = (message: Said, task: Task) => {
    const asked = tasks.get(factsOf(message).taskId ?? "")?.row;
    return asked === undefined ? secondsOf(message.timestamp) <= task.createdAt : asked <= (task.row ?? Infinity);
  };
  spoken.forEach((message, place) => {
    const { taskId, followUpOf, teamRunId, tavrelNote } = factsOf(message);
    if (tavrelNote) {
      // A note is not an answer, which can still follow.
    } else if (message.role === "assistant") answered.add(taskId ?? "");
    else if (taskId) askedAt.set(taskId, place);
    lastOf.set(followUpOf ?? taskId ?? "", place);
    placed.push({ place, entry: readMessage(message, tasks) });
    if (teamRunId && message.role === "user")
      placed.push({ place: place + 0.2, entry: { kind: "team", key: teamRunId, run: teamRunId } });
  });
  for (const task of all) {
    if (answered.has(task.id) || !isShown(task)) continue;
    const answer: Answered = { kind: "answered", key: `answer-${task.id}`, task };
    const question = askedAt.get(task.id);
    if (question !== undefined) {
      // Messages that are added while the answer grows are below it, where the user is looking.
      placed.push({ place: (isOver(task) ? lastOf.get(task.id)! : question) + 0.3, entry: answer });
      continue;
    }
    const place = spoken.findLastIndex((message) => isEarlier(message, task)) + 0.6;
    if (!task.continued && !task.switchedForTask && !task.reviewOf) placed.push({ place, entry: asked(task) });
    placed.push({ place, entry: answer });
  }
  return placed.sort((left, right) => left.place - right.place).map(({ entry }) => entry);
}
