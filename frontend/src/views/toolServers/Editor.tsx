import { useState } from "react";
import { useWorkspace } from "../../bridge/workspace";
import { Button } from "../../components/Button";
import { RadioGroup, Toggle } from "../../components/Choice";
import { Dialog } from "../../components/Dialog";
import { TextArea, TextField } from "../../components/Field";
import { Card, Problem } from "../../components/Page";
import { t } from "../../texts";
import { Tools } from "./Tools";
import {
  type TestResult,
  type ToolServer,
  validateServer,
  parseCommand,
  parseVariables,
  testServer,
  formatCommand,
  formatVariables,
} from "./servers";
import css from "./toolServers.module.css";

interface Props {
  server: ToolServer;
  isNew: boolean;
  onSave: (server: ToolServer) => Promise<unknown>;
  onClose: () => void;
}

export function Editor({ server, isNew, onSave, onClose }: Props) {
  const agents = useWorkspace(({ agents }) => agents);
  const [name, setName] = useState(server.name);
  const [command, setCommand] = useState(formatCommand(server));
  const [variables, setVariables] = useState(formatVariables(server.env));
  const [chosen, setChosen] = useState(server.agents ?? "all");
  const [tested, setTested] = useState<TestResult>();
  const [problem, setProblem] = useState<unknown>();
  const named = chosen === "all" ? [] : chosen;
  const edited: ToolServer = {
    ...server,
    name,
    ...parseCommand(command),
    env: parseVariables(variables),
    agents: chosen,
  };

  const attempt = (work: () => Promise<unknown>) => async () => {
    setProblem(undefined);
    setTested(undefined);
    try {
      await work();
    } catch (failure) {
      setProblem(failure);
    }
  };
  return (
    <Dialog
      wide
      title={isNew ? t("New tool server", "Nový server nástrojů") : server.name}
      onClose={onClose}
      footer={
        <>
          <Button onPress={attempt(async () => setTested(await testServer(edited)))}>{t("Test", "Vyzkoušet")}</Button>
          <Button
            tone="main"
            disabled={!name.trim() || !command.trim()}
            onPress={attempt(async () => {
              validateServer(edited);
              await onSave({ ...edited, name: name.trim() });
              onClose();
            })}
          >
            {t("Save", "Uložit")}
          </Button>
        </>
      }
    >
      <div className={css.form}>
        <TextField autoFocus={isNew} label={t("Name", "Název")} value={name} onChange={setName} />
        <TextField
          label={t("Command that starts it", "Příkaz, který ho spustí")}
          hint={t(
            "As given by its makers. Use quotes to keep words together.",
            "Jak ho uvádějí autoři. Uvozovky drží slova pohromadě.",
          )}
          placeholder="npx -y @modelcontextprotocol/server-memory"
          spellCheck={false}
          value={command}
          onChange={setCommand}
        />
        <TextArea
          label={t("Its variables", "Jeho proměnné")}
          hint={t(
            "One per line, such as TOKEN=… They stay on this computer.",
            "Na každém řádku jedna, třeba TOKEN=… Zůstávají v tomto počítači.",
          )}
          spellCheck={false}
          rows={2}
          value={variables}
          onChange={setVariables}
        />
        <RadioGroup
          label={t("Who gets its tools", "Kdo dostane jeho nástroje")}
          value={chosen === "all" ? "all" : "some"}
          options={[
            { value: "all", label: t("All agents that work with files", "Všichni agenti, kteří pracují se soubory") },
            { value: "some", label: t("Selected agents", "Vybraní agenti") },
          ]}
          onChange={(value) => setChosen(value === "all" ? "all" : [])}
        />
        {chosen !== "all" && (
          <Card>
            {agents.map((agent) => (
              <Toggle
                key={agent.id}
                label={agent.name}
                hint={
                  (agent.permission ?? "read-only") === "read-only"
                    ? t("Only answers at the moment, so it gets no tools.", "Teď jen odpovídá a nástroje nedostává.")
                    : agent.role
                }
                checked={named.includes(agent.id)}
                onChange={(on) => setChosen(on ? [...named, agent.id] : named.filter((id) => id !== agent.id))}
              />
            ))}
          </Card>
        )}
        {problem !== undefined && <Problem problem={problem} />}
        {tested && <Tools tested={tested} />}
      </div>
    </Dialog>
  );
}
