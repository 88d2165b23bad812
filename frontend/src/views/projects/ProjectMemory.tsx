import { Bot, Check, Ellipsis, History, Layers, PenLine, Plus, Trash2 } from "lucide-react";
import { useState } from "react";
import { useUnsaved } from "../../bridge/drafts";
import { createStore, useStore } from "../../bridge/store";
import { useAsync } from "../../bridge/useAsync";
import { saveRecord, useWorkspace, workspaceCall } from "../../bridge/workspace";
import { navigate } from "../../frame/route";
import { Button, IconButton } from "../../components/Button";
import { Tabs } from "../../components/Choice";
import { Dialog } from "../../components/Dialog";
import { TextArea } from "../../components/Field";
import { Menu, type MenuItem } from "../../components/Menu";
import { Problem, Section } from "../../components/Page";
import { PlainText } from "../../components/PlainText";
import { Row } from "../../components/Row";
import { notify, report } from "../../components/Toast";
import { discardUnsaved } from "../../components/discardUnsaved";
import { markInvisible } from "../../components/invisibleCharacters";
import { formatAgo, t, useMinuteTick } from "../../texts";
import { ShortList } from "./ShortList";
import { deletedProjectNote } from "./documents";
import css from "./files.module.css";

interface Note {
  id: string;
  text: string;
  projectId?: string;
  scope?: string;
  /** Made from a run or from a whole chat. */
  generated?: boolean;
  source?: string;
  /** Set if the note was made from private data such as email. No agent reads it until the user has saved it. */
  onlyFor?: string;
  importedFrom?: string;
  confirmed?: boolean;
  conversationId?: string;
  createdAt?: number;
  /** Like `createdAt`, for notes that an agent wrote. */
  at?: number;
}

const formatAge = ({ at, createdAt = at }: Note) => createdAt && formatAgo(createdAt);

declare module "../../bridge/workspace" {
  interface WorkspaceActions {
    remembered: { payload: { projectId: string }; result: Note[] };
    deleteMemory: { payload: { id: string }; result: true };
  }
}

/** Matches notes such as "Ada (opus) on 2026-05-01 10:00 UTC: asked: A question | answered: An answer". */
const questionPattern = /: asked: ([^]*?) \| answered: ([^]*)$/;

/** Removes posts from an answer. Agents read them here, but the user sees them among the posts. */
const removePosts = (answer?: string) => answer?.replace(/```tavrel-posts[^]*?(```|$)/, "").trim();

const isUnconfirmed = ({ importedFrom, confirmed }: Note) => importedFrom !== undefined && !confirmed;

const chatOf = ({ id, conversationId }: Note) =>
  conversationId ?? (id.startsWith("summary-") ? id.slice("summary-".length) : undefined);

const isFromOthers = (note: Note) => isUnconfirmed(note) || note.source === "agent";

const describeAuthor = (note: Note) =>
  isUnconfirmed(note)
    ? t("from another app", "z jiné aplikace")
    : note.source === "agent"
      ? t("by an agent", "od agenta")
      : t("by you", "od vás");

interface NoteProps {
  note: Note;
  onSave: (note: Note) => Promise<void>;
  onClose: () => void;
}

/** Form for a note. Agents take a changed note as the user's own words, so nothing in it may be invisible. */
function NoteForm({ note, draftKey, onSave, onOpen, onClose }: NoteProps & { draftKey: string; onOpen: () => void }) {
  const before = isFromOthers(note) ? markInvisible(note.text) : note.text;
  const { draft, change, discard } = useUnsaved(draftKey, { text: before });
  const { text } = draft;
  const [problem, setProblem] = useState<unknown>();
  const close = () => {
    discard();
    onClose();
  };
  const save = async () => {
    try {
      if (text !== before || note.onlyFor)
        await onSave({
          ...note,
          text: text.trim(),
          source: undefined,
          onlyFor: undefined,
          confirmed: note.importedFrom ? true : undefined,
        });
      close();
    } catch (failure) {
      setProblem(failure);
    }
  };
  return (
    <Dialog
      title={t("A note for agents", "Poznámka pro agenty")}
      onClose={() => (discardUnsaved(draftKey, onOpen), onClose())}
      footer={
        <>
          <Button onPress={close}>{t("Cancel", "Zrušit")}</Button>
          <Button tone="main" disabled={!text.trim()} onPress={save}>
            {t("Save", "Uložit")}
          </Button>
        </>
      }
    >
      {problem !== undefined && <Problem problem={problem} />}
      <TextArea
        rows={5}
        label={t("What should they remember?", "Co si mají pamatovat?")}
        hint={
          note.onlyFor
            ? t(
                "It comes from mail or other private data, so no agent reads it. Once you save it, it counts as your own note, and agents read it.",
                "Vychází z pošty nebo jiných soukromých dat, proto ji žádný agent nečte. Jakmile ji uložíte, platí za vaši vlastní a agenti ji uvidí.",
              )
            : isFromOthers(note)
              ? t("Once you change it, it counts as your own note.", "Jakmile ji změníte, platí za vaši vlastní.")
              : t(
                  "The first 500 characters are sent with every request.",
                  "S každým požadavkem se posílá prvních 500 znaků.",
                )
        }
        value={text}
        onChange={(text) => change({ text })}
      />
    </Dialog>
  );
}

/** Asks the user to confirm a note. Agents then treat it as the user's own words. */
function ConfirmNote({ note, onSave, onClose }: NoteProps) {
  return (
    <Dialog
      title={t("Is that right?", "Platí to?")}
      onClose={onClose}
      footer={
        <>
          <Button onPress={onClose}>{t("Cancel", "Zrušit")}</Button>
          <Button tone="main" onPress={() => onSave({ ...note, confirmed: true }).then(onClose)}>
            {t("That's right", "To platí")}
          </Button>
        </>
      }
    >
      <PlainText text={note.text} />
    </Dialog>
  );
}

