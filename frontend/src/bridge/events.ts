import { inWindow } from "./call";
import type { ActivityEntry, Attempt, PlanStep } from "./records";

/** The events of the back end. A view adds its own through declaration merging. */
export interface Events {
  "quarn:task-progress": TaskProgress;
  /** Schedules and workflows have started by themselves, or could not. */
  "quarn:schedules-fired": { id?: string; taskId?: string; error?: string; workflows?: true }[];
  "tavrel:drag-enter": Dragged;
  "tavrel:drag-over": Dragged;
  "tavrel:drag-leave": Dragged;
  "tavrel:drag-drop": Dragged;
  /** Raised by the page itself when events may have been missed. */
  "bridge:reconnected": null;
}

/** Files, and where on the page they are. */
export interface Dragged {
  paths: string[];
  x: number;
  y: number;
}

export interface TaskProgress {
  id?: string;
  delta?: string;
  /** The whole text so far: what was sent of it before no longer counts. */
  partialOutput?: string;
  activity?: ActivityEntry[];
  /** What one of its commands printed. */
  printed?: { call: string; text: string; failed?: boolean };
  plan?: PlanStep[];
  attempts?: Attempt[];
  status?: string;
  error?: string;
}

interface Emitted {
  event: string;
  payload: unknown;
}

const emit = (detail: Emitted) => window.dispatchEvent(new CustomEvent<Emitted>("tavrel-event", { detail }));

let source: EventSource | undefined;

function connect() {
  if (source || inWindow() || typeof EventSource === "undefined") return;
  source = new EventSource("/bridge/events");
  let lost = false;
  source.onmessage = ({ data }) => emit(JSON.parse(data));
  source.onerror = () => (lost = true);
  source.onopen = () => {
    if (lost) emit({ event: "bridge:reconnected", payload: null });
    lost = false;
  };
}

/** Calls the handler for every event of that name; returns what ends it. */
export function listen<Name extends keyof Events>(name: Name, handler: (payload: Events[Name]) => void): () => void {
  connect();
  const receive = ({ detail }: CustomEvent<Emitted>) => {
    if (detail.event === name) handler(detail.payload as Events[Name]);
  };
  window.addEventListener("tavrel-event", receive as EventListener);
  return () => window.removeEventListener("tavrel-event", receive as EventListener);
}
