import { useState } from "react";
import { call } from "../../bridge/call";
import { methodOf } from "../../bridge/methods";
import { useAsync } from "../../bridge/useAsync";
import { useWorkspace } from "../../bridge/workspace";
import { Button } from "../../components/Button";
import { Dialog } from "../../components/Dialog";
import { Select } from "../../components/Menu";
import { Card, CardRow, Problem } from "../../components/Page";
import { BusyIndicator } from "../../components/Progress";
import { useAttempt } from "../../components/useAttempt";
import { t } from "../../texts";
import { type Connection, type ConnectionPreview, changeConnection, connectionAction } from "./connections";
import css from "./github.module.css";

interface Props {
  /** The existing connection, if it is made again. */
  existing?: Connection;
  onClose: () => void;
}

/** Returns "Ana/Site" for "https://github.com/Ana/Site.git", undefined if the text names no repository. */
const parseRepository = (text: string) =>
  /^(?:(?:https?:\/\/)?(?:www\.)?github\.com\/)?([\w.-]+\/[\w.-]+?)(?:\.git)?\/?$/.exec(text)?.[1];

const createOptions = (text: string) => {
  const name = parseRepository(text);
  return name ? [{ value: name, label: name }] : [];
};

/**
 * Connects a repository. The user chooses it and the agent that may get its data, sees what GitHub answers, and
 * confirms.
 */
export function Connect({ existing, onClose }: Props) {
  const { agents, projects, accounts } = useWorkspace(({ agents, projects, accounts }) => ({
    agents,
    projects,
    accounts,
  }));
  const suitable = accounts.filter((account) => methodOf(account).github);
  const [executable, setExecutable] = useState<string>();
  const names = useAsync(() => connectionAction("repositories", { executable }), [executable]);
  const [repository, setRepository] = useState(existing?.repository ?? "");
  const [agentId, setAgent] = useState(existing?.agentId ?? agents[0]?.id ?? "");
  const [projectId, setProject] = useState(existing?.projectId ?? projects[0]?.id ?? "");
  const usual = agents.find(({ id }) => id === agentId)?.accountId;
  const [account, setAccount] = useState(existing?.accountId);
  const accountId = (suitable.find(({ id }) => id === (account ?? usual)) ?? suitable[0])?.id ?? "";
  const [preview, setPreview] = useState<ConnectionPreview>();
  const { busy, problem, attempt } = useAttempt();
  const request = { confirmed: true, executable, repository, agentId, projectId, accountId };

  const choose =
    <Value,>(set: (value: Value) => void) =>
    (value: Value) => {
      set(value);
      setPreview(undefined);
    };
  const chooseProgram = async () => {
    const path = await call("choose_file", { purpose: "executable" });
    if (path) setExecutable(path);
  };
  const resetPreview = (error: unknown) => {
    setPreview(undefined);
    throw error;
  };
  const loadPreview = async () => setPreview(await connectionAction("preview-connect", request));
  const connect = async () => {
    await changeConnection("connect", { ...request, digest: preview!.digest }).catch(resetPreview);
    if (existing) await changeConnection("disconnect", { id: existing.id });
    onClose();
  };
  const isReady = repository && agentId && projectId && accountId;
  const options = [...new Set([...(repository ? [repository] : []), ...(names.value ?? [])])];
  const optionsOf = (rows: { id: string; name: string }[]) => rows.map(({ id, name }) => ({ value: id, label: name }));
  return (
    <Dialog
      title={t("Connect a repository", "Připojit repozitář")}
      lead={t(
        "Tavrel uses GitHub's own program, gh, and your sign-in there. It only reads.",
        "Tavrel se ptá programu gh od GitHubu, s vaším tamním přihlášením. Jen čte.",
      )}
      onClose={onClose}
      onSubmit={() => isReady && attempt(preview ? connect : loadPreview)}
      footer={
        <Button type="submit" tone="main" busy={busy} disabled={!isReady}>
          {preview ? t("Connect", "Připojit") : t("Continue", "Pokračovat")}
        </Button>
      }
    >
      {names.problem !== undefined && (
        <>
          <Problem problem={names.problem} onRetry={names.reload} />
          <div>
            <Button size="small" onPress={chooseProgram}>
              {t("Choose the program gh…", "Vybrat program gh…")}
            </Button>
          </div>
        </>
      )}
      {!names.value && names.problem === undefined && (
        <BusyIndicator small label={t("Looking at your repositories…", "Hledají se vaše repozitáře…")} />
      )}
      {names.value && (
        <div className={css.choices}>
          <Select
            showLabel
            label={t("Repository", "Repozitář")}
            value={repository}
            options={options.map((value) => ({ value, label: value }))}
            createOptions={createOptions}
            onChange={choose(setRepository)}
          />
          <Select
            showLabel
            label={t("Agent", "Agent")}
            value={agentId}
            options={optionsOf(agents)}
            onChange={choose(setAgent)}
          />
          <Select
            showLabel
            label={t("Project", "Projekt")}
            value={projectId}
            options={optionsOf(projects)}
            onChange={choose(setProject)}
          />
          <Select
            showLabel
            label={t("Account", "Účet")}
            value={accountId}
            options={suitable.map(({ id, alias }) => ({ value: id, label: alias }))}
            onChange={choose(setAccount)}
          />
        </div>
      )}
      {(agents.length === 0 || projects.length === 0 || suitable.length === 0) && (
        <p>
          {t(
            "For this you need an agent, a project and a Claude or Codex account.",
            "K tomu je potřeba agent, projekt a účet Claude nebo Codex.",
          )}
        </p>
      )}
      {problem !== undefined && <Problem problem={problem} />}
      {preview && (
        <Card>
          <CardRow
            title={preview.repository}
            detail={[
              preview.private ? t("private", "soukromý") : t("public", "veřejný"),
              t("You are {0} on GitHub", "Na GitHubu jste {0}", preview.githubIdentity.login),
            ].join(" · ")}
          />
          <p>
            {t(
              "Nothing is read yet. Next you choose what the agent may know, see it, and approve it.",
              "Zatím se nic nečte. Dál vyberete, co agent smí vědět, prohlédnete si to a schválíte.",
            )}
          </p>
        </Card>
      )}
    </Dialog>
  );
}
