import { Ellipsis, Globe, Layers, Map, Pencil } from "lucide-react";
import { useMemo, useState } from "react";
import { useSteps } from "../../bridge/live";
import type { Agent, Conversation, Organization, Task } from "../../bridge/records";
import { useWorkspace } from "../../bridge/workspace";
import { type Action, useActions } from "../../frame/action";
import { linkTo, navigate } from "../../frame/route";
import { IconButton } from "../../components/Button";
import { Dialog } from "../../components/Dialog";
import { Menu } from "../../components/Menu";
import { PaneHeader } from "../../components/Pane";
import { t } from "../../texts";
import { useTabs } from "../browser/browser";
import { AgentPlans } from "../plan/AgentPlans";
import { Context, ContextDialog } from "./Context";
import { OrganizeDialog, type OrganizeTarget } from "./OrganizeDialog";
import { ReportsMenu } from "./ReportsMenu";
import css from "./chat.module.css";
import { chatMenu } from "./menu";
import { scheduleNameOf, sourceOf, displayTitle } from "./names";

const nothing = { id: "", activity: [], plan: [] };

interface Props {
  header: Conversation;
  organization: Organization;
  agent: Agent | undefined;
  tasks: Task[];
  /** The agent's browser is shown beside the chat. */
  isBrowserShown: boolean;
  onBrowser: () => void;
}

/** Button that opens the agent's browser. A dot marks that the agent is using it. */
function BrowserButton({ run, onPress }: { run: Task | undefined; onPress: () => void }) {
  const { activity } = useSteps(run ?? nothing);
  const works = run?.status === "running" && activity.some(({ browser }) => browser);
  return (
    <span className={css.browserButton} data-works={works || undefined}>
      <IconButton icon={Globe} label={t("Open the browser", "Otevřít prohlížeč")} onPress={onPress} />
    </span>
  );
}

/** Header of a chat with its name and actions. */
export function ChatHeader({ header, organization, agent, tasks, isBrowserShown, onBrowser }: Props) {
  const project = useWorkspace(({ projects }) => projects.find(({ id }) => id === organization.projectId));
  const [organizing, setOrganizing] = useState<OrganizeTarget["what"]>();
  const [planning, setPlanning] = useState(false);
  const schedule = useWorkspace((workspace) => scheduleNameOf(workspace, header.id));
  const title = displayTitle({ ...header, organization }, tasks[0], schedule);
  const [remembering, setRemembering] = useState(false);
  const browserIsKnown = useTabs(agent?.id)?.known;
  const more = [
    agent && !browserIsKnown && { label: t("Open the browser", "Otevřít prohlížeč"), icon: Globe, onChoose: onBrowser },
    isBrowserShown && {
      label: t("What the agent remembers", "Co si agent pamatuje"),
      icon: Layers,
      onChoose: () => setRemembering(true),
    },
  ].filter((item) => !!item);
  const chat = { ...header, title, organization };
  const actions = useMemo<Action[]>(
    () => [
      {
        id: "rename-chat",
        label: () => t("Rename the chat", "Přejmenovat chat"),
        icon: Pencil,
        shortcut: "F2",
        run: () => setOrganizing("title"),
      },
      ...chatMenu({ id: header.id, organization }, setOrganizing)
        .flatMap((item) => (item && item.icon !== Pencil ? [item] : []))
        .map(({ label, icon, onChoose }, index) => ({
          id: `this-chat-${index}`,
          label: () => label,
          detail: t("This chat", "Tento chat"),
          icon,
          run: onChoose,
        })),
    ],
    [header.id, organization],
  );
  useActions(actions);
  return (
    <PaneHeader
      back={{ label: t("All chats", "Všechny chaty"), onPress: () => navigate("chat") }}
      title={title}
      detail={
        <>
          {[agent?.name ?? (sourceOf(header) || t("Without an agent", "Bez agenta")), project?.name]
            .filter(Boolean)
            .join(" · ")}
          {header.follows?.title && (
            <>
              {" · "}
              <a href={linkTo("chat", header.follows.conversationId)}>
                {t("Continues from: {0}", "Navazuje na: {0}", header.follows.title)}
              </a>
            </>
          )}
          {organization.tags?.map((tag) => ` #${tag}`)}
        </>
      }
    >
      {agent && <IconButton icon={Map} label={t("Plan", "Plán")} onPress={() => setPlanning(true)} />}
      <ReportsMenu agentId={header.agentId} />
      {!isBrowserShown && <Context id={header.id} run={tasks.at(-1)?.id} />}
      {browserIsKnown && !isBrowserShown && <BrowserButton run={tasks.at(-1)} onPress={onBrowser} />}
      <Menu placement="bottom-end" items={[...more, ...chatMenu(chat, setOrganizing)]}>
        <IconButton icon={Ellipsis} label={t("More for {0}", "Další možnosti: {0}", title)} />
      </Menu>
      {agent && planning && (
        <Dialog wide title={t("Plans of {0}", "Plány: {0}", agent.name)} onClose={() => setPlanning(false)}>
          <AgentPlans agent={agent} />
        </Dialog>
      )}
      {remembering && <ContextDialog id={header.id} run={tasks.at(-1)?.id} onClose={() => setRemembering(false)} />}
      {organizing && <OrganizeDialog chat={chat} what={organizing} onClose={() => setOrganizing(undefined)} />}
    </PaneHeader>
  );
}
