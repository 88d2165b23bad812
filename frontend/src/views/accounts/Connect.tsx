import { useEffect, useState } from "react";
import { openLink } from "../../bridge/openLink";
import { methodOf } from "../../bridge/methods";
import type { Account } from "../../bridge/records";
import { useAsync } from "../../bridge/useAsync";
import { workspace, workspaceCall } from "../../bridge/workspace";
import { Badge } from "../../components/Badge";
import { Button } from "../../components/Button";
import { Dialog } from "../../components/Dialog";
import { TextField } from "../../components/Field";
import { Select } from "../../components/Menu";
import { Card, CardRow, Problem } from "../../components/Page";
import { notify, report } from "../../components/Toast";
import { t } from "../../texts";
import css from "./Connect.module.css";
import { ProgramDialog } from "./ProgramDialog";
import { SignIn } from "./SignIn";
import {
  type Program,
  connectProgram,
  connectService,
  dropAccount,
  connectionProblem,
  programs,
  serviceAt,
  serviceNames,
  completeUrl,
} from "./connectAccount";
import { takesAnyModel } from "./models";

function KeyDialog({ onClose }: { onClose: (connected?: Account) => void }) {
  const [id] = useState(() => crypto.randomUUID());
  const names = Object.entries(serviceNames());
  const [chosen, setChosen] = useState(names[0]![0]);
  const [address, setAddress] = useState("");
  const [key, setKey] = useState("");
  const [problem, setProblem] = useState<unknown>();
  const [working, setWorking] = useState(false);
  const service = serviceAt(chosen, address);
  const isLocal = service === "local";
  const hasAddress = isLocal || service === "custom";
  const ready = Boolean((isLocal || key.trim()) && (!hasAddress || address.trim()));
  const connect = async () => {
    if (!ready || working) return;
    setWorking(true);
    setProblem(undefined);
    try {
      const account = await connectService(id, service, key, hasAddress ? completeUrl(address, service) : undefined);
      if (account.status === "connected") return onClose(account);
      setProblem(connectionProblem(account));
    } catch (failure) {
      setProblem(failure);
    }
    setWorking(false);
  };
  const leave = () => {
    onClose();
    dropAccount(id).catch(report);
  };
  return (
    <Dialog
      title={t("Connect with an API key", "Připojit klíčem API")}
      lead={[
        t(
          "The key is stored encrypted on this computer and only ever sent to the service.",
          "Klíč se na tomto počítači ukládá zašifrovaný a posílá se jen té službě.",
        ),
        t(
          "With a key, an AI can only answer: it can't open files, calendars, websites or earlier chats.",
          "AI s klíčem jen odpovídá. Soubory, kalendáře, weby ani dřívější chaty neotevře.",
        ),
      ].join(" ")}
      onClose={leave}
      onSubmit={connect}
      footer={
        <Button type="submit" tone="main" busy={working} disabled={!ready}>
          {t("Connect", "Připojit")}
        </Button>
      }
    >
      <Select
        label={t("Service", "Služba")}
        showLabel
        value={service}
        options={names.map(([value, label]) => ({ value, label }))}
        onChange={(next) => {
          setChosen(next);
          setProblem(undefined);
        }}
      />
      {hasAddress && (
        <TextField
          label={t("Address", "Adresa")}
          placeholder={isLocal ? "http://127.0.0.1:1234/v1" : "https://example.com/v1"}
          value={address}
          onChange={setAddress}
        />
      )}
      <TextField
        type="password"
        label={t("API key", "Klíč API")}
        hint={isLocal && t("Leave empty if the service doesn't need one.", "Nechte prázdné, pokud ho služba nechce.")}
        value={key}
        onChange={setKey}
      />
      {problem !== undefined && <Problem problem={problem} />}
    </Dialog>
  );
}

interface Props {
  /** Adds a further account: one whose sign-in has expired is not reused. */
  another?: boolean;
  onConnected?: () => void;
}

