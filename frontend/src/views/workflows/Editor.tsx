import { ArrowDown, ArrowUp, GripVertical, Hand, Plus, X } from "lucide-react";
import { type DragEvent, useRef, useState } from "react";
import { useUnsaved } from "../../bridge/drafts";
import { useWorkspace } from "../../bridge/workspace";
import { navigate, deferNavigation } from "../../frame/route";
import { Button, IconButton } from "../../components/Button";
import { Toggle } from "../../components/Choice";
import { TextArea, TextField, TimeField } from "../../components/Field";
import { Select } from "../../components/Menu";
import { Card, Page, Problem, Section } from "../../components/Page";
import { notify } from "../../components/Toast";
import { agentOption } from "../../components/options";
import { t } from "../../texts";
import { isTime } from "../../texts/days";
import { Hire } from "../gallery/Hire";
import { WeekdayPicker } from "../schedules/WeekdayPicker";
import { ImmediateStartNote } from "../schedules/Editor";
import { Rights } from "../schedules/Rights";
import scheduleCss from "../schedules/schedules.module.css";
import { type Step, type Workflow, workflowAction } from "./workflows";
import css from "./workflows.module.css";

const maxSteps = 12;

interface StepProps {
  step: Step;
  index: number;
  count: number;
  change: (step: Step) => void;
  move: (from: number, to: number) => void;
  remove: () => void;
}

/** Form for one step. It is dragged by its handle or moved with its arrows. */
function StepForm({ step, index, count, change, move, remove }: StepProps) {
  const agents = useWorkspace(({ agents }) => agents);
  const card = useRef<HTMLLIElement>(null);
  const [over, setOver] = useState(false);
  const agent = step.kind === "agent" && agents.find(({ id }) => id === step.agentId);
  const drop = (event: DragEvent) => {
    event.preventDefault();
    setOver(false);
    move(Number(event.dataTransfer.getData("text/plain")), index);
  };
  return (
    <li
      ref={card}
      className={css.form}
      data-over={over || undefined}
      onDragOver={(event) => (event.preventDefault(), setOver(true))}
      onDragLeave={() => setOver(false)}
      onDrop={drop}
    >
      <span
        className={css.grip}
        draggable
        aria-hidden
        onDragStart={(event) => {
          event.dataTransfer.setData("text/plain", String(index));
          event.dataTransfer.setDragImage(card.current!, 12, 12);
        }}
      >
        <GripVertical />
      </span>
      <div>
        {step.kind === "approve" ? (
          <>
            <strong>
              <Hand aria-hidden /> {t("It waits for your approval", "Počká na vaše schválení")}
            </strong>
            <TextField
              hideLabel
              label={t("What you'll check", "Co zkontrolujete")}
              placeholder={t("Does the letter sound right?", "Zní dopis správně?")}
              maxLength={500}
              value={step.text}
              onChange={(text) => change({ ...step, text })}
            />
          </>
        ) : (
          <>
            <Select
              label={t("Agent of step {0}", "Agent kroku {0}", index + 1)}
              value={agent ? agent.id : ""}
              options={[
                ...(agent ? [] : [{ value: "", label: step.agentName ?? t("Choose an agent", "Vyberte agenta") }]),
                ...agents.map(agentOption),
              ]}
              onChange={(agentId) => change({ ...step, agentId })}
            />
            <TextArea
              hideLabel
              label={t("Task of step {0}", "Úkol kroku {0}", index + 1)}
              placeholder={
                index === 0
                  ? t("Write the letter", "Napiš dopis")
                  : t("Check what the previous agent wrote", "Zkontroluj, co napsal předchozí agent")
              }
              rows={2}
              maxLength={8000}
              value={step.prompt}
              onChange={(prompt) => change({ ...step, prompt })}
            />
          </>
        )}
      </div>
      <span className={css.order}>
        <IconButton
          size="small"
          icon={ArrowUp}
          disabled={index === 0}
          label={t("Move up", "Posunout nahoru")}
          onPress={() => move(index, index - 1)}
        />
        <IconButton
          size="small"
          icon={ArrowDown}
          disabled={index === count - 1}
          label={t("Move down", "Posunout dolů")}
          onPress={() => move(index, index + 1)}
        />
        <IconButton
          size="small"
          icon={X}
          disabled={count === 1}
          label={t("Remove step {0}", "Odebrat krok {0}", index + 1)}
          onPress={remove}
        />
      </span>
    </li>
  );
}

