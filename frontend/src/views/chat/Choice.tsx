import { ChevronDown } from "lucide-react";
import { useState } from "react";
import type { Agent } from "../../bridge/records";
import { useWorkspace } from "../../bridge/workspace";
import { Select } from "../../parts/Menu";
import { Popover } from "../../parts/Popover";
import { t } from "../../texts";
import { ModelChoice } from "../accounts/ModelChoice";
import { effortOptions } from "../accounts/models";
import css from "./chat.module.css";
import type { ChatChoice } from "./sending";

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
  const effort = effortOptions().find(({ value }) => value && value === choice.effort)?.label;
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
        <Popover anchor={anchor} onClose={() => setAnchor(null)} placement="top-start" form={label}>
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
          <ModelChoice
            account={account}
            value={choice.model}
            onChange={(model) => onChange({ ...choice, model, accountId: choice.accountId || account?.id })}
          />
          <Select
            showLabel
            label={t("Effort", "Úsilí")}
            value={choice.effort ?? ""}
            options={effortOptions()}
            onChange={(effort) => onChange({ ...choice, effort })}
          />
        </Popover>
      )}
    </>
  );
}
