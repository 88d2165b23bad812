import { call } from "../bridge/call";
import { isMicrophoneOpen, closeMicrophones } from "../bridge/microphone";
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

async function lockAction(action: "status" | "lock" | "unlock" | "set", payload: object = {}) {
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
  return lockAction("lock");
}
export const unlock = () => lockAction("unlock");
export const changeLock = (settings: Pick<LockStatus, "enabled" | "idleMinutes">) => lockAction("set", settings);

const players = () => [...document.querySelectorAll<HTMLMediaElement>("video, audio")];

/** Ends dictation and pauses all players when the window is locked. */
export function stopMedia() {
  closeMicrophones();
  for (const player of players()) player.pause();
}

/** Whether something is being played or dictated, so that the user can be present without any input. */
const isBusy = () => isMicrophoneOpen() || players().some(({ paused, loop }) => !paused && !loop);

const activityEvents = ["pointermove", "pointerdown", "keydown", "wheel", "visibilitychange", "focus"];
const checkInterval = 5000;

/** Locks the window after the chosen time without input. Returns a function that stops this. */
export function lockWhenIdle(): () => void {
  // A workspace that can't be opened has nothing to hide.
  lockAction("status").catch(() => lockStatus.set(off));
  let last = Date.now();
  // Compares clock times, since timers stop while the computer sleeps. A clock that was set back doesn't tell how long
  // that was, so a large difference in either direction locks the window.
  const lockIfIdle = () => {
    if (isBusy()) last = Date.now();
    const minutes = lockStatus.get()?.idleMinutes ?? 0;
    if (minutes > 0 && canLock() && Math.abs(Date.now() - last) >= minutes * 60_000) void lock().catch(() => undefined);
  };
  const recordActivity = () => {
    lockIfIdle();
    last = Date.now();
  };
  const timer = setInterval(lockIfIdle, checkInterval);
  activityEvents.forEach((type) => window.addEventListener(type, recordActivity, { capture: true, passive: true }));
  return () => {
    clearInterval(timer);
    activityEvents.forEach((type) => window.removeEventListener(type, recordActivity, { capture: true }));
  };
}
