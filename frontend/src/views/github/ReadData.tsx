import { useState } from "react";
import { Button } from "../../components/Button";
import { RadioGroup } from "../../components/Choice";
import { Dialog } from "../../components/Dialog";
import { TextField } from "../../components/Field";
import { Problem } from "../../components/Page";
import { notify } from "../../components/Toast";
import { useAttempt } from "../../components/useAttempt";
import { t } from "../../texts";
import { Data } from "./Data";
import {
  type Connection,
  type Operation,
  type RepositoryData,
  changeConnection,
  connectionAction,
} from "./connections";

interface Props {
  connection: Connection;
  agent: string;
  onClose: () => void;
}

/** Reads data from a repository. The agent gets it after the user has seen and approved it. */
export function ReadData({ connection, agent, onClose }: Props) {
  const [operation, setOperation] = useState<Operation>("file");
  const [path, setPath] = useState("README.md");
  const [read, setRead] = useState<RepositoryData>();
  const { busy, problem, attempt } = useAttempt();

  const loadData = async () =>
    setRead(
      await connectionAction("preview-data", {
        confirmed: true,
        id: connection.id,
        operation,
        ...(operation === "file" && { path: path.trim().replace(/^\//, "") }),
      }),
    );
  const resetData = (error: unknown) => {
    setRead(undefined);
    throw error;
  };
  const approve = async () => {
    await changeConnection("apply-data", { confirmed: true, previewId: read!.id, digest: read!.digest }).catch(
      resetData,
    );
    notify(t("{0} will know it from the next task on", "{0} to ví od dalšího úkolu", agent));
    onClose();
  };
  const isReady = operation !== "file" || path.trim();
  return (
    <Dialog
      wide
      title={connection.repository}
      lead={
        read
          ? t("{0} will know exactly this.", "{0} bude vědět právě toto.", agent)
          : t("What should {0} know?", "Co má {0} vědět?", agent)
      }
      onClose={onClose}
      onSubmit={() => isReady && attempt(read ? approve : loadData)}
      footer={
        <>
          {read && <Button onPress={() => setRead(undefined)}>{t("Something else", "Něco jiného")}</Button>}
          <Button type="submit" tone="main" busy={busy} disabled={!isReady}>
            {read ? t("Approve", "Schválit") : t("Read it", "Přečíst")}
          </Button>
        </>
      }
    >
      {read ? (
        <Data read={read} />
      ) : (
        <>
          <RadioGroup
            label={t("What should {0} know?", "Co má {0} vědět?", agent)}
            value={operation}
            onChange={setOperation}
            options={[
              { value: "file", label: t("A file", "Soubor") },
              { value: "issues", label: t("Open issues", "Otevřené issues") },
              { value: "repository", label: t("Summary", "Přehled") },
            ]}
          />
          {operation === "file" && (
            <TextField
              label={t("Its path in the repository", "Jeho cesta v repozitáři")}
              hint={t("Text and source files up to 32 KB.", "Texty a zdrojové soubory do 32 kB.")}
              value={path}
              spellCheck={false}
              maxLength={240}
              onChange={setPath}
            />
          )}
        </>
      )}
      {problem !== undefined && <Problem problem={problem} />}
    </Dialog>
  );
}
