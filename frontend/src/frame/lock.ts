import { call } from "../bridge/call";
import { isListening, stopListening } from "../bridge/microphone";
import { createStore } from "../bridge/store";

declare module "../bridge/commands" {
  interface Results {
    app_lock: LockStatus;
  }
}

interface LockStatus {
  enabled: boolean;
  /** Minutes without input before the window locks; 0 for never. */
  idleMinutes: number;
  locked: boolean;
  /** "available" if the system can verify the user's identity. */
  available: string;
}

const off: LockStatus = { enabled: false, idleMinutes: 0, locked: false, available: "no-device" };

/** Undefined until the back end has answered. No page may be visible before that. */
export const lockStatus = createStore<LockStatus | undefined>(undefined);

async function ask(action: "status" | "lock" | "unlock" | "set", payload: object = {}) {
  lockStatus.set(await call("app_lock", { action, payload }));
}

export const canLock = () => {
  const status = lockStatus.get();
  return !!status?.enabled && !status.locked && status.available === "available";
};
export const isLocked = () => lockStatus.get()?.locked ?? false;

/** Hides everything immediately, without waiting for the back end. */
export function lock() {
  lockStatus.set((status) => status && { ...status, locked: true });
  return ask("lock");
}
export const unlock = () => ask("unlock");
export const changeLock = (wanted: Pick<LockStatus, "enabled" | "idleMinutes">) => ask("set", wanted);

const players = () => [...document.querySelectorAll<HTMLMediaElement>("video, audio")];

/** Ends dictation and pauses all players when the window is locked. */
export function silence() {
  stopListening();
  for (const player of players()) player.pause();
}

/** Whether something is being played or dictated, so that the user can be present without any input. */
const isBusy = () => isListening() || players().some(({ paused, loop }) => !paused && !loop);

const signs = ["pointermove", "pointerdown", "keydown", "wheel", "visibilitychange", "focus"];
const often = 5000;

/** Locks the window after the chosen time without input. Returns a function that stops this. */
export function followLock(): () => void {
  // A workspace that can't be opened has nothing to hide.
  ask("status").catch(() => lockStatus.set(off));
  let last = Date.now();
  // Compares clock times, since timers stop while the computer sleeps. A clock that was set back doesn't tell how long
  // that was, so a large difference in either direction locks the window.
  const look = () => {
    if (isBusy()) last = Date.now();
    const minutes = lockStatus.get()?.idleMinutes ?? 0;
    if (minutes > 0 && canLock() && Math.abs(Date.now() - last) >= minutes * 60_000) void lock().catch(() => undefined);
  };
  const note = () => {
    look();
    last = Date.now();
  };
  const timer = setInterval(look, often);
  signs.forEach((sign) => window.addEventListener(sign, note, { capture: true, passive: true }));
  return () => {
    clearInterval(timer);
    signs.forEach((sign) => window.removeEventListener(sign, note, { capture: true }));
  };
}
