import { ChevronRight, KeyRound } from "lucide-react";
import { useState } from "react";
import { openLink } from "../../bridge/links";
import type { Account } from "../../bridge/records";
import { useAnswer } from "../../bridge/useAnswer";
import { workspaceCall } from "../../bridge/workspace";
import { Badge } from "../../parts/Badge";
import { Button } from "../../parts/Button";
import { Dialog } from "../../parts/Dialog";
import { TextField } from "../../parts/Field";
import { Select } from "../../parts/Menu";
import { Card, Entry, Problem } from "../../parts/Page";
import { notify } from "../../parts/Toast";
import { t } from "../../texts";
import css from "./Connect.module.css";
import { SignInDialog } from "./SignInDialog";
import { type Program, connectProgram, connectService, programs, services, signsInHere } from "./connecting";

function KeyDialog({ onClose }: { onClose: (connected: boolean) => void }) {
  const [service, setService] = useState(Object.keys(services)[0]!);
  const [key, setKey] = useState("");
  const [problem, setProblem] = useState<unknown>();
  const [working, setWorking] = useState(false);
  const connect = async () => {
    if (!key.trim() || working) return;
    setWorking(true);
    setProblem(undefined);
    try {
      const { status, diagnostics } = await connectService(service, key);
      if (status === "connected") return onClose(true);
      setProblem(diagnostics ?? t("The service did not accept the key.", "Služba klíč nepřijala."));
    } catch (failure) {
      setProblem(failure);
    }
    setWorking(false);
  };
  return (
    <Dialog
      title={t("Connect with an API key", "Připojit klíčem API")}
      lead={t(
        "The key is sealed on this computer and sent to no one but the service.",
        "Klíč se zapečetí na tomto počítači a posílá se jen té službě.",
      )}
      onClose={() => onClose(false)}
      onSubmit={connect}
      footer={
        <Button type="submit" tone="main" busy={working} disabled={!key.trim()}>
          {t("Connect", "Připojit")}
        </Button>
      }
    >
      <Select
        label={t("Service", "Služba")}
        showLabel
        value={service}
        options={Object.entries(services).map(([value, label]) => ({ value, label }))}
        onChange={setService}
      />
      <TextField type="password" label={t("API key", "Klíč API")} value={key} onChange={setKey} />
      {problem !== undefined && <Problem problem={problem} />}
    </Dialog>
  );
}

/** The ways to connect an AI, those found on this computer first. */
export function Connect({ onConnected }: { onConnected?: () => void }) {
  const found = useAnswer(
    () => Promise.all(programs.map(({ method }) => workspaceCall("detectCli", { method }).catch(() => undefined))),
    [],
  );
  const [signingIn, setSigningIn] = useState<Account>();
  const [withKey, setWithKey] = useState(false);
  const [problem, setProblem] = useState<unknown>();

  const finish = (connected: boolean) => {
    setSigningIn(undefined);
    setWithKey(false);
    if (!connected) return;
    notify(t("Connected", "Připojeno"));
    onConnected?.();
  };
  const connect = async (program: Program) => {
    setProblem(undefined);
    const account = await connectProgram(program);
    if (account.status === "connected") finish(true);
    else if (signsInHere(program.method)) setSigningIn(account);
    else setProblem(account.diagnostics ?? t("{0} did not answer.", "{0} neodpovídá.", program.name));
  };

  const rows = programs
    .map((program, index) => ({ program, path: found.value?.[index] }))
    .sort((left, right) => Number(Boolean(right.path)) - Number(Boolean(left.path)));
  return (
    <div className={css.connect}>
      {problem !== undefined && <Problem problem={problem} />}
      <Card>
        {rows.map(({ program, path }) => (
          <Entry key={program.method} title={program.name} detail={program.detail()}>
            {path && <Badge tone="good">{t("on this computer", "na tomto počítači")}</Badge>}
            {path === null && program.method !== "ollama" ? (
              <Button onPress={() => openLink(program.page)}>{t("Get it", "Získat")}</Button>
            ) : (
              <Button tone={path ? "main" : "normal"} onPress={() => connect(program)}>
                {t("Connect", "Připojit")}
              </Button>
            )}
          </Entry>
        ))}
        <Entry
          title={t("Another service", "Jiná služba")}
          detail={t(
            "OpenAI, Anthropic, Mistral, OpenRouter and others, with your own API key",
            "OpenAI, Anthropic, Mistral, OpenRouter a další, s vlastním klíčem API",
          )}
          leading={<KeyRound aria-hidden />}
        >
          <Button icon={ChevronRight} onPress={() => setWithKey(true)}>
            {t("Use a key", "Použít klíč")}
          </Button>
        </Entry>
      </Card>
      {signingIn && <SignInDialog account={signingIn} onClose={finish} />}
      {withKey && <KeyDialog onClose={finish} />}
    </div>
  );
}
