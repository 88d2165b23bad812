import { Suspense, useEffect } from "react";
import { listen } from "../bridge/events";
import { savingProblem } from "../bridge/interfaceState";
import { useStore } from "../bridge/store";
import { Working } from "../parts/Progress";
import { Toasts, report } from "../parts/Toast";
import { Tooltips } from "../parts/Tooltip";
import { t } from "../texts";
import { Dock } from "./Dock";
import css from "./Frame.module.css";
import { Guard } from "./Guard";
import { Palette } from "./Palette";
import { Ready } from "./Ready";
import { TopBar } from "./TopBar";
import { usePlace } from "./place";
import { firstView, views } from "./views";

/** The other pages are fetched while the person looks at the first one, so that each opens at once. */
const afterStart = 1500;

export function Frame() {
  const { view: id, rest } = usePlace();
  const view = views.find((one) => one.id === id) ?? firstView;
  const unsaved = useStore(savingProblem);
  useEffect(() => {
    if (unsaved !== undefined) report(unsaved);
  }, [unsaved]);
  useEffect(() => listen("quarn:task-progress", ({ status, error }) => status === "queue-error" && report(error)), []);
  useEffect(() => {
    const timer = setTimeout(() => views.forEach(({ page }) => void page.fetch().catch(() => undefined)), afterStart);
    return () => clearTimeout(timer);
  }, []);
  // Whoever goes by keyboard goes on in the page, not at the first entry of the dock.
  useEffect(() => {
    if (document.activeElement === document.body) document.querySelector<HTMLElement>("main")?.focus();
  }, [id, rest]);
  return (
    <div className={css.frame}>
      <Dock />
      <div className={css.side}>
        <TopBar />
        <main className={css.pane} tabIndex={-1}>
          <Guard key={view.id}>
            <Suspense fallback={<Working label={t("Opening…", "Otevírá se…")} />}>
              {view.alone ? (
                <view.page rest={rest} />
              ) : (
                <Ready>
                  <view.page rest={rest} />
                </Ready>
              )}
            </Suspense>
          </Guard>
        </main>
      </div>
      <Palette />
      <Toasts />
      <Tooltips />
    </div>
  );
}
