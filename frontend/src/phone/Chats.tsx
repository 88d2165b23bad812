import { Plus } from "lucide-react";
import { useState } from "react";
import { gaugesOf } from "../bridge/gauges";
import { useAsync } from "../bridge/useAsync";
import { Button } from "../components/Button";
import { Problem } from "../components/Page";
import { Row, RowPlaceholder } from "../components/Row";
import { report } from "../components/Toast";
import { formatAgo, formatNumber, t } from "../texts";
import { Select } from "./Preferences";
import { Sheet } from "./Sheet";
import css from "./phone.module.css";
import { replaceView } from "./route";
import { type ChatState, chatTitle } from "./api/chat";
import { get, post, readJson } from "./api/computer";
import { type Agent, type Home, newChat, useHome } from "./api/home";

interface Account {
  id: string;
  name: string | null;
  efforts: string[];
  modelEfforts: Record<string, string[]>;
  models: { id: string; label: string }[];
}

interface Chosen {
  accountId: string;
  model: string;
  effort: string;
}

interface Choices {
  accounts: Account[];
  chosen: Chosen | null;
  /** The account and model that answer the next message. `name` is null if any free account can do so. */
  answers: { accountId: string; name: string | null; model: string };
}

const load = async <Value,>(path: string) => readJson<Value>(await get(path));

const efforts = {
  low: () => t("Low", "Nízké"),
  medium: () => t("Medium", "Střední"),
  high: () => t("High", "Vysoké"),
  xhigh: () => t("Very high", "Velmi vysoké"),
  max: () => t("Highest", "Nejvyšší"),
};

/** Returns a text such as "93 % of 5 hours used". */
function usedOf(home: Home | undefined, account: string | null | undefined) {
  const limits = home?.limits.find(({ id }) => id === account)?.limits ?? [];
  const [gauge] = gaugesOf(limits as Parameters<typeof gaugesOf>[0], Date.now() / 1000);
  if (!gauge) return undefined;
  const percent = formatNumber(gauge.percent / 100, { style: "percent" });
  return gauge.label
    ? t("{0} of {1} used", "Využito {0} z {1}", percent, gauge.label)
    : t("{0} used", "Využito {0}", percent);
}

interface ModelSelectionProps {
  agent: Agent;
  conversationId: string;
  choices: Choices;
  onChange: (choices: Choices) => void;
}

/** Selects the account, model and effort with which the agent answers in this chat. */
function ModelSelection({ agent, conversationId, choices, onChange }: ModelSelectionProps) {
  const { accounts, chosen } = choices;
  const account = accounts.find(({ id }) => id === chosen?.accountId);
  const choose = async (change: Partial<Chosen>) => {
    const next = { accountId: "", model: "", effort: "", ...chosen, ...change };
    const choice = next.accountId ? next : { clear: true };
    try {
      const saved = await post<Omit<Choices, "accounts">>("/api/choice", {
        agentId: agent.id,
        conversationId,
        ...choice,
      });
      onChange({ accounts, ...saved });
    } catch (problem) {
      report(problem);
    }
  };
  const known = account?.modelEfforts[chosen?.model ?? ""]?.filter((effort) => effort in efforts);
  const levels = (known?.length ? known : (account?.efforts ?? [])) as (keyof typeof efforts)[];
  const usual = t("Default", "Výchozí");
  return (
    <>
      <Select
        label={t("Account", "Účet")}
        value={account?.id ?? ""}
        options={[["", usual], ...accounts.map(({ id, name }): [string, string] => [id, name ?? id])]}
        onChange={(accountId) => choose({ accountId, model: "", effort: "" })}
      />
      {account && account.models.length > 0 && (
        <Select
          label={t("Model", "Model")}
          value={chosen?.model ?? ""}
          options={[["", usual], ...account.models.map(({ id, label }): [string, string] => [id, label])]}
          onChange={(model) => choose({ model, effort: "" })}
        />
      )}
      {levels.length > 0 && (
        <Select
          label={t("Effort", "Úsilí")}
          value={chosen?.effort ?? ""}
          options={[["", usual], ...levels.map((level): [string, string] => [level, efforts[level]()])]}
          onChange={(effort) => choose({ effort })}
        />
      )}
    </>
  );
}

interface Props {
  agent: Agent;
  chat: ChatState;
  onClose: () => void;
}

/** An agent's chats, and the account and model that answer in the open one. */
export function Chats({ agent, chat: { conversationId }, onClose }: Props) {
  const [isChoosing, setChoosing] = useState(false);
  const home = useHome(({ home }) => home);
  const query = `agent=${encodeURIComponent(agent.id)}&conversation=${encodeURIComponent(conversationId ?? "")}`;
  const chats = useAsync(
    () =>
      load<{ conversations: { id: string; title: string; project: string | null; at: number }[] }>(
        `/api/conversations?${query}&order=used`,
      ),
    [query],
  );
  const choices = useAsync(() => load<Choices>(`/api/choices?${query}`), [query]);
  const { accounts = [], answers } = choices.value ?? {};
  const show = (conversation?: string) => {
    onClose();
    replaceView({ kind: "chat", agent: agent.id, conversation });
  };
  return (
    <Sheet title={t("Chats with {0}", "Chaty: {0}", agent.name)} onClose={onClose}>
      {chats.problem !== undefined && <Problem problem={chats.problem} onRetry={chats.reload} />}
      <div className={css.list}>
        {!chats.value && chats.problem === undefined && <RowPlaceholder />}
        {chats.value?.conversations.map(({ id, title, project, at }) => (
          <Row
            key={id}
            title={chatTitle(title)}
            detail={project}
            trailing={formatAgo(at)}
            chosen={id === conversationId}
            onPress={() => show(id)}
          />
        ))}
      </div>
      {conversationId && accounts.length > 0 && (
        <button
          type="button"
          className={css.answers}
          aria-expanded={isChoosing}
          onClick={() => setChoosing(!isChoosing)}
        >
          <span>
            {t("Answers with", "Odpovídá přes")}
            <small>{usedOf(home, answers?.accountId)}</small>
          </span>
          {[answers?.name ?? t("Any account", "Kterýkoli účet"), answers?.model].filter(Boolean).join(" · ")}
        </button>
      )}
      {isChoosing && choices.value && (
        <ModelSelection agent={agent} conversationId={conversationId!} choices={choices.value} onChange={choices.set} />
      )}
      <Button tone="main" size="large" icon={Plus} onPress={async () => show((await newChat(agent.id)).conversationId)}>
        {t("New chat", "Nový chat")}
      </Button>
    </Sheet>
  );
}
