import { useState } from "react";
import { keepUnsaved, useUnsaved } from "../bridge/drafts";
import { saveRecord } from "../bridge/workspace";
import { Button } from "../parts/Button";
import { TextField } from "../parts/Field";
import { Problem } from "../parts/Page";
import { notify } from "../parts/Toast";
import { t } from "../texts";
import { go, wayOn } from "./place";

/** Opens the form of a new record with these values, of which nothing is saved yet. */
export function startNew<Value>(kind: "agents" | "projects", values: Partial<Value>) {
  keepUnsaved(`${kind}/new`, values);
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
  /** It has a page of its own beside this form, which opens next. */
  hasPage?: boolean;
  /** Puts what was written into the form in which it is stored. */
  tidy?: (record: Value) => Value;
  /** What else is written on the page: saved, or given up, with the record. */
  beside?: { save: () => Promise<unknown>; forget: () => void };
}

/** A named record on a page of its own that is saved as a whole. */
export function useRecordForm<Value extends { id: string; name: string }>(options: Options<Value>) {
  const { kind, record, isNew, create, created, hasPage, tidy = (draft) => draft, beside } = options;
  const { draft, change, forget } = useUnsaved(`${kind}/${isNew ? "new" : record.id}`, record, true);
  const [problem, setProblem] = useState<unknown>();
  const name = draft.name.trim();

  const leave = (isThere = !isNew, goOn = go) => {
    forget();
    beside?.forget();
    goOn(kind, ...(hasPage && isThere ? [draft.id] : []));
  };
  const save = async () => {
    const goOn = wayOn();
    setProblem(undefined);
    try {
      await beside?.save();
      await saveRecord(kind, tidy({ ...draft, name }));
      notify(isNew && created ? created(draft) : t("Saved", "Uloženo"));
      leave(true, goOn);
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
