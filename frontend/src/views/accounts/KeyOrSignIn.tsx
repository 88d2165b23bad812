import { useState } from "react";
import { call } from "../../bridge/call";
import { openLink } from "../../bridge/openLink";
import { methodOf } from "../../bridge/methods";
import type { Account } from "../../bridge/records";
import { Button } from "../../components/Button";
import { Dialog } from "../../components/Dialog";
import { TextField } from "../../components/Field";
import { Problem } from "../../components/Page";
import { BusyIndicator } from "../../components/Progress";
import { report } from "../../components/Toast";
import { t } from "../../texts";
import { checkAccount, connectionProblem, programs } from "./connectAccount";

/** Sign-in dialog for programs that take an API key or have a sign-in window of their own. */
export function KeyOrSignIn({ account, onClose }: { account: Account; onClose: (connected: boolean) => void }) {
  const takesKey = methodOf(account).key;
  const keys = programs.find(({ method }) => method === account.method)?.keys;
  const [key, setKey] = useState("");
  const [problem, setProblem] = useState<unknown>();
  const [working, setWorking] = useState(false);
  const [opened, setOpened] = useState(false);
  const connect = async () => {
    if (working) return;
    setWorking(true);
    setProblem(undefined);
    try {
      if (key.trim()) await call("save_api_key", { id: account.id, key: key.trim() });
      const failure = connectionProblem(await checkAccount(account.id));
      if (failure === undefined) return onClose(true);
      setProblem(failure);
    } catch (failure) {
      setProblem(failure);
    }
    setWorking(false);
  };
  return (
    <Dialog
      title={t("Sign in to {0}", "Přihlásit se k {0}", account.alias)}
      lead={
        takesKey
          ? t(
              "Enter a key, or sign in from the program's own window and come back.",
              "Zadejte klíč, nebo se přihlaste ve vlastním okně programu a vraťte se.",
            )
          : t(
              "Sign in from the program's own window, then come back and connect.",
              "Přihlaste se ve vlastním okně programu, pak se vraťte a připojte.",
            )
      }
      onClose={() => onClose(false)}
      onSubmit={connect}
      footer={
        <>
          <Button onPress={() => call("login_account", { id: account.id }).then(() => setOpened(true))}>
            {t("Open its window", "Otevřít jeho okno")}
          </Button>
          <Button type="submit" tone="main" busy={working}>
            {t("Connect", "Připojit")}
          </Button>
        </>
      }
    >
      {takesKey && <TextField type="password" label={t("API key", "Klíč API")} value={key} onChange={setKey} />}
      {keys && (
        <a href={keys} onClick={(event) => (event.preventDefault(), void openLink(keys).catch(report))}>
          {t("Create a key in Google AI Studio", "Vytvořit klíč v Google AI Studiu")}
        </a>
      )}
      {opened && working && (
        <BusyIndicator
          small
          label={t(
            "Close the program's window once you have signed in. The check starts then.",
            "Až se přihlásíte, zavřete okno programu. Pak začne ověření.",
          )}
        />
      )}
      {problem !== undefined && <Problem problem={problem} />}
    </Dialog>
  );
}
