import { BookOpenCheck, MoreHorizontal, Plus, RefreshCw, Unplug } from "lucide-react";
import { useState } from "react";
import { refreshWorkspace, useWorkspace } from "../../bridge/workspace";
import { Badge } from "../../components/Badge";
import { Button, IconButton } from "../../components/Button";
import { Dialog } from "../../components/Dialog";
import { EmptyState } from "../../components/EmptyState";
import { Menu } from "../../components/Menu";
import { Card, CardRow, Page } from "../../components/Page";
import { notify } from "../../components/Toast";
import { formatAgo, t, useMinuteTick } from "../../texts";
import { Connect } from "./Connect";
import { Data, titleOf } from "./Data";
import { ReadData } from "./ReadData";
import {
  type Connection,
  type RepositoryData,
  changeConnection,
  approvedIn,
  connectionAction,
  connectionsIn,
} from "./connections";
import css from "./github.module.css";

type OpenDialog = { connect: Connection | undefined } | { read: Connection; agent: string } | { view: RepositoryData };

function Repository({ connection, onOpen }: { connection: Connection; onOpen: (open: OpenDialog) => void }) {
  const { settings, agent, project, account } = useWorkspace(({ settings, agents, projects, accounts }) => ({
    settings,
    agent: agents.find(({ id }) => id === connection.agentId)?.name,
    project: projects.find(({ id }) => id === connection.projectId)?.name,
    account: accounts.find(({ id }) => id === connection.accountId)?.alias,
  }));
  const isConnected = connection.status === "connected";
  const check = async () => {
    const { status } = await connectionAction("check", { id: connection.id });
    await refreshWorkspace();
    if (status === "connected") notify(t("The connection works", "Propojení funguje"));
  };
  return (
    <Card>
      <CardRow
        title={connection.repository}
        detail={[
          agent ?? t("The agent is gone", "Agent už není"),
          project ?? t("The project is gone", "Projekt už není"),
          account ?? t("The account is gone", "Účet už není"),
        ].join(" · ")}
      >
        {isConnected ? (
          <Button
            size="small"
            icon={BookOpenCheck}
            disabled={!agent}
            onPress={() => onOpen({ read: connection, agent: agent! })}
          >
            {t("Show it something", "Něco mu ukázat")}
          </Button>
        ) : (
          <>
            <Badge tone="warn">{t("not connected any more", "už není připojeno")}</Badge>
            <Button size="small" onPress={() => onOpen({ connect: connection })}>
              {t("Connect again", "Připojit znovu")}
            </Button>
          </>
        )}
        <Menu
          placement="bottom-end"
          items={[
            isConnected
              ? { label: t("Check the connection", "Ověřit připojení"), icon: RefreshCw, onChoose: check }
              : null,
            {
              label: t("Disconnect", "Odpojit"),
              hint: t(
                "The agent no longer gets it. What agents wrote about it stays.",
                "Už to nedostane. Co o tom agenti napsali, zůstane.",
              ),
              icon: Unplug,
              danger: true,
              onChoose: () => changeConnection("disconnect", { id: connection.id }),
            },
          ]}
        >
          <IconButton icon={MoreHorizontal} label={t("More for {0}", "Další možnosti: {0}", connection.repository)} />
        </Menu>
      </CardRow>
      {approvedIn(settings, connection).map((read) => (
        <CardRow
          key={read.id}
          title={titleOf(read)}
          detail={t("Read {0}", "Přečteno {0}", formatAgo(read.data.fetchedAt))}
        >
          <Button
            size="small"
            aria-label={t("View {0}", "Zobrazit: {0}", titleOf(read))}
            onPress={() => onOpen({ view: read })}
          >
            {t("View", "Zobrazit")}
          </Button>
          <Button
            size="small"
            aria-label={t("Take back {0}", "Vzít zpět {0}", titleOf(read))}
            onPress={() => changeConnection("disable-data", { id: read.id })}
          >
            {t("Withdraw", "Vzít zpět")}
          </Button>
        </CardRow>
      ))}
    </Card>
  );
}

/** The user's connected repositories, and what agents know of them. */
export default function GitHub() {
  const settings = useWorkspace(({ settings }) => settings);
  const connections = connectionsIn(settings);
  const [open, setOpen] = useState<OpenDialog>();
  useMinuteTick();
  const close = () => setOpen(undefined);
  const add = (
    <Button icon={Plus} tone="main" onPress={() => setOpen({ connect: undefined })}>
      {t("Connect a repository", "Připojit repozitář")}
    </Button>
  );
  return (
    <>
      {connections.length === 0 ? (
        <>
          <h1 className="only-spoken">GitHub</h1>
          <EmptyState
            title={t("Your repositories, as far as you allow", "Vaše repozitáře, nakolik dovolíte")}
            action={add}
          >
            {t(
              "An agent knows the files and issues that you show it. Only agents that run commands can see more on GitHub, using your own sign-in on this computer.",
              "Agent zná soubory a issues, které mu ukážete. Víc na GitHubu uvidí jen agenti, kteří spouštějí příkazy, a to s vaším přihlášením v tomto počítači.",
            )}
          </EmptyState>
        </>
      ) : (
        <Page
          title="GitHub"
          lead={t(
            "Agents know what you approved here, as it was when you saw it.",
            "Agent ví, co jste tu schválili, tak jak to bylo, když jste to viděli.",
          )}
          actions={add}
        >
          <div className={css.list}>
            {connections.map((connection) => (
              <Repository key={connection.id} connection={connection} onOpen={setOpen} />
            ))}
          </div>
        </Page>
      )}
      {open && "connect" in open && <Connect existing={open.connect} onClose={close} />}
      {open && "read" in open && <ReadData connection={open.read} agent={open.agent} onClose={close} />}
      {open && "view" in open && (
        <Dialog wide title={titleOf(open.view)} onClose={close}>
          <Data read={open.view} />
        </Dialog>
      )}
    </>
  );
}
