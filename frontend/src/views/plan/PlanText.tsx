import { History, Pencil, Trash2 } from "lucide-react";
import { useMemo, useState } from "react";
import { Button, IconButton } from "../../parts/Button";
import { CopyButton } from "../../parts/Code";
import { TextArea, TextField } from "../../parts/Field";
import { Markdown } from "../../parts/Markdown";
import { Select } from "../../parts/Menu";
import { Problem } from "../../parts/Page";
import { notify, report } from "../../parts/Toast";
import { formatAgo, formatMoment, t, useMinute } from "../../texts";
import css from "./plans.module.css";
import { type ComparedLine, type Plan, type Version, compare, deletePlan, restorePlan, savePlan } from "./plans";

interface Props {
  plan: Plan;
  /** The agent's name. */
  name: string;
  onChange: (plan: Plan) => void;
  onRemoved: () => void;
}

export const writerOf = (by: string, name: string) => (by === "user" ? t("you", "vy") : name);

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

/** An earlier text beside the one that holds now. */
function Versions({ plan, name, onRestore }: { plan: Plan; name: string; onRestore: (index: number) => unknown }) {
  const [chosen, setChosen] = useState("0");
  const version = plan.versions[Number(chosen)] ?? plan.versions[0]!;
  const [before, now] = useMemo(() => compare(version.text, plan.text), [version, plan.text]);
  const titleOf = ({ at, by }: Version) => `${formatMoment(at)}, ${writerOf(by, name)}`;
  return (
    <>
      <div className={css.bar}>
        <Select
          label={t("Earlier text", "Dřívější text")}
          value={chosen}
          options={plan.versions.map((one, index) => ({ value: String(index), label: titleOf(one) }))}
          onChange={setChosen}
        />
        <Button size="small" icon={History} onPress={() => onRestore(Number(chosen))}>
          {t("Restore this text", "Vrátit tento text")}
        </Button>
      </div>
      <div className={css.beside}>
        <Lines title={titleOf(version)} lines={before} />
        <Lines title={t("Now", "Teď")} lines={now} />
      </div>
    </>
  );
}

interface FormProps {
  plan: Pick<Plan, "agentId" | "title" | "text"> & { id?: string };
  onSaved: (plan: Plan) => void;
  onCancel: () => void;
}

/** A plan as it is written. */
export function PlanForm({ plan, onSaved, onCancel }: FormProps) {
  const [title, setTitle] = useState(plan.title);
  const [text, setText] = useState(plan.text);
  const [problem, setProblem] = useState<unknown>();
  const save = async () => {
    try {
      onSaved(await savePlan({ ...plan, title, text }));
    } catch (failure) {
      setProblem(failure);
    }
  };
  return (
    <div className={css.form}>
      {problem !== undefined && <Problem problem={problem} />}
      <TextField autoFocus label={t("Name", "Název")} maxLength={80} value={title} onChange={setTitle} />
      <TextArea
        rows={12}
        maxRows={30}
        label={t("Text", "Text")}
        hint={t("Markdown: # headings, - lists, - [ ] steps", "Markdown: # nadpisy, - seznamy, - [ ] kroky")}
        maxLength={40_000}
        value={text}
        onChange={setText}
      />
      <div className={css.bar}>
        <Button tone="main" disabled={!title.trim()} onPress={save}>
          {t("Save", "Uložit")}
        </Button>
        <Button onPress={onCancel}>{t("Cancel", "Zrušit")}</Button>
      </div>
    </div>
  );
}

/** One plan: to read, to change, and what it said before. */
export function PlanText({ plan, name, onChange, onRemoved }: Props) {
  const [shown, setShown] = useState<"text" | "form" | "versions">("text");
  useMinute();
  const restore = async (version: number) => {
    onChange(await restorePlan(plan, version));
    setShown("text");
  };
  const remove = async () => {
    await deletePlan(plan);
    onRemoved();
    notify(t("“{0}” was deleted", "„{0}“ je smazaný", plan.title), {
      label: t("Restore it", "Vrátit"),
      run: () => savePlan({ agentId: plan.agentId, title: plan.title, text: plan.text }).then(onChange).catch(report),
    });
  };
  if (shown === "form")
    return (
      <PlanForm
        plan={plan}
        onSaved={(saved) => (onChange(saved), setShown("text"))}
        onCancel={() => setShown("text")}
      />
    );
  return (
    <article className={css.plan}>
      <header>
        <div>
          <h2>{plan.title}</h2>
          <small>{t("{0}, by {1}", "{0}, {1}", formatAgo(plan.updatedAt), writerOf(plan.updatedBy, name))}</small>
        </div>
        <CopyButton text={plan.text} label={t("Copy the text", "Kopírovat text")} />
        {plan.versions.length > 0 && (
          <IconButton
            icon={History}
            label={t("Earlier texts", "Dřívější texty")}
            chosen={shown === "versions"}
            onPress={() => setShown(shown === "versions" ? "text" : "versions")}
          />
        )}
        <IconButton icon={Pencil} label={t("Edit", "Upravit")} onPress={() => setShown("form")} />
        <IconButton icon={Trash2} label={t("Remove", "Odebrat")} onPress={remove} />
      </header>
      {shown === "versions" ? (
        <Versions plan={plan} name={name} onRestore={restore} />
      ) : (
        <Markdown text={plan.text || t("Nothing here yet.", "Zatím tu nic není.")} />
      )}
    </article>
  );
}