/**
 * Notes that the user has deleted. They are only hidden until the notice with "Undo" closes, since a deleted note could
 * only be restored as a new one. Notes are the same if id and text are: the next summary of a chat has the same id, but
 * has to be shown.
 */
const deletedNotes = createStore<readonly Note[]>([]);

function removeNote(note: Note) {
  const restore = () => deletedNotes.set((all) => all.filter((one) => one !== note));
  deletedNotes.set((all) => [...all, note]);
  notify(t("Forgotten", "Zapomenuto"), {
    label: t("Undo", "Vrátit zpět"),
    run: restore,
    onExpire: () => workspaceCall("deleteMemory", { id: note.id }).catch((problem) => (restore(), report(problem))),
  });
}

/** The agents' memory of a project: notes, and earlier questions and answers. */
export function ProjectMemory({ project }: { project: string }) {
  const known = useWorkspace(({ memory }) => memory);
  const remembered = useAsync(() => workspaceCall("remembered", { projectId: project }), [project, known]);
  const { problem, reload } = remembered;
  const deleted = useStore(deletedNotes);
  const value = remembered.value?.filter(({ id, text }) => !deleted.some((one) => one.id === id && one.text === text));
  const [chosen, setTab] = useState<"notes" | "runs">();
  const [editedNote, setEditedNote] = useState<Note>();
  const [noteToConfirm, setNoteToConfirm] = useState<Note>();
  useMinuteTick();

  const save = async (note: Note) => {
    await saveRecord("memory", { ...note, projectId: project, scope: project ? "project" : "shared" });
    await reload();
  };
  const addNote = () => setEditedNote({ id: crypto.randomUUID(), text: "", createdAt: Math.floor(Date.now() / 1000) });

  const isOrphaned = ({ projectId, scope }: Note) => !project && !!projectId && scope !== "shared";

  const noteMenu = (note: Note) => {
    const items: (MenuItem | false)[] = [
      isOrphaned(note) && {
        label: t("For all projects", "Pro všechny projekty"),
        icon: Layers,
        onChoose: () => save(note),
      },
      isUnconfirmed(note) && {
        label: t("That's right", "To platí"),
        icon: Check,
        onChoose: () => setNoteToConfirm(note),
      },
      { label: t("Forget it", "Zapomenout"), icon: Trash2, danger: true, onChoose: () => removeNote(note) },
    ];
    return (
      <Menu placement="bottom-end" items={items.filter((item) => item !== false)}>
        <IconButton
          size="small"
          icon={Ellipsis}
          label={t(
            "More for {0}",
            "Další možnosti: {0}",
            (questionPattern.exec(note.text)?.[1] ?? note.text).slice(0, 60),
          )}
        />
      </Menu>
    );
  };

  const notes = value?.filter(({ generated }) => !generated);
  const runs = value?.filter(({ generated }) => generated);
  const tab = chosen ?? (notes?.length === 0 ? "runs" : "notes");
  return (
    <Section
      title={t("What agents remember", "Co si agenti pamatují")}
      actions={
        <Button size="small" icon={Plus} onPress={addNote}>
          {t("Write a note", "Napsat poznámku")}
        </Button>
      }
    >
      {problem !== undefined && <Problem problem={problem} onRetry={reload} />}
      {value?.length === 0 && (
        <p className={css.emptyList}>
          {t(
            "Nothing yet. They remember their work here on their own.",
            "Zatím nic. Svou práci si tu pamatují sami od sebe.",
          )}
        </p>
      )}
      {value && value.length > 0 && (
        <Tabs
          label={t("What agents remember", "Co si agenti pamatují")}
          value={tab}
          tabs={[
            { value: "notes", label: t("Notes", "Poznámky"), count: notes?.length },
            { value: "runs", label: t("Earlier work", "Dřívější práce"), count: runs?.length },
          ]}
          onChange={setTab}
        >
          {tab === "notes" ? (
            <ShortList
              items={notes}
              render={(note) => (
                <Row
                  key={note.id}
                  leading={note.source === "agent" ? <Bot aria-hidden /> : <PenLine aria-hidden />}
                  title={note.text}
                  detail={[describeAuthor(note), formatAge(note), isOrphaned(note) && deletedProjectNote()]
                    .filter(Boolean)
                    .join(" · ")}
                  actions={noteMenu(note)}
                  onPress={() => setEditedNote(note)}
                />
              )}
            />
          ) : (
            <ShortList
              items={runs}
              render={(note) => {
                const [, question = note.text, answer] = questionPattern.exec(note.text) ?? [];
                const chat = chatOf(note);
                return (
                  <Row
                    key={note.id}
                    leading={<History aria-hidden />}
                    title={question}
                    detail={removePosts(answer)}
                    trailing={formatAge(note)}
                    actions={noteMenu(note)}
                    onPress={chat ? () => navigate("chat", chat) : undefined}
                  />
                );
              }}
            />
          )}
        </Tabs>
      )}
      {editedNote && (
        <NoteForm
          note={editedNote}
          draftKey={`notes/${editedNote.text ? editedNote.id : `new/${project}`}`}
          onSave={save}
          onOpen={() => setEditedNote(editedNote)}
          onClose={() => setEditedNote(undefined)}
        />
      )}
      {noteToConfirm && <ConfirmNote note={noteToConfirm} onSave={save} onClose={() => setNoteToConfirm(undefined)} />}
    </Section>
  );
}
