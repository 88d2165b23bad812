import { useEffect, useState } from "react";
import { call } from "../bridge/call";
import type { StartupStatus } from "../bridge/commands";
import { watchRuns } from "../bridge/live";
import { checkForUpdatesDaily } from "../bridge/updates";
import { handlePastedFiles } from "../bridge/useFileDrop";
import { pollToolRequests } from "../bridge/waiting";
import { syncWorkspace } from "../bridge/workspace";
import { useLanguage, useTimeZone } from "../texts";
import { Frame } from "./Frame";
import { ErrorBoundary } from "./ErrorBoundary";
import { Lockable } from "./LockScreen";
import { WorkspaceLockProblem } from "./WorkspaceLockProblem";
import { StartProblem } from "./StartProblem";
import { handleShortcuts } from "./actions";
import { handleCopy } from "./copying";
import { reannounceFocus, showKeyboardFocus } from "./webkitFocus";
import { restoreLostFocus } from "../components/focus";
import { lockWhenIdle } from "./lock";
import { reportMemoryUse } from "./memoryReport";
import { openNotificationTargets } from "./notifications";
import { ignoreStrayDoubleClicks } from "./doubleClicks";
import { handleUndoKeys } from "./undo";

export function App() {
  const [status, setStatus] = useState<StartupStatus>();
  useLanguage();
  useTimeZone();
  useEffect(() => lockWhenIdle(), []);
  useEffect(() => reannounceFocus(), []);
  useEffect(() => showKeyboardFocus(), []);
  useEffect(() => restoreLostFocus(), []);
  useEffect(() => ignoreStrayDoubleClicks(), []);
  useEffect(() => handleShortcuts(), []);
  useEffect(() => handleUndoKeys(), []);
  useEffect(() => handleCopy(), []);
  useEffect(() => handlePastedFiles(), []);
  useEffect(() => watchRuns(), []);
  useEffect(() => checkForUpdatesDaily(), []);
  useEffect(() => pollToolRequests(), []);
  useEffect(() => reportMemoryUse(), []);
  useEffect(() => openNotificationTargets(), []);
  useEffect(() => {
    // Only a clear answer replaces all views. If the back end is unreachable, they report that themselves.
    call("startup_database_status").then(setStatus, () => undefined);
    return syncWorkspace();
  }, []);
  const problem = (found: StartupStatus) =>
    found.locked ? <WorkspaceLockProblem error={found.error} /> : <StartProblem status={found} />;
  return (
    <Lockable>
      <ErrorBoundary>{status?.error ? problem(status) : <Frame />}</ErrorBoundary>
    </Lockable>
  );
}
