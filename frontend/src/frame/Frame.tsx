import { Suspense, useEffect, useLayoutEffect, useMemo } from "react";
import { listen } from "../bridge/events";
import { savingProblem } from "../bridge/interfaceState";
import { useStore } from "../bridge/store";
import { Working } from "../parts/Progress";
import { Toasts, report, useOutcome } from "../parts/Toast";
import { Tooltips } from "../parts/Tooltip";
import { knowPlaces } from "../parts/Ways";
import { begin, noteTitle } from "../parts/focus";
import { t } from "../texts";
import { Announcements } from "./Announcements";
import { Dock } from "./Dock";
import css from "./Frame.module.css";
import { Guard } from "./Guard";
import { Leaving } from "./Leaving";
import { LeftOut } from "./LeftOut";
import { NoBackups } from "./NoBackups";
import { Palette } from "./Palette";
import { Parts, namedPlaces } from "./Parts";
import { Ready } from "./Ready";
import { LostWrites, Repaired } from "./Repaired";
import { TopBar } from "./TopBar";
import { useSideParts } from "./modes";
import { pages } from "./pages";
import { usePlace } from "./place";
import { openAt } from "./finding";

/** Milliseconds before the other pages are loaded in the background, so that they open without delay. */
const afterStart = 1500;

async function fetchAll() {
  for (const { view } of pages.flatMap(({ parts }) => Object.values(parts))) await view.fetch().catch(() => undefined);
}

knowPlaces(namedPlaces);

/**
 * Rendered after a view, and so mounted once that has loaded. Moves the focus into the view, unless the user has moved
 * it elsewhere meanwhile.
 */
function Arrival({ from }: { from: Element | null }) {
  useEffect(() => {
    const at = document.activeElement;
    if (at === from || !from?.isConnected || at?.matches("body, main")) begin();
  }, []);
  return null;
}

export function Frame() {
  const place = usePlace();
  const { page, name, part, rest } = openAt(place);
  const atSide = useSideParts(page);
  const unsaved = useStore(savingProblem);
  const tell = useOutcome();
  useEffect(() => tell(unsaved === undefined ? Promise.resolve() : Promise.reject(unsaved)), [unsaved]);
  useEffect(() => listen("quarn:task-progress", ({ status, error }) => status === "queue-error" && report(error)), []);
  useEffect(() => {
    const timer = setTimeout(() => void fetchAll(), afterStart);
    return () => clearTimeout(timer);
  }, []);
  useLayoutEffect(noteTitle, [place]); // before the title changes
  useEffect(() => {
    const at = document.activeElement;
    // The focus can still be on an element that the new page has hidden.
    if (at === document.body || at?.getClientRects().length === 0) begin();
  }, [place]);
  const from = useMemo(() => document.activeElement, [place]);
  const title = page.name();
  useEffect(() => void (document.title = `${title} – Tavrel`), [title]);
  const view = (
    <>
      <part.view rest={rest} />
      <Arrival from={from} />
    </>
  );
  return (
    <div className={css.frame}>
      <Dock />
      <div className={css.side}>
        <TopBar />
        <LeftOut />
        <Repaired />
        <LostWrites />
        <NoBackups />
        <main className={css.pane} data-side={atSide || undefined} tabIndex={-1}>
          <Parts key={page.id} page={page} chosen={part} />
          <div className={css.view}>
            <Guard key={`${page.id}/${name}`}>
              <Suspense fallback={<Working label={t("Opening…", "Otevírá se…")} />}>
                {page.alone ? view : <Ready>{view}</Ready>}
              </Suspense>
            </Guard>
          </div>
        </main>
      </div>
      <Palette />
      <Leaving />
      <Toasts page={page.id} />
      <Announcements />
      <Tooltips />
    </div>
  );
}
