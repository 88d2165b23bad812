import { Suspense, useEffect, useLayoutEffect, useMemo } from "react";
import { listen } from "../bridge/events";
import { savingProblem } from "../bridge/interfaceState";
import { useStore } from "../bridge/store";
import { BusyIndicator } from "../components/Progress";
import { Toasts, report, useErrorReport } from "../components/Toast";
import { Tooltips } from "../components/Tooltip";
import { setPageLinks } from "../components/TextWithPageLinks";
import { focusPageStart, recordTitle } from "../components/focus";
import { t } from "../texts";
import { Announcements } from "./Announcements";
import { Dock } from "./Dock";
import css from "./Frame.module.css";
import { ErrorBoundary } from "./ErrorBoundary";
import { CloseConfirmation } from "./CloseConfirmation";
import { UnreadableRecords } from "./UnreadableRecords";
import { BackupWarning } from "./BackupWarning";
import { Palette } from "./Palette";
import { PageTabs, namedPageLinks } from "./PageTabs";
import { WorkspaceGate } from "./WorkspaceGate";
import { LostWritesNotice, RepairNotice } from "./RepairNotice";
import { TopBar } from "./TopBar";
import { useSideParts } from "./modes";
import { pages } from "./pages";
import { useRoute } from "./route";
import { matchRoute } from "./pageLookup";

/** Milliseconds before the other pages are loaded in the background, so that they open without delay. */
const preloadDelay = 1500;

async function preloadViews() {
  for (const { view } of pages.flatMap(({ parts }) => Object.values(parts)))
    await view.preload().catch(() => undefined);
}

setPageLinks(namedPageLinks);

/**
 * Rendered after a view, and so mounted once that has loaded. Moves the focus into the view, unless the user has moved
 * it elsewhere meanwhile.
 */
function FocusAfterLoad({ from }: { from: Element | null }) {
  useEffect(() => {
    const at = document.activeElement;
    if (at === from || !from?.isConnected || at?.matches("body, main")) focusPageStart();
  }, []);
  return null;
}

export function Frame() {
  const route = useRoute();
  const { page, name, part, rest } = matchRoute(route);
  const atSide = useSideParts(page);
  const saveProblem = useStore(savingProblem);
  const showError = useErrorReport();
  useEffect(
    () => showError(saveProblem === undefined ? Promise.resolve() : Promise.reject(saveProblem)),
    [saveProblem],
  );
  useEffect(() => listen("quarn:task-progress", ({ status, error }) => status === "queue-error" && report(error)), []);
  useEffect(() => {
    const timer = setTimeout(() => void preloadViews(), preloadDelay);
    return () => clearTimeout(timer);
  }, []);
  useLayoutEffect(recordTitle, [route]); // before the title changes
  useEffect(() => {
    const at = document.activeElement;
    // The focus can still be on an element that the new page has hidden.
    if (at === document.body || at?.getClientRects().length === 0) focusPageStart();
  }, [route]);
  const from = useMemo(() => document.activeElement, [route]);
  const title = page.name();
  useEffect(() => void (document.title = `${title} – Tavrel`), [title]);
  const view = (
    <>
      <part.view rest={rest} />
      <FocusAfterLoad from={from} />
    </>
  );
  return (
    <div className={css.frame}>
      <Dock />
      <div className={css.side}>
        <TopBar />
        <UnreadableRecords />
        <RepairNotice />
        <LostWritesNotice />
        <BackupWarning />
        <main className={css.pane} data-side={atSide || undefined} tabIndex={-1}>
          <PageTabs key={page.id} page={page} chosen={part} />
          <div className={css.view}>
            <ErrorBoundary key={`${page.id}/${name}`}>
              <Suspense fallback={<BusyIndicator label={t("Opening…", "Otevírá se…")} />}>
                {page.standalone ? view : <WorkspaceGate>{view}</WorkspaceGate>}
              </Suspense>
            </ErrorBoundary>
          </div>
        </main>
      </div>
      <Palette />
      <CloseConfirmation />
      <Toasts page={page.id} />
      <Announcements />
      <Tooltips />
    </div>
  );
}
