import { Eye, MoreHorizontal, Trash2, UserPlus } from "lucide-react";
import { useState } from "react";
import { call } from "../../bridge/call";
import { type Mailbox, isMailbox, mailboxOf } from "../../bridge/mailboxes";
import type { Agent } from "../../bridge/records";
import { useAsync } from "../../bridge/useAsync";
import { changeAgent, refreshWorkspace, useWorkspace } from "../../bridge/workspace";
import { Avatar } from "../../components/Avatar";
import { Button, IconButton } from "../../components/Button";
import { Toggle } from "../../components/Choice";
import { Dialog } from "../../components/Dialog";
import { EmptyState } from "../../components/EmptyState";
import { Menu } from "../../components/Menu";
import { Card, CardRow, Page, Problem, Section } from "../../components/Page";
import { BusyIndicator } from "../../components/Progress";
import { agentOption } from "../../components/options";
import { counted, formatDateTime, t } from "../../texts";

/** An email in the inbox. Without `from`, it can't be read. */
interface Message {
  id: number;
  date?: string;
  from?: string;
  subject?: string;
}

declare module "../../bridge/commands" {
  interface Results {
    publish_action: unknown;
  }
}

const mailboxAction = (action: string, payload: object) => call("publish_action", { action, payload });

async function changeMailbox(action: string, payload: object) {
  await mailboxAction(action, payload);
  await refreshWorkspace();
}

/** Translates a text of the back end such as "ana · 120 messages, 4 unread". */
function accountInWords(account: string): string {
  const [, user, all, unread] = /^(.*) · (\d+) messages, (\d+) unread$/.exec(account) ?? [];
  if (!all) return account;
  const messages = counted(Number(all), ["{0} message", "{0} messages"], ["{0} zpráva", "{0} zprávy", "{0} zpráv"]);
  return `${user} · ${messages} · ${t("unread: {0}", "nepřečtené: {0}", unread!)}`;
}

/** The newest messages as an agent gets them. */
function InboxPreview({ mailbox, onClose }: { mailbox: Mailbox; onClose: () => void }) {
  const { value, problem, reload } = useAsync(
    () => mailboxAction("newestMessages", { id: mailbox.id }) as Promise<Message[]>,
    [mailbox.id],
  );
  const titleOf = ({ from, subject }: Message) =>
    from === undefined ? t("can't be read", "nejde přečíst") : subject || t("No subject", "Bez předmětu");
  const when = ({ date }: Message) => date && formatDateTime(Date.parse(date) / 1000);
  return (
    <Dialog
      wide
      title={t("What an agent sees", "Co vidí agent")}
      lead={t(
        "It can also read whole messages, search the others and leave drafts.",
        "Může také přečíst každou zprávu celou, hledat v ostatních a připravovat koncepty.",
      )}
      onClose={onClose}
    >
      {!!problem && <Problem problem={problem} onRetry={reload} />}
      {!value && !problem && <BusyIndicator small label={t("Opening…", "Otevírá se…")} />}
      {value?.length === 0 && <p>{t("The inbox is empty.", "Doručená pošta je prázdná.")}</p>}
      {!!value?.length && (
        <Card>
          {value.map((message) => (
            <CardRow
              key={message.id}
              title={titleOf(message)}
              detail={[message.from, when(message)].filter(Boolean).join(" · ")}
            />
          ))}
        </Card>
      )}
    </Dialog>
  );
}

function Remove({ mailbox, onClose }: { mailbox: Mailbox; onClose: () => void }) {
  const remove = async () => {
    await changeMailbox("deleteChannel", { id: mailbox.id });
    onClose();
  };
  return (
    <Dialog
      title={t("Remove {0}?", "Odebrat {0}?", mailbox.name)}
      lead={t(
        "Your mail stays where it is. Tavrel forgets the password, and the mailbox can't be added again.",
        "Vaše pošta zůstane, kde je. Tavrel zapomene heslo a schránku už nepůjde přidat znovu.",
      )}
      onClose={onClose}
      footer={
        <>
          <Button onPress={onClose}>{t("Cancel", "Zrušit")}</Button>
          <Button tone="danger" onPress={remove}>
            {t("Remove", "Odebrat")}
          </Button>
        </>
      }
    />
  );
}

