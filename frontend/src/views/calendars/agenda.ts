import { createStore, useStore } from "../../bridge/store";
import { useAnswer } from "../../bridge/useAnswer";
import { useWorkspace, workspaceCall } from "../../bridge/workspace";
import { useMinute } from "../../texts";
import { type Calendar, withKnown } from "./events";

/** Stays while the person looks at other pages. */
const latest = createStore<Calendar[] | undefined>(undefined);

/** The calendars that the person has connected, by name and address. */
export const useConnected = () =>
  useWorkspace(({ settings }) => settings.filter(({ id, removed }) => id.startsWith("calendar:") && removed !== true));

const quarterOfAnHour = 15 * 60_000;

/** What all calendars hold for the next days, read anew each time a page shows it, and while it stays open. */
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
