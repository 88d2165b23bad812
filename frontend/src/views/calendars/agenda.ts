import { createStore, useStore } from "../../bridge/store";
import { useAsync } from "../../bridge/useAsync";
import { useWorkspace, workspaceCall } from "../../bridge/workspace";
import { useMinuteTick } from "../../texts";
import { type Calendar, keepKnownEvents } from "./events";

/** The calendars as last read. Kept while the user is on other pages. */
const cachedCalendars = createStore<Calendar[] | undefined>(undefined);

/** Returns the calendars that the user has connected, with their names and addresses. */
export const useConnectedCalendars = () =>
  useWorkspace(({ settings }) => settings.filter(({ id, removed }) => id.startsWith("calendar:") && removed !== true));

const refreshInterval = 15 * 60_000;

/** Returns the coming events of all calendars. Loads them when a page opens, and every 15 minutes from then on. */
export function useAgenda() {
  const connected = useConnectedCalendars();
  useMinuteTick();
  const { problem, reload } = useAsync(async () => {
    if (connected.length === 0) return;
    const { calendars } = await workspaceCall("calendarAgenda", {});
    cachedCalendars.set((known) => keepKnownEvents(calendars, known));
  }, [connected, Math.floor(Date.now() / refreshInterval)]);
  const known = useStore(cachedCalendars);
  const calendars = known?.filter(({ id }) => connected.some((one) => one.id === id));
  return { connected, calendars, problem, reload };
}
