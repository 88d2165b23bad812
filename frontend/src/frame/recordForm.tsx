import { useState } from "react";
import { saveRecord } from "../bridge/workspace";
import { Button } from "../parts/Button";
import { TextField } from "../parts/Field";
import { Problem } from "../parts/Page";
import { notify } from "../parts/Toast";
import { t } from "../texts";
import { go } from "./place";

const kept = new Map<string, object>();

/** Opens the form of a new record with these values, of which nothing is saved yet. */
export function startNew<Value>(kind: "agents" | "projects", values: Partial<Value>) {
  kept.set(`${kind}/new`, values);
  go(kind, "new");
}

interface Options<Value> {
  kind: "agents" | "projects";
  record: Value;
  isNew: boolean;
  /** The words on the button that makes a new one. */
  create: string;
  /** Says that a new one is there. */
  created?: (record: Value) => string;
  /** A new one has more to it than this form: its own page opens next. */
  opens?: boolean;
  /** Puts what was written into the form in which it is stored. */
  tidy?: (record: Value) => Value;
}

/**
 * A named record on a page of its own that is saved as a whole. What was changed and not saved is still there when the
 * person comes back from another page. Only the changes are kept: what an agent or another page saves meanwhile stays.
 */
export function useRecordForm<Value extends { id: string; name: string }>(options: Options<Value>) {
  const { kind, record, isNew, create, created, opens, tidy = (draft) => draft } = options;
  const place = `${kind}/${isNew ? "new" : record.id}`;
  const [changes, setChanges] = useState(() => (kept.get(place) ?? {}) as Partial<Value>);
  const [problem, setProblem] = useState<unknown>();
  const draft: Value = { ...record, ...changes };
  const name = draft.name.trim();

  const change = (more: Partial<Value>) => {
    const next = { ...(kept.get(place) as Partial<Value> | undefined), ...more };
    kept.set(place, next);
    setChanges(next);
  };
  const leave = (to: string[] = []) => {
    kept.delete(place);
    go(kind, ...to);
  };
  const save = async () => {
    setProblem(undefined);
    try {
      await saveRecord(kind, tidy({ ...draft, name }));
      notify(isNew && created ? created(draft) : t("Saved", "Uloženo"));
      leave(isNew && opens ? [draft.id] : []);
    } catch (failure) {
      setProblem(failure);
    }
  };
  return {
    draft,
    change,
    setProblem,
    problem: problem !== undefined && <Problem problem={problem} />,
    actions: (
      <>
        <Button onPress={() => leave()}>{t("Cancel", "Zrušit")}</Button>
        <Button tone="main" disabled={!name} onPress={save}>
          {isNew ? create : t("Save", "Uložit")}
        </Button>
      </>
    ),
    nameField: (
      <TextField
        autoFocus={isNew}
        label={t("Name", "Název")}
        maxLength={120}
        value={draft.name}
        onChange={(name) => change({ name } as Partial<Value>)}
        onKeyDown={({ key }) => key === "Enter" && name && void save()}
      />
    ),
  };
}