/** Form for a workflow, which is saved as a whole. */
export function Editor({ workflow, draftKey }: { workflow: Workflow; draftKey: string }) {
  const isNew = draftKey !== workflow.id;
  const { draft, change, discard } = useUnsaved(draftKey, workflow, true);
  const [problem, setProblem] = useState<unknown>();
  const agents = useWorkspace(({ agents }) => agents);
  const { steps, schedule } = draft;
  const involvedAgents = agents.filter(({ id }) => steps.some((step) => step.kind === "agent" && step.agentId === id));

  const setSteps = (next: Step[]) => change({ steps: next });
  const move = (from: number, to: number) => {
    const moved = steps[from];
    if (moved && to >= 0 && to < steps.length) setSteps(steps.toSpliced(from, 1).toSpliced(to, 0, moved));
  };
  const leave = (to: string[], continueTo = navigate) => {
    discard();
    continueTo("catalog", "workflows", ...to);
  };
  const save = async () => {
    const continueTo = deferNavigation();
    setProblem(undefined);
    try {
      // Counts as confirmed, because the form shows that it starts by itself, and what its agents may do then.
      const saved = await workflowAction<Workflow>("save", { value: draft, confirmed: schedule.enabled });
      notify(t("Saved", "Uloženo"));
      leave([saved.id], continueTo);
    } catch (failure) {
      setProblem(failure);
    }
  };
  const actions = (
    <>
      <Button onPress={() => leave(isNew ? [] : [workflow.id])}>{t("Cancel", "Zrušit")}</Button>
      <Button tone="main" disabled={!draft.name.trim() || (schedule.enabled && !isTime(schedule.time))} onPress={save}>
        {isNew ? t("Create the workflow", "Vytvořit postup") : t("Save", "Uložit")}
      </Button>
    </>
  );
  return (
    <Page title={isNew ? t("New workflow", "Nový postup") : workflow.name} actions={actions}>
      {problem !== undefined && <Problem problem={problem} />}
      <TextField
        autoFocus={isNew}
        label={t("Name", "Název")}
        maxLength={80}
        value={draft.name}
        onChange={(name) => change({ name })}
      />
      {agents.length === 0 && (
        <Hire
          reason={t("Nobody works for you yet who could do this.", "Zatím pro vás nepracuje nikdo, kdo by to udělal.")}
          suitable={["Emma", "Iris", "Theo"]}
          onHired={(agentId) =>
            setSteps(steps.map((step) => (step.kind === "agent" && !step.agentId ? { ...step, agentId } : step)))
          }
        />
      )}
      <ol className={css.forms}>
        {steps.map((step, index) => (
          <StepForm
            key={index}
            step={step}
            index={index}
            count={steps.length}
            change={(next) => setSteps(steps.with(index, next))}
            move={move}
            remove={() => setSteps(steps.toSpliced(index, 1))}
          />
        ))}
      </ol>
      {steps.length < maxSteps && (
        <div className={css.more}>
          <Button icon={Plus} onPress={() => setSteps([...steps, { kind: "agent", agentId: "", prompt: "" }])}>
            {t("Another agent", "Další agent")}
          </Button>
          <Button icon={Hand} onPress={() => setSteps([...steps, { kind: "approve", text: "" }])}>
            {t("Ask me here", "Zeptat se mě")}
          </Button>
        </div>
      )}
      <Section title={t("When it runs", "Kdy se spouští")}>
        <TextField
          label={t("What it asks you each time", "Na co se pokaždé zeptá")}
          hint={t(
            "Your answer and files go to the first agent. Leave empty if it doesn't need anything.",
            "Vaši odpověď a soubory dostane první agent. Když nic nepotřebuje, nechte prázdné.",
          )}
          placeholder={t("Who is the letter for?", "Komu je dopis určen?")}
          maxLength={120}
          value={draft.input?.label ?? ""}
          onChange={(label) => change({ input: label ? { label } : null })}
        />
        <Card>
          <Toggle
            label={t("Runs automatically", "Spouští se automaticky")}
            hint={t("While Tavrel is open.", "Když je Tavrel otevřený.")}
            checked={schedule.enabled}
            onChange={(enabled) => change({ schedule: { ...schedule, enabled } })}
          />
          {schedule.enabled && (
            <div className={scheduleCss.sentence}>
              <WeekdayPicker days={schedule.days} onChange={(days) => change({ schedule: { ...schedule, days } })} />
              <span>{t("at", "v")}</span>
              <TimeField
                hideLabel
                label={t("Time", "Čas")}
                value={schedule.time}
                onChange={(time) => change({ schedule: { ...schedule, time } })}
              />
            </div>
          )}
          {schedule.enabled &&
            involvedAgents.map((agent) => <Rights key={agent.id} agent={agent} startsAutomatically />)}
        </Card>
        <ul className={scheduleCss.notes}>
          <ImmediateStartNote timing={{ ...schedule, lastDate: workflow.lastDate, lastSlot: workflow.lastSlot }} />
        </ul>
      </Section>
      <footer className={scheduleCss.foot}>{actions}</footer>
    </Page>
  );
}
