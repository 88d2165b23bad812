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
  /** 0 for never. */
  idleMinutes: number;
  locked: boolean;
  /** Whether the system can ask the person to prove who they are: "available" when it can. */
  available: string;
}

const off: LockStatus = { enabled: false, idleMinutes: 0, locked: false, available: "no-device" };

/** Nothing until the back end has answered; until then no page may be seen. */
export const lockStatus = createStore<LockStatus | undefined>(undefined);

async function ask(action: "status" | "lock" | "unlock" | "set", payload: object = {}) {
  lockStatus.set(await call("app_lock", { action, payload }));
}

export const canLock = () => {
  const status = lockStatus.get();
  return !!status?.enabled && !status.locked && status.available === "available";
};
export const isLocked = () => lockStatus.get()?.locked ?? false;

/** Hides everything at once; the back end hears of it meanwhile. */
export function lock() {
  lockStatus.set((status) => status && { ...status, locked: true });
  return ask("lock");
}
export const unlock = () => ask("unlock");
export const changeLock = (wanted: Pick<LockStatus, "enabled" | "idleMinutes">) => ask("set", wanted);

const players = () => [...document.querySelectorAll<HTMLMediaElement>("video, audio")];

/** Nothing speaks or listens behind the lock. */
export function silence() {
  stopListening();
  for (const player of players()) player.pause();
}

/** Whoever watches or dictates is there without moving a hand. */
const isBusy = () => isListening() || players().some(({ paused, loop }) => !paused && !loop);

const signs = ["pointermove", "pointerdown", "keydown", "wheel", "visibilitychange", "focus"];
const often = 5000;

/** Locks after the chosen time without a sign of the person. Returns what ends it. */
export function followLock(): () => void {
  // A workspace that does not open has nothing to hide.
  ask("status").catch(() => lockStatus.set(off));
  let last = Date.now();
  // By the clock, as timers stand still while the computer sleeps. One that was put back doesn't tell how long that was.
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
