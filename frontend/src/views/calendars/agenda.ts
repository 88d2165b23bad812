import { createStore, useStore } from "../../bridge/store";
import { useAnswer } from "../../bridge/useAnswer";
import { useWorkspace, workspaceCall } from "../../bridge/workspace";
import { useMinute } from "../../texts";
import { type Calendar, withKnown } from "./events";

/** The calendars as last read. Kept while the user is on other pages. */
const latest = createStore<Calendar[] | undefined>(undefined);

/** Returns the calendars that the user has connected, with their names and addresses. */
export const useConnected = () =>
  useWorkspace(({ settings }) => settings.filter(({ id, removed }) => id.startsWith("calendar:") && removed !== true));

const quarterOfAnHour = 15 * 60_000;

/** Returns the coming events of all calendars. Loads them when a page opens, and every 15 minutes from then on. */
export function useAgenda() {
  const connected = useConnected();
  useMinute();
  const { problem, reload } = useAnswer(async () => {
    if (connected.length === 0) return;
    const { calendars } = await workspaceCall("calendarAgenda", {});
    latest.set((known) => withKnown(calendars, known));
  }, [connected, Math.floor(Date.now() / quarterOfAnHour)]);
  const known = useStore(latest);
  const calendars = known?.filter(({ id }) => connected.some((one) => one.id === id));
  return { connected, calendars, problem, reload };
}
