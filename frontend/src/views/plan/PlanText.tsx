import { History, Pencil, Trash2 } from "lucide-react";
import { useMemo, useState } from "react";
import { hasUnsaved, useUnsaved } from "../../bridge/drafts";
import { linkTo } from "../../frame/route";
import { Button, IconButton } from "../../components/Button";
import { CopyButton } from "../../components/Code";
import { TextArea, TextField } from "../../components/Field";
import { Markdown, OnTickContext } from "../../components/Markdown";
import { Select } from "../../components/Menu";
import { Problem } from "../../components/Page";
import { RemoveDialog } from "../../components/RemoveDialog";
import { notify, report } from "../../components/Toast";
import { formatAgo, formatDateTime, t, useMinuteTick } from "../../texts";
import css from "./plans.module.css";
import {
  type ComparedLine,
  type Plan,
  type Version,
  restorePlan,
  compare,
  deletePlan,
  draftKeyOf,
  savePlan,
  tickStep,
} from "./plans";

interface Props {
  plan: Plan;
  /** The agent's name. */
  name: string;
  /** The agent was removed. */
  isRemoved: boolean;
  /** The previous text is shown until this promise settles. */
  onChange: (plan: Plan) => Promise<void>;
  onRemoved: () => Promise<void>;
}

const writerName = (by: string, name: string) => (by === "user" ? t("you", "vy") : name);

function Lines({ title, lines }: { title: string; lines: ComparedLine[] }) {
  return (
    <section aria-label={title}>
      <h3>{title}</h3>
      <div>
        {lines.map(({ text, changed }, index) => (
          <p key={index} data-changed={changed || undefined}>
            {text || " "}
          </p>
        ))}
      </div>
    </section>
  );
}

interface VersionsProps {
  plan: Plan;
  name: string;
  onRestore?: (version: Version) => unknown;
}

/** Compares an earlier text with the current one. */
function Versions({ plan, name, onRestore }: VersionsProps) {
  const [version, choose] = useState(plan.versions[0]!);
  // The index of the version changes when the agent writes meanwhile.
  const versionIndex = plan.versions.findIndex(({ at, text }) => at === version.at && text === version.text);
  const [before, now] = useMemo(() => compare(version.text, plan.text), [version, plan.text]);
  const titleOf = ({ at, by }: Version) => `${formatDateTime(at)}, ${writerName(by, name)}`;
  return (
    <>
      <div className={css.bar}>
        <Select
          label={t("Earlier text", "Dřívější text")}
          value={String(versionIndex)}
          options={plan.versions.map((one, index) => ({ value: String(index), label: titleOf(one) }))}
          onChange={(index) => choose(plan.versions[Number(index)]!)}
        />
        {onRestore && (
          <Button size="small" icon={History} onPress={() => onRestore(version)}>
            {t("Restore this text", "Vrátit tento text")}
          </Button>
        )}
      </div>
      <div className={css.comparison}>
        <Lines title={titleOf(version)} lines={before} />
        <Lines title={t("Now", "Teď")} lines={now} />
      </div>
    </>
  );
}

interface EditedPlan extends Pick<Plan, "agentId" | "title" | "text"> {
  id?: string;
  updatedBy?: string;
  /** The text when the user started to edit it. */
  textBefore?: string;
}

interface FormProps {
  plan: EditedPlan;
  onSaved: (plan: Plan) => Promise<void>;
  onCancel: () => void;
}

