import { useEffect } from "react";
import { useMinuteTick } from "../texts";
import { today } from "../texts/days";
import { call } from "./call";
import { listen } from "./events";
import { createStore, createLoader, useStore } from "./store";

/** A task on the list that the user shares with the agents. */
export interface Todo {
  id: string;
  title: string;
  note: string;
  /** Such as 2026-11-20, or empty. */
  due: string;
  /** "user", an agent's id, or empty if anyone can do it. */
  owner: string;
  projectId: string;
  status: "open" | "doing" | "done";
  result: string;
  createdAt: number;
  createdBy: string;
  updatedAt: number;
  updatedBy: string;
  doneAt?: number | null;
}

export type TodoChange = Partial<Omit<Todo, "createdAt" | "createdBy" | "updatedAt" | "updatedBy" | "doneAt">>;

interface State {
  todos?: Todo[];
  problem?: unknown;
}
const state = createStore<State>({});

const todoAction = (action: string, payload: object = {}) => call("todo_action", { action, payload });

const loadTodos = createLoader(state, async () => ({ todos: (await todoAction("list")) as Todo[] }));

/** Adds a task, or changes the one with that id. */
export async function saveTodo(change: TodoChange): Promise<Todo> {
  const saved = (await todoAction("save", change)) as Todo;
  await loadTodos();
  return saved;
}

export async function deleteTodo(id: string): Promise<void> {
  await todoAction("delete", { id });
  await loadTodos();
}

export async function clearDoneTodos(): Promise<number> {
  const count = (await todoAction("clearDone")) as number;
  await loadTodos();
  return count;
}

let isWatching = false;

/** Loads the list now and whenever the status of a run changes, since agents change the list when they finish a run. */
function watchTodos() {
  if (isWatching) return;
  isWatching = true;
  void loadTodos();
  listen("quarn:task-progress", ({ status }) => status && void loadTodos());
  listen("bridge:reconnected", () => void loadTodos());
}

/** Reloads the list, if it is in use, after the back end has changed it. */
export const refreshTodos = async () => isWatching && loadTodos();

export function useTodos<Part>(select: (state: State) => Part): Part {
  useEffect(watchTodos, []);
  return useStore(state, select);
}

/** Returns how many of the user's tasks are due today or overdue. */
export function useDueTodoCount(): number {
  useMinuteTick(); // the number changes at midnight
  return useTodos(
    ({ todos }) =>
      todos?.filter(({ owner, status, due }) => owner === "user" && status !== "done" && due && due <= today())
        .length ?? 0,
  );
}
