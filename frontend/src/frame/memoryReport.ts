import { call, isInAppWindow } from "../bridge/call";
import { workspace } from "../bridge/workspace";

const interval = 300_000;
const megabytes = (bytes = 0) => Math.round(bytes / 1_048_576);

function report() {
  const { tasks } = workspace.get();
  const runs = Object.values(tasks);
  const text = runs.reduce(
    (sum, { output, partialOutput }) => sum + (output?.length ?? 0) + (partialOutput?.length ?? 0),
    0,
  );
  // Only some web views report the size of their heap.
  const heap = (performance as { memory?: { usedJSHeapSize: number; jsHeapSizeLimit: number } }).memory;
  call("note_window_memory", {
    heapMb: megabytes(heap?.usedJSHeapSize),
    limitMb: megabytes(heap?.jsHeapSizeLimit),
    runs: runs.length,
    runTextKb: Math.round(text / 1024),
    elements: document.getElementsByTagName("*").length,
  }).catch(() => undefined);
}

/** Regularly logs the page's memory use, so that memory leaks can be found. */
export function reportMemoryUse(): () => void {
  if (!isInAppWindow()) return () => undefined;
  const timer = setInterval(report, interval);
  return () => clearInterval(timer);
}