function UserMailbox({ mailbox, mailboxes }: { mailbox: Mailbox; mailboxes: Mailbox[] }) {
  const { id, name, enabled } = mailbox;
  const agents = useWorkspace(({ agents }) => agents);
  const state = useAsync(() => mailboxAction("testChannel", { id }) as Promise<{ account: string }>, [id]);
  const [open, setOpen] = useState<"inside" | "remove">();
  const close = () => setOpen(undefined);

  const has = ({ publishChannels }: Agent) => !!publishChannels?.includes(id);
  // An agent only reads the first enabled mailbox in its list.
  const save = (agent: Agent, first: string[]) =>
    changeAgent(agent.id, ({ publishChannels = [] }) => ({
      publishChannels: [...first, ...publishChannels.filter((one) => one !== id)],
    }));
  const assignTo = (agent: Agent) => save(agent, [id]);
  const removeFrom = (agent: Agent) => save(agent, []);

  const readers = agents.filter(has);
  const rest = agents.filter((agent) => !has(agent));
  const describeReader = (agent: Agent) => {
    const first = mailboxOf(agent, mailboxes);
    if (!first) return t("Reads nothing while the mailbox is off", "Dokud je schránka vypnutá, nic nečte");
    if (first.id !== id) return t("Reads {0} now", "Teď čte {0}", first.name);
    return t("Reads it and leaves drafts", "Čte ji a připravuje koncepty");
  };
  return (
    <Section
      title={name}
      lead={state.value ? accountInWords(state.value.account) : (mailbox.credentials.user ?? "")}
      actions={
        <>
          <Button size="small" icon={Eye} onPress={() => setOpen("inside")}>
            {t("What an agent sees", "Co vidí agent")}
          </Button>
          <Toggle
            hideLabel
            label={t("Let agents use {0}", "Agenti smějí používat {0}", name)}
            checked={enabled}
            onChange={(enabled) => changeMailbox("saveChannel", { value: { ...mailbox, enabled } })}
          />
          <Menu
            placement="bottom-end"
            items={[{ label: t("Remove", "Odebrat"), icon: Trash2, danger: true, onChoose: () => setOpen("remove") }]}
          >
            <IconButton icon={MoreHorizontal} label={t("More for {0}", "Další možnosti: {0}", name)} />
          </Menu>
        </>
      }
    >
      {!!state.problem && <Problem problem={state.problem} onRetry={state.reload} />}
      <Card>
        {readers.map((agent) => (
          <CardRow
            key={agent.id}
            leading={<Avatar face={agent.avatar} />}
            title={agent.name}
            detail={describeReader(agent)}
          >
            <Button
              size="small"
              aria-label={t("Take {0} back from {1}", "Vzít {0} zpět od: {1}", name, agent.name)}
              onPress={() => removeFrom(agent)}
            >
              {t("Withdraw", "Vzít zpět")}
            </Button>
          </CardRow>
        ))}
        {rest.length > 0 && (
          <CardRow
            title={
              readers.length
                ? t("Another agent", "Další agent")
                : t("No agent reads it yet", "Zatím ji nečte žádný agent")
            }
          >
            <Menu
              placement="bottom-end"
              items={rest.map((agent) => ({ ...agentOption(agent), onChoose: () => assignTo(agent) }))}
            >
              <Button size="small" icon={UserPlus}>
                {t("Give it to an agent", "Dát agentovi")}
              </Button>
            </Menu>
          </CardRow>
        )}
      </Card>
      {open === "inside" && <InboxPreview mailbox={mailbox} onClose={close} />}
      {open === "remove" && <Remove mailbox={mailbox} onClose={close} />}
    </Section>
  );
}

/** The mailboxes that came with the workspace, and the agents that read them. */
export default function Mail() {
  const settings = useWorkspace(({ settings }) => settings);
  const mailboxes = settings.filter(isMailbox);
  if (mailboxes.length === 0)
    return (
      <EmptyState title={t("No mailbox here", "Žádná schránka")}>
        {t(
          "Mailboxes that come with a workspace appear here.",
          "Tady najdete schránky, které s sebou přinese pracovní prostor.",
        )}
      </EmptyState>
    );
  return (
    <Page
      title={t("Mail", "Pošta")}
      lead={t(
        "The agents you choose can read your mail and leave drafts. They never send anything, and nothing is marked as read.",
        "Agenti, které vyberete, smějí číst vaši poštu a připravovat koncepty. Nikdy nic neodešlou a nic neoznačí jako přečtené.",
      )}
    >
      {mailboxes.map((mailbox) => (
        <UserMailbox key={mailbox.id} mailbox={mailbox} mailboxes={mailboxes} />
      ))}
    </Page>
  );
}
