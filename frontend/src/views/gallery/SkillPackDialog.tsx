import { useRef, useState } from "react";
import { refreshWorkspace, useWorkspace, workspaceCall } from "../../bridge/workspace";
import { Button } from "../../components/Button";
import { Toggle } from "../../components/Choice";
import { Dialog } from "../../components/Dialog";
import { TextArea, TextField } from "../../components/Field";
import { Select } from "../../components/Menu";
import { Problem } from "../../components/Page";
import { notify } from "../../components/Toast";
import { agentOption } from "../../components/options";
import { t } from "../../texts";
import css from "./gallery.module.css";
import type { Pack } from "./packs";

declare module "../../bridge/workspace" {
  interface WorkspaceActions {
    applyRolePack: { payload: object; result: { added: number; agentName: string } };
  }
}

const newAgent = "new";

/** The skills of a pack. The user can read, change and deselect them before an agent learns them. */
export function SkillPackDialog({ pack, onClose }: { pack: Pack; onClose: () => void }) {
  const agents = useWorkspace(({ agents }) => agents);
  const [skills, setSkills] = useState(() => pack.skills.map((skill) => ({ ...skill, selected: true })));
  const [chosen, setChosen] = useState(agents[0]?.id ?? newAgent);
  const [name, setName] = useState("");
  const [problem, setProblem] = useState<unknown>();
  const [ids] = useState(() => ({ agent: crypto.randomUUID(), skills: pack.skills.map(() => crypto.randomUUID()) }));
  // Repeating the same request must not apply it twice. A changed request is another operation.
  const operation = useRef<{ text: string; id: string }>(undefined);
  const isNew = chosen === newAgent;
  const change = (at: number, changes: object) =>
    setSkills((all) => all.map((skill, place) => (place === at ? { ...skill, ...changes } : skill)));

  const applyPack = async () => {
    setProblem(undefined);
    const agentId = isNew ? ids.agent : chosen;
    try {
      const request = {
        agentId,
        agent: isNew
          ? { id: agentId, name: name.trim(), role: pack.summary, permission: "read-only", autoApprove: true }
          : null,
        skills: skills.flatMap(({ selected, name, instructions }, at) =>
          selected
            ? {
                id: `skill-proposal:${ids.skills[at]}`,
                agentId,
                name,
                description: "",
                instructions,
                source: `pack:${pack.id}`,
                status: "approved",
              }
            : [],
        ),
      };
      const text = JSON.stringify(request);
      if (operation.current?.text !== text) operation.current = { text, id: crypto.randomUUID() };
      const { added, agentName } = await workspaceCall("applyRolePack", {
        ...request,
        operationId: operation.current.id,
      });
      await refreshWorkspace();
      notify(
        added > 0
          ? t("{0} has learned it", "{0} to teď umí", agentName)
          : t("{0} already knew all of it", "{0} už to všechno umí", agentName),
      );
      onClose();
    } catch (failure) {
      setProblem(failure);
    }
  };

  return (
    <Dialog
      wide
      title={pack.name}
      lead={pack.summary}
      onClose={onClose}
      footer={
        <>
          <Button onPress={onClose}>{t("Cancel", "Zrušit")}</Button>
          <Button
            tone="main"
            disabled={(isNew && !name.trim()) || !skills.some(({ selected }) => selected)}
            onPress={applyPack}
          >
            {t("Teach it", "Naučit")}
          </Button>
        </>
      }
    >
      <div className={css.packForm}>
        <Select
          showLabel
          label={t("Who should learn it", "Kdo se to naučí")}
          value={chosen}
          options={[...agents.map(agentOption), { value: newAgent, label: t("A new agent", "Nový agent") }]}
          onChange={setChosen}
        />
        {isNew && <TextField label={t("Name", "Název")} maxLength={120} value={name} onChange={setName} />}
        {skills.map((skill, at) => (
          <section key={at}>
            <Toggle label={skill.name} checked={skill.selected} onChange={(selected) => change(at, { selected })} />
            {skill.selected && (
              <TextArea
                hideLabel
                label={t("How to do it: {0}", "Jak na to: {0}", skill.name)}
                maxLength={6000}
                value={skill.instructions}
                onChange={(instructions) => change(at, { instructions })}
              />
            )}
          </section>
        ))}
        {problem !== undefined && <Problem problem={problem} />}
      </div>
    </Dialog>
  );
}
