import { Bot, Check, Ellipsis, History, Layers, PenLine, Plus, Trash2 } from "lucide-react";
import { useState } from "react";
import { useUnsaved } from "../../bridge/drafts";
import { createStore, useStore } from "../../bridge/store";
import { useAnswer } from "../../bridge/useAnswer";
import { saveRecord, useWorkspace, workspaceCall } from "../../bridge/workspace";
import { go } from "../../frame/place";
import { Button, IconButton } from "../../parts/Button";
import { Tabs } from "../../parts/Choice";
import { Dialog } from "../../parts/Dialog";
import { TextArea } from "../../parts/Field";
import { Menu, type MenuItem } from "../../parts/Menu";
import { Problem, Section } from "../../parts/Page";
import { PlainText } from "../../parts/PlainText";
import { Row } from "../../parts/Row";
import { notify, report } from "../../parts/Toast";
import { giveUp } from "../../parts/giveUp";
import { showUnseen } from "../../parts/unseen";
import { formatAgo, t, useMinute } from "../../texts";
import { Some } from "./Some";
import { ownerIsGone } from "./documents";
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

const ago = ({ at, createdAt = at }: Note) => createdAt && formatAgo(createdAt);

declare module "../../bridge/workspace" {
  interface WorkspaceActions {
    remembered: { payload: { projectId: string }; result: Note[] };
    deleteMemory: { payload: { id: string }; result: true };
  }
}

/** Matches notes such as "Ada (opus) on 2026-05-01 10:00 UTC: asked: A question | answered: An answer". */
const asked = /: asked: ([^]*?) \| answered: ([^]*)$/;

/** Removes posts from an answer. Agents read them here, but the user sees them among the posts. */
const withoutPosts = (answer?: string) => answer?.replace(/```tavrel-posts[^]*?(```|$)/, "").trim();

const isUnconfirmed = ({ importedFrom, confirmed }: Note) => importedFrom !== undefined && !confirmed;

const chatOf = ({ id, conversationId }: Note) =>
  conversationId ?? (id.startsWith("summary-") ? id.slice("summary-".length) : undefined);

const isByOther = (note: Note) => isUnconfirmed(note) || note.source === "agent";

const writtenBy = (note: Note) =>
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
function Writing({ note, place, onSave, onOpen, onClose }: NoteProps & { place: string; onOpen: () => void }) {
  const before = isByOther(note) ? showUnseen(note.text) : note.text;
  const { draft, change, forget } = useUnsaved(place, { text: before });
  const { text } = draft;
  const [problem, setProblem] = useState<unknown>();
  const leave = () => {
    forget();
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
      leave();
    } catch (failure) {
      setProblem(failure);
    }
  };
  return (
    <Dialog
      title={t("A note for agents", "Poznámka pro agenty")}
      onClose={() => (giveUp(place, onOpen), onClose())}
      footer={
        <>
          <Button onPress={leave}>{t("Cancel", "Zrušit")}</Button>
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
            : isByOther(note)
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
function Confirming({ note, onSave, onClose }: NoteProps) {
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
const forgotten = createStore<readonly Note[]>([]);

function forget(note: Note) {
  const comeBack = () => forgotten.set((all) => all.filter((one) => one !== note));
  forgotten.set((all) => [...all, note]);
  notify(t("Forgotten", "Zapomenuto"), {
    label: t("Undo", "Vrátit zpět"),
    run: comeBack,
    otherwise: () => workspaceCall("deleteMemory", { id: note.id }).catch((problem) => (comeBack(), report(problem))),
  });
}

/** The agents' memory of a project: notes, and earlier questions and answers. */
export function Remembered({ project }: { project: string }) {
  const known = useWorkspace(({ memory }) => memory);
  const remembered = useAnswer(() => workspaceCall("remembered", { projectId: project }), [project, known]);
  const { problem, reload } = remembered;
  const gone = useStore(forgotten);
  const value = remembered.value?.filter(({ id, text }) => !gone.some((one) => one.id === id && one.text === text));
  const [chosen, setTab] = useState<"notes" | "runs">();
  const [writing, setWriting] = useState<Note>();
  const [confirming, setConfirming] = useState<Note>();
  useMinute();

  const save = async (note: Note) => {
    await saveRecord("memory", { ...note, projectId: project, scope: project ? "project" : "shared" });
    await reload();
  };
  const write = () => setWriting({ id: crypto.randomUUID(), text: "", createdAt: Math.floor(Date.now() / 1000) });

  const isLeft = ({ projectId, scope }: Note) => !project && !!projectId && scope !== "shared";

  const more = (note: Note) => {
    const items: (MenuItem | false)[] = [
      isLeft(note) && {
        label: t("For all projects", "Pro všechny projekty"),
        icon: Layers,
        onChoose: () => save(note),
      },
      isUnconfirmed(note) && {
        label: t("That's right", "To platí"),
        icon: Check,
        onChoose: () => setConfirming(note),
      },
      { label: t("Forget it", "Zapomenout"), icon: Trash2, danger: true, onChoose: () => forget(note) },
    ];
    return (
      <Menu placement="bottom-end" items={items.filter((item) => item !== false)}>
        <IconButton
          size="small"
          icon={Ellipsis}
          label={t("More for {0}", "Další možnosti: {0}", (asked.exec(note.text)?.[1] ?? note.text).slice(0, 60))}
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
        <Button size="small" icon={Plus} onPress={write}>
          {t("Write a note", "Napsat poznámku")}
        </Button>
      }
    >
      {problem !== undefined && <Problem problem={problem} onRetry={reload} />}
      {value?.length === 0 && (
        <p className={css.drop}>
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
            <Some
              items={notes}
              render={(note) => (
                <Row
                  key={note.id}
                  leading={note.source === "agent" ? <Bot aria-hidden /> : <PenLine aria-hidden />}
                  title={note.text}
                  detail={[writtenBy(note), ago(note), isLeft(note) && ownerIsGone()].filter(Boolean).join(" · ")}
                  actions={more(note)}
                  onPress={() => setWriting(note)}
                />
              )}
            />
          ) : (
            <Some
              items={runs}
              render={(note) => {
                const [, question = note.text, answer] = asked.exec(note.text) ?? [];
                const chat = chatOf(note);
                return (
                  <Row
                    key={note.id}
                    leading={<History aria-hidden />}
                    title={question}
                    detail={withoutPosts(answer)}
                    trailing={ago(note)}
                    actions={more(note)}
                    onPress={chat ? () => go("chat", chat) : undefined}
                  />
                );
              }}
            />
          )}
        </Tabs>
      )}
      {writing && (
        <Writing
          note={writing}
          place={`notes/${writing.text ? writing.id : `new/${project}`}`}
          onSave={save}
          onOpen={() => setWriting(writing)}
          onClose={() => setWriting(undefined)}
        />
      )}
      {confirming && <Confirming note={confirming} onSave={save} onClose={() => setConfirming(undefined)} />}
    </Section>
  );
}
