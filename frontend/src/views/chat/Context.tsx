import { Layers } from "lucide-react";
import { useEffect, useState } from "react";
import { call } from "../../bridge/call";
import { listen } from "../../bridge/events";
import { useAsync } from "../../bridge/useAsync";
import { workspaceCall } from "../../bridge/workspace";
import { SentTextDetails } from "../../components/Approval";
import { Button, IconButton } from "../../components/Button";
import { Code } from "../../components/Code";
import { Dialog } from "../../components/Dialog";
import { Problem } from "../../components/Page";
import { Popover } from "../../components/Popover";
import { BusyIndicator } from "../../components/Progress";
import { counted, formatAgo, formatNumber, t } from "../../texts";
import css from "./chat.module.css";

interface ContextStatus {
  messages: number;
  carried: number;
  messageTokens: number;
  summaryTokens: number;
  noteTokens: number;
  untilAutomatic: number;
  summarizedThrough: number;
  summaryAt: number | null;
  enabled: boolean;
  busy: boolean;
  /** Why the latest attempt at a summary failed. */
  problem: string | null;
  /** The agent's own program still remembers the chat. */
  continuing: boolean;
}

declare module "../../bridge/commands" {
  interface Results {
    context_action: ContextStatus;
  }
}

/** Number of tokens in the heading of the notes. There are no notes if they have no more than this. */
const headingTokens = 8;

const tokens = (count: number) =>
  t("{0} tokens", "{0} tokenů", formatNumber(count, { notation: "compact", maximumSignificantDigits: 2 }));

/** The records of the user that an agent receives at the start of a run, as shown in an approval. */
function Records({ run }: { run: string }) {
  const startContext = useAsync(() => workspaceCall("toldAtStart", { id: run }), [run]).value?.trim();
  if (!startContext) return null;
  const label = t(
    "Open tasks, plans, boards and the names of agents",
    "Otevřené úkoly, plány, nástěnky a jména agentů",
  );
  return (
    <SentTextDetails label={`${label} · ${tokens(startContext.length / 4)}`}>
      {() => <Code showAll text={startContext} language="system" />}
    </SentTextDetails>
  );
}

interface Props {
  id: string;
  /** Id of the chat's last run. The next one receives the same records. */
  run?: string;
}

function Status({ id, run }: Props) {
  const status = useAsync(() => call("context_action", { conversation: id, action: "status" }), [id]);
  const { value, reload } = status;
  // A summary is written by a run, so the status changes with the runs.
  useEffect(() => listen("quarn:task-progress", (progress) => progress.status && void reload()), [reload]);
  if (status.problem !== undefined) return <Problem problem={status.problem} onRetry={status.reload} />;
  if (!value) return <BusyIndicator small label={t("Loading…", "Načítá se…")} />;
  const summarise = async () => status.set(await call("context_action", { conversation: id, action: "summarize" }));
  return (
    <>
      <h3>{t("What is sent with your next message", "Co se pošle s vaší další zprávou")}</h3>
      <p>
        {counted(
          value.carried,
          ["{0} recent message", "{0} recent messages"],
          ["{0} nedávná zpráva", "{0} nedávné zprávy", "{0} nedávných zpráv"],
        )}
        {` · ${tokens(value.messageTokens)}`}
      </p>
      {value.summaryAt !== null && (
        <p>
          {value.summaryTokens > 0
            ? `${t("A summary of everything before", "Souhrn toho, co bylo předtím")} · ${tokens(value.summaryTokens)}`
            : t("A summary is ready for when the chat grows longer", "Souhrn je připravený, až bude chat delší")}
          {` · ${formatAgo(value.summaryAt)}`}
        </p>
      )}
      {value.noteTokens > headingTokens && (
        <p>
          {t(
            "Your notes, and what agents noted in other chats",
            "Vaše poznámky a to, co si agenti poznamenali v jiných chatech",
          )}
          {` · ${tokens(value.noteTokens)}`}
        </p>
      )}
      {run && <Records run={run} />}
      {value.continuing && (
        <p>{t("The agent still remembers this chat on its own.", "Agent si tento chat ještě sám pamatuje.")}</p>
      )}
      {value.enabled && !value.busy && value.untilAutomatic > 0 && (
        <p className={css.hint}>
          {counted(
            value.untilAutomatic,
            ["The next summary comes after {0} message.", "The next summary comes after {0} messages."],
            [
              "Další souhrn bude po {0} zprávě.",
              "Další souhrn bude po {0} zprávách.",
              "Další souhrn bude po {0} zprávách.",
            ],
          )}
        </p>
      )}
      {value.problem !== null && !value.busy && <Problem problem={value.problem} />}
      {value.busy ? (
        <BusyIndicator small label={t("The summary is being written…", "Souhrn se právě píše…")} />
      ) : (
        <Button size="small" disabled={!value.enabled || value.messages <= value.summarizedThrough} onPress={summarise}>
          {t("Summarise now", "Shrnout teď")}
        </Button>
      )}
    </>
  );
}

/** Like Context, but as a dialog, for chats whose header has no room for the button. */
export const ContextDialog = ({ onClose, ...chat }: Props & { onClose: () => void }) => (
  <Dialog title={t("What the agent remembers", "Co si agent pamatuje")} onClose={onClose}>
    <div className={css.context} data-wide>
      <Status {...chat} />
    </div>
  </Dialog>
);

/** Button that shows how much of a long chat the agent still knows. */
export function Context(chat: Props) {
  const [anchor, setAnchor] = useState<HTMLElement | null>(null);
  return (
    <>
      <IconButton
        icon={Layers}
        label={t("What the agent remembers", "Co si agent pamatuje")}
        aria-expanded={anchor !== null}
        onPress={(event) => setAnchor(anchor ? null : event.currentTarget)}
      />
      {anchor && (
        <Popover anchor={anchor} onClose={() => setAnchor(null)} placement="bottom-end">
          <div className={css.context}>
            <Status {...chat} />
          </div>
        </Popover>
      )}
    </>
  );
}
