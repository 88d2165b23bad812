import { createStore, useStore } from "../../bridge/store";
import { useAnswer } from "../../bridge/useAnswer";
import { useWorkspace, workspaceCall } from "../../bridge/workspace";
import type { Calendar } from "./events";

/** Stays while the person looks at other pages. */
const latest = createStore<Calendar[] | undefined>(undefined);

/** The calendars that the person has connected, by name and address. */
export const useConnected = () =>
  useWorkspace(({ settings }) => settings.filter(({ id, removed }) => id.startsWith("calendar:") && removed !== true));

/** What all calendars hold for the next days, read anew each time a page shows it. */
export function useAgenda() {
  const connected = useConnected();
  const { problem, reload } = useAnswer(async () => {
    if (connected.length > 0) latest.set((await workspaceCall("calendarAgenda", {})).calendars);
  }, [connected]);
  const known = useStore(latest);
  const calendars = known?.filter(({ id }) => connected.some((one) => one.id === id));
  return { connected, calendars, problem, reload };
}