/** Ways to connect an AI. Programs found on this computer come first. */
export function Connect({ another = false, onConnected }: Props) {
  const found = useAsync(
    () => Promise.all(programs.map(({ method }) => workspaceCall("detectCli", { method }).catch(() => undefined))),
    [],
  );
  const [signingIn, setSigningIn] = useState<Account>();
  const [withKey, setWithKey] = useState(false);
  const [withProgram, setWithProgram] = useState(false);
  const [problem, setProblem] = useState<unknown>();
  const { reload } = found;
  useEffect(() => {
    const look = () => void reload(); // the user may have installed a program meanwhile
    window.addEventListener("focus", look);
    return () => window.removeEventListener("focus", look);
  }, [reload]);

  const finish = (connected?: Account) => {
    setSigningIn(undefined);
    setWithKey(false);
    setWithProgram(false);
    if (!connected) return;
    notify(
      methodOf(connected).service && takesAnyModel(connected)
        ? t("It responds, but lists no models", "Odpovídá, ale neuvádí své modely")
        : t("Connected", "Připojeno"),
    );
    onConnected?.();
  };
  /** Closes the dialog and removes the account if it has never connected. */
  const cancelSignIn = ({ id }: Account) => {
    finish();
    const now = workspace.get().accounts.find((account) => account.id === id);
    if (now?.status !== "connected" && !now?.lastSuccess) dropAccount(id).catch(report);
  };
  const connect = async (program: Program) => {
    setProblem(undefined);
    const account = await connectProgram(program, another);
    if (account.status === "connected") return finish(account);
    if (methodOf(program).signin) return setSigningIn(account);
    cancelSignIn(account);
    setProblem(account.diagnostics ?? t("{0} didn't respond.", "{0} neodpovídá.", program.name));
  };

  const openDownloadPage = async ({ page }: Program) => {
    await openLink(page);
    notify(
      t("Install it as its page says, then come back here.", "Nainstalujte ho podle jeho stránky a pak se sem vraťte."),
    );
  };

  const rows = programs
    .map((program, index) => ({ program, path: found.value?.[index] }))
    .sort((left, right) => Number(Boolean(right.path)) - Number(Boolean(left.path)));
  return (
    <div className={css.connect}>
      {problem !== undefined && <Problem problem={problem} />}
      <Card>
        {rows.map(({ program, path }) => (
          <CardRow key={program.method} title={program.name} detail={program.detail()}>
            {path && <Badge tone="good">{t("on this computer", "na tomto počítači")}</Badge>}
            {path === null && !methodOf(program).local ? (
              <Button aria-label={t("Get {0}", "Získat {0}", program.name)} onPress={() => openDownloadPage(program)}>
                {t("Get it", "Získat")}
              </Button>
            ) : (
              <Button
                tone={path ? "main" : "normal"}
                aria-label={t("Connect {0}", "Připojit {0}", program.name)}
                onPress={() => connect(program)}
              >
                {t("Connect", "Připojit")}
              </Button>
            )}
          </CardRow>
        ))}
        <CardRow
          title={t("Another agent program", "Jiný program agenta")}
          detail={t(
            "OpenCode, Qwen Code, Goose or any other that speaks the Agent Client Protocol",
            "OpenCode, Qwen Code, Goose nebo jiný, který mluví protokolem Agent Client Protocol",
          )}
        >
          <Button onPress={() => setWithProgram(true)}>{t("Choose", "Vybrat")}</Button>
        </CardRow>
        <CardRow
          title={t("Another service", "Jiná služba")}
          detail={t(
            "OpenAI, Mistral, OpenRouter and others with your own API key, or any service whose address you enter",
            "OpenAI, Mistral, OpenRouter a další s vlastním klíčem API, nebo služba, jejíž adresu zadáte",
          )}
        >
          <Button onPress={() => setWithKey(true)}>{t("Use a key", "Použít klíč")}</Button>
        </CardRow>
      </Card>
      {signingIn && (
        <SignIn account={signingIn} onClose={(done) => (done ? finish(signingIn) : cancelSignIn(signingIn))} />
      )}
      {withKey && <KeyDialog onClose={finish} />}
      {withProgram && <ProgramDialog onClose={finish} />}
    </div>
  );
}
