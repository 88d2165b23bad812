import { call } from "../../bridge/call";

declare module "../../bridge/commands" {
  interface Results {
    journal_action: unknown;
  }
}

export interface JournalItem {
  at: number;
  status: "completed" | "failed";
  agent: string;
  agentId: string | null;
  project: string;
  title: string;
  conversationId: string | null;
  scheduleId?: string | null;
}

interface JournalDay {
  day: string;
  done: number;
  failed: number;
  agents: { name: string; runs: number }[];
  projects: { name: string; runs: number }[];
  plans: string[];
  items: JournalItem[];
  note: string;
}

export interface DayEntry {
  day: string;
  runs: number;
  note: boolean;
}

const journalAction = <Answer>(action: string, payload: object = {}) =>
  call("journal_action", { action, payload }) as Promise<Answer>;

export const loadDays = () => journalAction<DayEntry[]>("days");
export const loadDay = (day: string) => journalAction<JournalDay>("day", { day });
export const saveNote = (day: string, note: string) => journalAction<true>("save", { day, note });

/** Returns the local date in the form "2026-03-09". */
export const dayOf = (date: Date) =>
  [date.getFullYear(), date.getMonth() + 1, date.getDate()].map((part) => String(part).padStart(2, "0")).join("-");

export function dateOf(day: string): Date {
  const [year = 0, month = 1, date = 1] = day.split("-").map(Number);
  return new Date(year, month - 1, date);
}

/** Returns the weeks of a month from Monday to Sunday. Days of adjacent months are undefined. */
export function weeksOf(month: Date): (string | undefined)[][] {
  const days: (string | undefined)[] = [];
  const first = new Date(month.getFullYear(), month.getMonth(), 1);
  for (let blank = 1; blank < (first.getDay() || 7); blank++) days.push(undefined);
  for (const date = first; date.getMonth() === month.getMonth(); date.setDate(date.getDate() + 1))
    days.push(dayOf(date));
  while (days.length % 7) days.push(undefined);
  return Array.from({ length: days.length / 7 }, (_, week) => days.slice(week * 7, week * 7 + 7));
}
