import { useEffect, useState } from "react";
import { call } from "../bridge/call";
import type { StartupStatus } from "../bridge/commands";
import { followRuns } from "../bridge/live";
import { followUpdates } from "../bridge/updates";
import { followPastedFiles } from "../bridge/useFileDrop";
import { followToolRequests } from "../bridge/waiting";
import { followWorkspace } from "../bridge/workspace";
import { useLanguage, useZone } from "../texts";
import { Frame } from "./Frame";
import { Guard } from "./Guard";
import { Lockable } from "./LockScreen";
import { LockProblem } from "./LockProblem";
import { StartProblem } from "./StartProblem";
import { followShortcuts } from "./actions";
import { followCopying } from "./copying";
import { followWindow, showFocus } from "./focus";
import { keepFocus } from "../parts/focus";
import { followLock } from "./lock";
import { followMemory } from "./memoryReport";
import { followNotifications } from "./notifications";
import { followPresses } from "./presses";
import { followUndo } from "./undo";

export function App() {
  const [status, setStatus] = useState<StartupStatus>();
  useLanguage();
  useZone();
  useEffect(() => followLock(), []);
  useEffect(() => followWindow(), []);
  useEffect(() => showFocus(), []);
  useEffect(() => keepFocus(), []);
  useEffect(() => followPresses(), []);
  useEffect(() => followShortcuts(), []);
  useEffect(() => followUndo(), []);
  useEffect(() => followCopying(), []);
  useEffect(() => followPastedFiles(), []);
  useEffect(() => followRuns(), []);
  useEffect(() => followUpdates(), []);
  useEffect(() => followToolRequests(), []);
  useEffect(() => followMemory(), []);
  useEffect(() => followNotifications(), []);
  useEffect(() => {
    // Only a clear answer replaces all views. If the back end is unreachable, they report that themselves.
    call("startup_database_status").then(setStatus, () => undefined);
    return followWorkspace();
  }, []);
  const problem = (found: StartupStatus) =>
    found.locked ? <LockProblem error={found.error} /> : <StartProblem status={found} />;
  return (
    <Lockable>
      <Guard>{status?.error ? problem(status) : <Frame />}</Guard>
    </Lockable>
  );
}
