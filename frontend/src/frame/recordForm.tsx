import { useState } from "react";
import { setUnsaved, useUnsaved } from "../bridge/drafts";
import { saveRecord } from "../bridge/workspace";
import { Button } from "../components/Button";
import { TextField } from "../components/Field";
import { Problem } from "../components/Page";
import { notify } from "../components/Toast";
import { t } from "../texts";
import { navigate, deferNavigation } from "./route";

/** Opens the form for a new record with these values. Nothing is saved yet. */
export function openNewForm<Value>(kind: "agents" | "projects", values: Partial<Value>) {
  setUnsaved(`${kind}/new`, values);
  navigate(kind, "new");
}

interface Options<Value> {
  kind: "agents" | "projects";
  record: Value;
  isNew: boolean;
  /** Label of the button that creates the record. */
  create: string;
  /** Returns the message for a record that was created. */
  created?: (record: Value) => string;
  /** The record has a page of its own, which opens after the form. */
  hasPage?: boolean;
  /** Converts the input to the form in which it is stored. */
  tidy?: (record: Value) => Value;
  /** Other input on the page, which is saved or discarded together with the record. */
  otherInput?: { save: () => Promise<unknown>; discard: () => void };
}

/** Form for a named record on its own page. The record is saved as a whole. */
export function useRecordForm<Value extends { id: string; name: string }>(options: Options<Value>) {
  const { kind, record, isNew, create, created, hasPage, tidy = (draft) => draft, otherInput } = options;
  const { draft, change, discard } = useUnsaved(`${kind}/${isNew ? "new" : record.id}`, record, true);
  const [problem, setProblem] = useState<unknown>();
  const name = draft.name.trim();

  const leave = (isThere = !isNew, continueTo = navigate) => {
    discard();
    otherInput?.discard();
    continueTo(kind, ...(hasPage && isThere ? [draft.id] : []));
  };
  const save = async () => {
    const continueTo = deferNavigation();
    setProblem(undefined);
    try {
      await otherInput?.save();
      await saveRecord(kind, tidy({ ...draft, name }));
      notify(isNew && created ? created(draft) : t("Saved", "Uloženo"));
      leave(true, continueTo);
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