export function PlanForm({ plan, onSaved, onCancel }: FormProps) {
  // The form can be in a chat's dialog, so the user returns to an unsaved plan on the plan's own page.
  const page = linkTo("plan", "plans", plan.agentId);
  const { draft, changes, change, discard } = useUnsaved(draftKeyOf(plan), plan, page);
  const { textBefore = plan.text } = changes;
  const [problem, setProblem] = useState<unknown>();
  const save = async () => {
    try {
      await onSaved(await savePlan(draft));
      discard(changes);
    } catch (failure) {
      setProblem(failure);
    }
  };
  return (
    <div className={css.form}>
      {problem !== undefined && <Problem problem={problem} />}
      <TextField
        autoFocus
        label={t("Name", "Název")}
        maxLength={80}
        value={draft.title}
        onChange={(title) => change({ title })}
      />
      <TextArea
        rows={12}
        maxRows={30}
        label={t("Text", "Text")}
        hint={t("Markdown: # headings, - lists, - [ ] steps", "Markdown: # nadpisy, - seznamy, - [ ] kroky")}
        maxLength={40_000}
        value={draft.text}
        onChange={(text) => change({ text, textBefore: text === plan.text ? undefined : textBefore })}
      />
      {plan.updatedBy === "agent" && plan.text !== textBefore && draft.text !== plan.text && (
        <p role="status">
          {t(
            "The agent has rewritten this plan meanwhile. If you save yours, the agent's text goes among the earlier ones.",
            "Agent mezitím tento plán přepsal. Když uložíte svůj text, ten od agenta zůstane mezi dřívějšími.",
          )}
        </p>
      )}
      <div className={css.bar}>
        <Button tone="main" disabled={!draft.title.trim()} onPress={save}>
          {t("Save", "Uložit")}
        </Button>
        <Button onPress={() => (discard(), onCancel())}>{t("Cancel", "Zrušit")}</Button>
      </div>
    </div>
  );
}

/** A plan: its text, the form to change it, and its earlier texts. */
export function PlanText({ plan, name, isRemoved, onChange, onRemoved }: Props) {
  const [shown, setShown] = useState<"text" | "form" | "versions">(hasUnsaved(draftKeyOf(plan)) ? "form" : "text");
  const [removing, setRemoving] = useState(false);
  useMinuteTick();
  const restore = async ({ text }: Version) => {
    await onChange(await savePlan({ ...plan, text }));
    setShown("text");
  };
  const tick = (step: HTMLInputElement) => {
    const stepLabel = ({ ariaLabel }: Element) => ariaLabel!.split("\n", 1)[0]!;
    const steps = [...step.closest("article")!.querySelectorAll("[data-task] input")];
    const same = steps.filter((one) => stepLabel(one) === stepLabel(step));
    tickStep(plan, stepLabel(step), same.indexOf(step), step.checked).then(onChange).catch(report);
  };
  const remove = async () => {
    await deletePlan(plan);
    await onRemoved();
    notify(t("“{0}” was deleted", "„{0}“ je smazaný", plan.title), {
      label: t("Restore it", "Vrátit"),
      run: () => restorePlan(plan).then(onChange).catch(report),
    });
  };
  if (shown === "form")
    return (
      <PlanForm
        plan={plan}
        onSaved={(saved) => onChange(saved).then(() => setShown("text"))}
        onCancel={() => setShown("text")}
      />
    );
  return (
    <article className={css.plan}>
      <header>
        <div>
          <h2 className="two-lines">{plan.title}</h2>
          <small className="two-lines">
            {t("{0}, by {1}", "{0}, {1}", formatAgo(plan.updatedAt), writerName(plan.updatedBy, name))}
          </small>
        </div>
        <CopyButton formatted text={plan.text} label={t("Copy the text", "Kopírovat text")} />
        {plan.versions.length > 0 && (
          <IconButton
            icon={History}
            label={t("Earlier texts", "Dřívější texty")}
            chosen={shown === "versions"}
            onPress={() => setShown(shown === "versions" ? "text" : "versions")}
          />
        )}
        {!isRemoved && <IconButton icon={Pencil} label={t("Edit", "Upravit")} onPress={() => setShown("form")} />}
        <IconButton
          icon={Trash2}
          label={t("Remove", "Odebrat")}
          onPress={isRemoved ? () => setRemoving(true) : remove}
        />
      </header>
      {removing && (
        <RemoveDialog
          name={plan.title}
          lead={t("Its earlier texts are removed, too.", "Zmizí i jeho dřívější texty.")}
          onRemove={() => deletePlan(plan).then(onRemoved)}
          onClose={() => setRemoving(false)}
        />
      )}
      {shown === "versions" ? (
        <Versions plan={plan} name={name} onRestore={isRemoved ? undefined : restore} />
      ) : (
        <OnTickContext value={isRemoved ? undefined : tick}>
          <Markdown text={plan.text || t("Nothing here yet.", "Zatím tu nic není.")} />
        </OnTickContext>
      )}
    </article>
  );
}
