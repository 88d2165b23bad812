import { GraduationCap } from "lucide-react";
import { useState } from "react";
import type { Agent } from "../../bridge/records";
import { useWorkspace } from "../../bridge/workspace";
import { startNew } from "../../frame/recordForm";
import { Avatar } from "../../parts/Avatar";
import { Button } from "../../parts/Button";
import { Page, Section } from "../../parts/Page";
import { t } from "../../texts";
import { firstRights } from "../agents/rights";
import { Draft } from "./Draft";
import { GivePack } from "./GivePack";
import css from "./gallery.module.css";
import { type Pack, packs } from "./packs";
import { type ReadyMade, readyMade } from "./readyMade";

/** Agents to hire, drafted from one sentence or ready-made, and packs of skills for a role. */
export default function Gallery() {
  const accounts = useWorkspace(({ accounts }) => accounts);
  const [pack, setPack] = useState<Pack>();
  const hire = (agent: ReadyMade) =>
    startNew<Agent>("agents", { ...agent, ...firstRights(accounts, agent.permission) });
  return (
    <Page
      wide
      title={t("Gallery", "Galerie")}
      lead={t(
        "Find someone for the job. You can change everything about them.",
        "Najděte někoho na práci. Všechno na něm můžete změnit.",
      )}
    >
      <Draft />
      <Section title={t("Ready to start", "Mohou hned začít")}>
        <ul role="list" className={css.tiles}>
          {readyMade().map((agent) => (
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
                <p>{one.line}</p>
              </div>
              <Button size="small" aria-label={t("View {0}", "Zobrazit: {0}", one.name)} onPress={() => setPack(one)}>
                {t("View", "Zobrazit")}
              </Button>
            </li>
          ))}
        </ul>
      </Section>
      {pack && <GivePack pack={pack} onClose={() => setPack(undefined)} />}
    </Page>
  );
}
