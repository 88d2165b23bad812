import { isInAppWindow } from "./call";
import type { ActivityEntry, Attempt, PlanStep } from "./records";

/** Events of the back end. A view adds its own through declaration merging. */
export interface Events {
  "quarn:task-progress": TaskProgress;
  /** Schedules and workflows that have started automatically, or failed to. */
  "quarn:schedules-fired": { id?: string; taskId?: string; error?: string; workflows?: true }[];
  "tavrel:drag-enter": FileDrag;
  "tavrel:drag-over": FileDrag;
  "tavrel:drag-leave": FileDrag;
  "tavrel:drag-drop": FileDrag;
  /** Dispatched by the page itself after a reconnection, since events may have been missed. */
  "bridge:reconnected": null;
}

/** Dragged files and their position on the page. */
export interface FileDrag {
  paths: string[];
  x: number;
  y: number;
}

export interface TaskProgress {
  id?: string;
  delta?: string;
  /** The complete text so far. Replaces all text sent before. */
  partialOutput?: string;
  activity?: ActivityEntry[];
  /** Output of one of the run's commands. */
  printed?: { call: string; text: string; failed?: boolean };
  plan?: PlanStep[];
  attempts?: Attempt[];
  status?: string;
  error?: string;
}

interface EventDetail {
  event: string;
  payload: unknown;
}

const emit = (detail: EventDetail) => window.dispatchEvent(new CustomEvent<EventDetail>("tavrel-event", { detail }));

let source: EventSource | undefined;

function connect() {
  if (source || isInAppWindow() || typeof EventSource === "undefined") return;
  source = new EventSource("/bridge/events");
  let lost = false;
  source.onmessage = ({ data }) => emit(JSON.parse(data));
  source.onerror = () => (lost = true);
  source.onopen = () => {
    if (lost) emit({ event: "bridge:reconnected", payload: null });
    lost = false;
  };
}

/** Calls the handler for every event with this name. Returns a function that removes it. */
export function listen<Name extends keyof Events>(name: Name, handler: (payload: Events[Name]) => void): () => void {
  connect();
  const receive = ({ detail }: CustomEvent<EventDetail>) => {
    if (detail.event === name) handler(detail.payload as Events[Name]);
  };
  window.addEventListener("tavrel-event", receive as EventListener);
  return () => window.removeEventListener("tavrel-event", receive as EventListener);
}
