import type { Agent } from "../../bridge/records";
import { Select } from "../../components/Menu";
import { agentOption } from "../../components/options";
import { t } from "../../texts";
import css from "./chat.module.css";

/** Selects the agent that continues an imported chat, since its own assistant can't. */
export function ContinuingAgentSelect({
  agents,
  chosen,
  onChoose,
}: {
  agents: readonly Agent[];
  chosen: Agent | undefined;
  onChoose: (id: string) => void;
}) {
  return (
    <div>
      <p className={css.hint}>
        {t(
          "This chat was imported. Your message starts a new one that goes on from here.",
          "Tento chat je importovaný. Vaší zprávou začne nový, který na tento naváže.",
        )}
      </p>
      {agents.length > 0 && (
        <Select
          bare
          showLabel
          label={t("Who should do it?", "Kdo to má udělat?")}
          value={chosen?.id ?? ""}
          options={[{ value: "", label: t("Without an agent", "Bez agenta") }, ...agents.map(agentOption)]}
          onChange={onChoose}
        />
      )}
    </div>
  );
}
