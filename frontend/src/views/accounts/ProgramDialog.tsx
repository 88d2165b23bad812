import { useState } from "react";
import { call } from "../../bridge/call";
import type { Account } from "../../bridge/records";
import { useAsync } from "../../bridge/useAsync";
import { useWorkspace, workspaceCall } from "../../bridge/workspace";
import { Button } from "../../components/Button";
import { Dialog } from "../../components/Dialog";
import { TextArea, TextField } from "../../components/Field";
import { Select } from "../../components/Menu";
import { Problem } from "../../components/Page";
import { report } from "../../components/Toast";
import { t } from "../../texts";
import { connectAgentProgram, knownAgents, customProgram } from "./agentPrograms";
import { dropAccount, connectionProblem } from "./connectAccount";

const supportsSharedSignIn = ["claude-code", "codex", "gemini-cli"];

/** Connects any agent program that speaks the Agent Client Protocol, or edits such an account. */
export function ProgramDialog({ account, onClose }: { account?: Account; onClose: (connected?: Account) => void }) {
  const [id] = useState(() => account?.id ?? crypto.randomUUID());
  const [alias, setAlias] = useState(account?.alias ?? "");
  const [program, setProgram] = useState(account?.acpAgent ?? "opencode");
  const [command, setCommand] = useState(account?.command ?? "");
  const [args, setArgs] = useState(account?.args?.join("\n") ?? "");
  const [home, setHome] = useState(account?.homeAccount ?? "");
  const [problem, setProblem] = useState<unknown>();
  const [working, setWorking] = useState(false);
  const sharedSignIns = useWorkspace(({ accounts }) =>
    accounts.filter(({ method, profile }) => supportsSharedSignIn.includes(method) && profile !== "default"),
  );
  const found = useAsync(
    () =>
      Promise.all(
        Object.keys(knownAgents).map((acpAgent) => workspaceCall("detectAcp", { acpAgent }).catch(() => null)),
      ),
    [],
  );
  const isOwn = program === customProgram;
  const ready = (!isOwn || command.trim() !== "") && (!account || alias.trim() !== "");

  const connect = async () => {
    if (!ready || working) return;
    setWorking(true);
    setProblem(undefined);
    try {
      const checked = await connectAgentProgram(
        { ...account, id, alias },
        {
          acpAgent: program,
          command: command.trim(),
          args: args.split("\n").filter((line) => line.trim() !== ""),
          homeAccount: home || undefined,
        },
      );
      if (checked.status === "connected") return onClose(checked);
      setProblem(connectionProblem(checked));
    } catch (failure) {
      setProblem(failure);
    }
    setWorking(false);
  };
  const leave = () => {
    onClose();
    if (!account) dropAccount(id).catch(report);
  };

  return (
    <Dialog
      title={account?.alias ?? t("Another agent program", "Jiný program agenta")}
      lead={t(
        "Any program that speaks the Agent Client Protocol can work for you.",
        "Pracovat pro vás může každý program, který mluví protokolem Agent Client Protocol.",
      )}
      onClose={leave}
      onSubmit={connect}
      footer={
        <>
          {problem !== undefined && (
            <Button onPress={() => call("login_account", { id })}>{t("Open its window", "Otevřít jeho okno")}</Button>
          )}
          <Button type="submit" tone="main" busy={working} disabled={!ready}>
            {t("Connect", "Připojit")}
          </Button>
        </>
      }
    >
      {account && <TextField label={t("Name", "Název")} value={alias} onChange={setAlias} />}
      <Select
        showLabel
        label={t("Program", "Program")}
        value={program}
        options={[
          ...Object.entries(knownAgents).map(([value, label], index) => ({
            value,
            label,
            hint: found.value?.[index] ? t("on this computer", "na tomto počítači") : undefined,
          })),
          { value: customProgram, label: t("Another one", "Jiný") },
        ]}
        onChange={(chosen) => {
          setProgram(chosen);
          setProblem(undefined);
        }}
      />
      {program === "gemini" && (
        <p>
          {t(
            "Connected this way, Gemini can ask you before it acts.",
            "Takto připojené Gemini se vás umí zeptat, než něco udělá.",
          )}
        </p>
      )}
      {isOwn && (
        <>
          <TextField
            label={t("Command", "Příkaz")}
            placeholder="claude-agent-acp"
            spellCheck={false}
            value={command}
            onChange={setCommand}
          />
          <TextArea
            label={t("Arguments", "Argumenty")}
            hint={t("One per line.", "Každý na vlastní řádek.")}
            spellCheck={false}
            value={args}
            onChange={setArgs}
          />
        </>
      )}
      {(sharedSignIns.length > 0 || home) && (
        <Select
          showLabel
          label={t("Signed in as", "Přihlášení")}
          value={home}
          options={[
            { value: "", label: t("Its own sign-in", "Vlastní přihlášení") },
            ...sharedSignIns.map(({ id, alias }) => ({ value: id, label: alias })),
          ]}
          onChange={setHome}
        />
      )}
      {problem !== undefined && <Problem problem={problem} />}
    </Dialog>
  );
}
