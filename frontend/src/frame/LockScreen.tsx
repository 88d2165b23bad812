import { type ReactNode, useEffect, useLayoutEffect, useRef, useState } from "react";
import { useStore } from "../bridge/store";
import { Button } from "../components/Button";
import { showModal } from "../components/Dialog";
import { EmptyState } from "../components/EmptyState";
import { Problem } from "../components/Page";
import { BusyIndicator } from "../components/Progress";
import { moveFocusTo } from "../components/focus";
import { t } from "../texts";
import css from "./LockScreen.module.css";
import { isLocked, lockStatus, stopMedia, unlock } from "./lock";

function LockDialog() {
  const dialog = useRef<HTMLDialogElement>(null);
  const [problem, setProblem] = useState<unknown>();
  const [wasRefused, setRefused] = useState(false);
  // Opens above all other dialogs.
  useLayoutEffect(() => {
    const close = showModal(dialog.current!);
    return () => {
      close();
      // A page that opened behind the lock screen could not focus its text field.
      queueMicrotask(() => moveFocusTo(document.querySelector<HTMLElement>("main [data-writes] textarea")));
    };
  }, []);
  useEffect(stopMedia, []);
  const open = async () => {
    setProblem(undefined);
    setRefused(false);
    await unlock().catch(setProblem);
    setRefused(isLocked());
  };
  return (
    <dialog
      ref={dialog}
      className={css.screen}
      data-above
      aria-label={t("Tavrel is locked", "Tavrel je zamčený")}
      onCancel={(event) => event.preventDefault()}
    >
      <EmptyState
        title={t("Tavrel is locked", "Tavrel je zamčený")}
        action={
          <Button tone="main" size="large" onPress={open}>
            {t("Unlock", "Odemknout")}
          </Button>
        }
      >
        {wasRefused && problem === undefined
          ? t("We couldn't confirm it's you. Try again.", "Nepodařilo se potvrdit, že jste to vy. Zkuste to znovu.")
          : t("Your agents keep working.", "Vaši agenti pracují dál.")}
      </EmptyState>
      {problem !== undefined && <Problem problem={problem} />}
    </dialog>
  );
}

/** Keeps the pages as they are while the window is locked, but hidden and out of reach. */
export function Lockable({ children }: { children: ReactNode }) {
  const status = useStore(lockStatus);
  if (!status) return <BusyIndicator label={t("Opening your workspace…", "Otevírá se váš pracovní prostor…")} />;
  return (
    <>
      <div className={css.pages} inert={status.locked} data-locked={status.locked || undefined}>
        {children}
      </div>
      {status.locked && <LockDialog />}
    </>
  );
}
