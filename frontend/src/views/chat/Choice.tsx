import { ChevronDown } from "lucide-react";
import { useState } from "react";
import type { Account, Agent } from "../../bridge/records";
import { useWorkspace } from "../../bridge/workspace";
import { Select } from "../../parts/Menu";
import { Popover } from "../../parts/Popover";
import { t } from "../../texts";
import css from "./chat.module.css";
import type { ChatChoice } from "./sending";

const efforts = () => [
  { value: "", label: t("As usual", "Obvyklé") },
  { value: "low", label: t("Low", "Nízké"), hint: t("Quick and cheap", "Rychle a levně") },
  { value: "medium", label: t("Medium", "Střední") },
  { value: "high", label: t("High", "Vysoké") },
  { value: "xhigh", label: t("Very high", "Velmi vysoké") },
  { value: "max", label: t("Highest", "Nejvyšší"), hint: t("Takes its time", "Dá si na čas") },
];

function modelsOf(account: Account | undefined, chosen: string | undefined) {
  const known = [...(account?.models ?? []), ...(account?.extraModels ?? [])].map((model) =>
    typeof model === "string" ? { value: model, label: model } : { value: model.id, label: model.name ?? model.id },
  );
  if (chosen && !known.some(({ value }) => value === chosen)) known.push({ value: chosen, label: chosen });
  return [{ value: "", label: t("The account's own choice", "Podle účtu") }, ...known];
}

interface Props {
  choice: ChatChoice;
  agent: Agent | undefined;
  onChange: (choice: ChatChoice) => unknown;
}

/** Account, model and effort for one chat, behind one button that says what holds now. */
export function Choice({ choice, agent, onChange }: Props) {
  const [anchor, setAnchor] = useState<HTMLElement | null>(null);
  const accounts = useWorkspace(({ accounts }) => accounts.filter(({ status }) => status === "connected"));
  const account = accounts.find(({ id }) => id === (choice.accountId || agent?.accountId));
  const effort = efforts().find(({ value }) => value && value === choice.effort)?.label;
  const chosen = [choice.accountId && account?.alias, choice.model, effort].filter(Boolean).join(" · ");
  const now = chosen || t("Automatic", "Automaticky");
  const label = t("Account, model and effort", "Účet, model a úsilí");
  return (
    <>
      <button
        type="button"
        className={css.choice}
        aria-haspopup="dialog"
        aria-expanded={anchor !== null}
        aria-label={`${label} ${now}`}
        data-tip={label}
        onClick={(event) => setAnchor(anchor ? null : event.currentTarget)}
      >
        <span>{now}</span>
        <ChevronDown aria-hidden />
      </button>
      {anchor && (
        <Popover anchor={anchor} onClose={() => setAnchor(null)} placement="top-start">
          <div className={css.filters} role="dialog" aria-label={label}>
            <Select
              showLabel
              label={t("Account", "Účet")}
              value={choice.accountId ?? ""}
              options={[
                {
                  value: "",
                  label: agent?.accountId ? t("The agent's", "Podle agenta") : t("Automatic", "Automaticky"),
                },
                ...accounts.map(({ id, alias }) => ({ value: id, label: alias })),
              ]}
              onChange={(accountId) => onChange({ ...choice, accountId, model: "" })}
            />
            <Select
              showLabel
              label={t("Model", "Model")}
              value={choice.model ?? ""}
              options={modelsOf(account, choice.model)}
              disabled={!account}
              onChange={(model) => onChange({ ...choice, model, accountId: choice.accountId || account?.id })}
            />
            <Select
              showLabel
              label={t("Effort", "Úsilí")}
              value={choice.effort ?? ""}
              options={efforts()}
              onChange={(effort) => onChange({ ...choice, effort })}
            />
          </div>
        </Popover>
      )}
    </>
  );
}
