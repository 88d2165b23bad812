import { FlaskConical, MoreHorizontal, Pencil, Plus, Trash2 } from "lucide-react";
import { useState } from "react";
import { useAsync } from "../../bridge/useAsync";
import { useWorkspace, workspaceCall } from "../../bridge/workspace";
import { Button, IconButton } from "../../components/Button";
import { Toggle } from "../../components/Choice";
import { Dialog } from "../../components/Dialog";
import { EmptyState } from "../../components/EmptyState";
import { Initial } from "../../components/Initial";
import { Menu } from "../../components/Menu";
import { Card, CardRow, Page, Section } from "../../components/Page";
import { t } from "../../texts";
import { Editor } from "./Editor";
import { Tools } from "./Tools";
import {
  type TestResult,
  type ToolServer,
  removeServer,
  saveServer,
  serversIn,
  testServer,
  formatCommand,
} from "./servers";

const newServer = (): ToolServer => ({ name: "", command: "", enabled: true, agents: "all" });

/** External programs that give agents more tools. */
export default function ToolServers() {
  const agents = useWorkspace(({ agents }) => agents);
  const servers = useWorkspace(({ settings }) => serversIn(settings));
  const found = useAsync(() => workspaceCall("ownServers", {}), []).value ?? [];
  const [open, setOpen] = useState<{ server: ToolServer; isNew?: boolean }>();
  const [tested, setTested] = useState<{ name: string; result: TestResult }>();

  const nameOf = (id: string) => agents.find((agent) => agent.id === id)?.name;
  const describeAgents = ({ agents }: ToolServer) =>
    Array.isArray(agents)
      ? agents.map(nameOf).filter(Boolean).join(", ") || t("Not used by anyone yet", "Zatím ho nikdo nepoužívá")
      : t("For all agents that work with files", "Pro všechny agenty, kteří pracují se soubory");
  const others = found.filter((one) => !servers.some((server) => formatCommand(server) === formatCommand(one)));
  const add = (
    <Button icon={Plus} tone="main" onPress={() => setOpen({ server: newServer(), isNew: true })}>
      {t("Add a tool server", "Přidat server nástrojů")}
    </Button>
  );
  const offered = others.length > 0 && (
    <Section
      title={t("Found on this computer", "Nalezené v tomto počítači")}
      lead={t(
        "Claude Code and Codex use these for you. Add them to make them available to your agents here.",
        "Claude Code a Codex je pro vás používají. Přidejte je a budou je mít i vaši agenti.",
      )}
    >
      <Card>
        {others.map(({ from, ...server }) => (
          <CardRow
            key={from + server.name}
            leading={<Initial name={server.name} />}
            title={server.name}
            detail={`${from === "codex" ? "Codex" : "Claude Code"} · ${formatCommand(server)}`}
          >
            <Button size="small" onPress={() => setOpen({ server: { ...newServer(), ...server }, isNew: true })}>
              {t("Add", "Přidat")}
            </Button>
          </CardRow>
        ))}
      </Card>
    </Section>
  );

  return (
    <>
      {servers.length === 0 && !offered ? (
        <EmptyState title={t("More tools for your agents", "Další nástroje pro vaše agenty")} action={add}>
          {t(
            "A tool server lets agents use another program: a database, your notes, a website's data.",
            "Server nástrojů dovolí agentům používat jiný program: databázi, vaše poznámky, data webu.",
          )}
        </EmptyState>
      ) : (
        <Page
          title={t("Tool servers", "Servery nástrojů")}
          lead={t("Other programs your agents can use.", "Další programy, které mohou vaši agenti používat.")}
          actions={add}
        >
          {servers.length > 0 && (
            <Card>
              {servers.map((server, at) => (
                <CardRow
                  key={at}
                  leading={<Initial name={server.name} />}
                  title={server.name}
                  detail={`${describeAgents(server)} · ${formatCommand(server)}`}
                >
                  <Button
                    size="small"
                    icon={FlaskConical}
                    onPress={async () => setTested({ name: server.name, result: await testServer(server) })}
                  >
                    {t("Test", "Vyzkoušet")}
                  </Button>
                  <Toggle
                    hideLabel
                    label={t("Let agents use {0}", "Agenti smějí používat {0}", server.name)}
                    checked={server.enabled === true}
                    onChange={(enabled) => saveServer({ ...server, enabled }, server)}
                  />
                  <Menu
                    placement="bottom-end"
                    items={[
                      { label: t("Edit", "Upravit"), icon: Pencil, onChoose: () => setOpen({ server }) },
                      null,
                      {
                        label: t("Remove", "Odebrat"),
                        icon: Trash2,
                        danger: true,
                        onChoose: () => removeServer(server),
                      },
                    ]}
                  >
                    <IconButton icon={MoreHorizontal} label={t("More for {0}", "Další možnosti: {0}", server.name)} />
                  </Menu>
                </CardRow>
              ))}
            </Card>
          )}
          {offered}
        </Page>
      )}
      {open && (
        <Editor
          server={open.server}
          isNew={open.isNew === true}
          onSave={(server) => saveServer(server, open.isNew ? undefined : open.server)}
          onClose={() => setOpen(undefined)}
        />
      )}
      {tested && (
        <Dialog title={tested.name} onClose={() => setTested(undefined)}>
          <Tools tested={tested.result} />
        </Dialog>
      )}
    </>
  );
}
