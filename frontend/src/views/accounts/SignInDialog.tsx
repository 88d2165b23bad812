import { ExternalLink } from "lucide-react";
import { useEffect, useRef, useState } from "react";
import { BackendError, call } from "../../bridge/call";
import { methodOf } from "../../bridge/methods";
import type { Account } from "../../bridge/records";
import { Button } from "../../components/Button";
import { CopyButton } from "../../components/Code";
import { Dialog } from "../../components/Dialog";
import { TextField } from "../../components/Field";
import { Problem } from "../../components/Page";
import { BusyIndicator } from "../../components/Progress";
import { t } from "../../texts";
import css from "./SignInDialog.module.css";
import { type SignIn, checkAccount, isSignedOut, toConnectionProblem } from "./connectAccount";

const pollInterval = 800;

/** Whether another check keeps the account busy. Opening its page starts one, often just before the sign-in. */
const isBusy = (failure: unknown) =>
  failure instanceof BackendError &&
  failure.message === "This account is busy; wait for its current check or sign-in to finish";
const maxBusyTime = 30_000;

// Waits for the start: calls run in parallel, and a cancel that arrives first would have no effect.
const cancelSignIn = async (id: string, started?: Promise<SignIn>) => {
  const begun = await started?.catch(() => undefined);
  if (begun && begun.status !== "cancelled")
    await call("login_action", { action: "cancel", id }).catch(() => undefined); // already ended
};

/** Signs in to an account through its official program, which opens the browser by itself. */
export function SignInDialog({ account, onClose }: { account: Account; onClose: (connected: boolean) => void }) {
  const [state, setState] = useState<SignIn>({ status: "starting" });
  const [problem, setProblem] = useState<unknown>();
  const [attempt, setAttempt] = useState(0);
  const [code, setCode] = useState("");
  const [codeProblem, setCodeProblem] = useState<unknown>();
  const latestOnClose = useRef(onClose);
  latestOnClose.current = onClose;
  const isClosed = useRef(false);
  const close = (connected: boolean) => {
    isClosed.current = true;
    latestOnClose.current(connected);
  };
  const { id } = account;

  const started = useRef<Promise<SignIn>>(undefined);
  const checking = useRef<Promise<unknown>>(undefined);
  // Unmounting cancels the sign-in unless it has succeeded. Otherwise the account would stay busy.
  useEffect(() => {
    const leave = async () => {
      if (isClosed.current) return;
      await cancelSignIn(id, started.current);
      await checking.current?.catch(() => undefined);
      if (!isClosed.current) latestOnClose.current(false);
    };
    return () => void leave();
  }, [id]);
  useEffect(() => {
    let timer: ReturnType<typeof setTimeout> | undefined;
    let isUnmounted = false;
    const since = Date.now();
    const poll = async (action: "start" | "status") => {
      try {
        const answer = call("login_action", { action, id });
        if (action === "start") started.current = answer;
        const next = await answer;
        if (isUnmounted) return;
        setState(next);
        if (next.status === "done") {
          const checked = checkAccount(id);
          checking.current = checked;
          const { status, diagnostics } = await checked;
          if (status === "connected")
            close(true); // even if unmounted
          else if (!isUnmounted)
            setProblem(diagnostics ?? t("The account couldn't connect.", "Účet se nepodařilo připojit."));
        } else if (next.status === "failed" || next.status === "cancelled")
          setProblem(
            next.error ? toConnectionProblem(next.error) : t("Sign-in was cancelled.", "Přihlášení bylo zastaveno."),
          );
        else timer = setTimeout(() => void poll("status"), pollInterval);
      } catch (failure) {
        if (isUnmounted) return;
        if (isBusy(failure) && Date.now() - since < maxBusyTime)
          timer = setTimeout(() => void poll(action), pollInterval);
        else setProblem(toConnectionProblem(failure));
      }
    };
    const begin = async () => {
      // A retry first checks whether the user has signed in elsewhere, as in a terminal. Some programs would otherwise
      // sign them out again.
      const known =
        attempt > 0 && !(await isSignedOut(account)) ? await checkAccount(id).catch(() => undefined) : undefined;
      if (isUnmounted) return;
      if (known?.status === "connected") close(true);
      else void poll("start");
    };
    setProblem(undefined);
    void begin();
    return () => {
      isUnmounted = true;
      clearTimeout(timer);
    };
  }, [id, attempt]);

  const cancel = () => {
    void cancelSignIn(id, started.current);
    close(false);
  };
  const waiting = state.status === "waiting" && !problem;
  const send = () => {
    if (!waiting || !code.trim()) return;
    setCodeProblem(undefined);
    call("login_action", { action: "code", id, code }).then(setState, setCodeProblem);
  };

  return (
    <Dialog
      title={t("Sign in to {0}", "Přihlásit se k {0}", account.alias)}
      lead={
        waiting
          ? state.browserError
            ? t(
                "The browser didn't open. Open the address below yourself, sign in and come back.",
                "Prohlížeč se neotevřel. Otevřete adresu níže sami, přihlaste se a vraťte se.",
              )
            : t(
                "The sign-in page has opened in your browser. Finish there, then come back.",
                "V prohlížeči se otevřela přihlašovací stránka. Dokončete přihlášení tam a vraťte se.",
              )
          : undefined
      }
      onClose={cancel}
      onSubmit={send}
      footer={
        waiting && (
          <Button icon={ExternalLink} onPress={() => call("login_action", { action: "open", id })}>
            {t("Open the page again", "Otevřít stránku znovu")}
          </Button>
        )
      }
    >
      {problem !== undefined && <Problem problem={problem} onRetry={() => setAttempt(attempt + 1)} />}
      {waiting && (codeProblem ?? state.error) && <Problem problem={codeProblem ?? state.error} />}
      {!problem && !waiting && (
        <BusyIndicator
          small
          label={
            state.status === "starting"
              ? t("Starting the sign-in…", "Přihlášení se spouští…")
              : t("Checking…", "Ověřuje se…")
          }
        />
      )}
      {waiting && state.code && (
        <p className={css.code}>
          <span>{t("Enter this code on the page:", "Na stránce zadejte tento kód:")}</span>
          <strong>{state.code}</strong>
          <CopyButton text={state.code} />
        </p>
      )}
      {waiting && state.method && methodOf({ method: state.method }).signin === "code" && (
        <TextField
          label={t("Code from the page, if it shows one", "Kód ze stránky, pokud ho ukáže")}
          value={code}
          onChange={setCode}
          end={
            <Button type="submit" size="small" tone="main" disabled={!code.trim()}>
              {t("Continue", "Pokračovat")}
            </Button>
          }
        />
      )}
      {waiting && state.url && (
        <TextField
          readOnly
          label={t("Address of the sign-in page", "Adresa přihlašovací stránky")}
          value={state.url}
          onChange={() => undefined}
          end={<CopyButton text={state.url} />}
        />
      )}
    </Dialog>
  );
}
