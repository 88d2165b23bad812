import { GraduationCap } from "lucide-react";
import { useState } from "react";
import type { Agent } from "../../bridge/records";
import { useWorkspace } from "../../bridge/workspace";
import { openNewForm } from "../../frame/recordForm";
import { Avatar } from "../../components/Avatar";
import { Button } from "../../components/Button";
import { Page, Section } from "../../components/Page";
import { t } from "../../texts";
import { defaultRights } from "../agents/rights";
import { DraftAgent } from "./DraftAgent";
import { SkillPackDialog } from "./SkillPackDialog";
import css from "./gallery.module.css";
import { type Pack, packs } from "./packs";
import { type PresetAgent, presetAgents } from "./presetAgents";

/** Agents to hire, drafted from one sentence or ready-made, and packs of skills for a role. */
export default function Gallery() {
  const accounts = useWorkspace(({ accounts }) => accounts);
  const [pack, setPack] = useState<Pack>();
  const hire = (agent: PresetAgent) =>
    openNewForm<Agent>("agents", { ...agent, ...defaultRights(accounts, agent.permission) });
  return (
    <Page
      wide
      title={t("Gallery", "Galerie")}
      lead={t(
        "Find someone for the job. You can change everything about them.",
        "Najděte někoho na práci. Všechno na něm můžete změnit.",
      )}
    >
      <DraftAgent />
      <Section title={t("Ready to start", "Mohou hned začít")}>
        <ul role="list" className={css.tiles}>
          {presetAgents().map((agent) => (
            <li key={agent.name}>
              <Avatar face={agent.avatar} size={48} />
              <div>
                <strong>{agent.name}</strong>
                <p>{agent.role}</p>
              </div>
              <Button size="small" aria-label={t("Hire {0}", "Najmout: {0}", agent.name)} onPress={() => hire(agent)}>
                {t("Hire", "Najmout")}
              </Button>
            </li>
          ))}
        </ul>
      </Section>
      <Section
        title={t("Packs for a role", "Balíčky pro roli")}
        lead={t("Teach one of your agents how a job is done.", "Naučte některého ze svých agentů, jak se práce dělá.")}
      >
        <ul role="list" className={css.tiles}>
          {packs().map((one) => (
            <li key={one.id}>
              <GraduationCap aria-hidden />
              <div>
                <strong>{one.name}</strong>
                <p>{one.summary}</p>
              </div>
              <Button size="small" aria-label={t("View {0}", "Zobrazit: {0}", one.name)} onPress={() => setPack(one)}>
                {t("View", "Zobrazit")}
              </Button>
            </li>
          ))}
        </ul>
      </Section>
      {pack && <SkillPackDialog pack={pack} onClose={() => setPack(undefined)} />}
    </Page>
  );
}
