import { Check, Ellipsis, MessageCircle, Plus, Trash2 } from "lucide-react";
import { type KeyboardEvent, useEffect, useMemo, useRef, useState } from "react";
import { useDraft, useUnsaved } from "../../bridge/drafts";
import { useStore } from "../../bridge/store";
import { useWorkspace } from "../../bridge/workspace";
import { Button, IconButton } from "../../components/Button";
import { ConnectServiceDialog } from "../../components/ConnectServiceDialog";
import { TextArea, TextField } from "../../components/Field";
import { Menu } from "../../components/Menu";
import { Problem } from "../../components/Page";
import { BusyIndicator } from "../../components/Progress";
import { Row } from "../../components/Row";
import { notify, report } from "../../components/Toast";
import { VirtualList } from "../../components/VirtualList";
import { moveFocusTo } from "../../components/focus";
import { useAttempt } from "../../components/useAttempt";
import { t } from "../../texts";
import {
  type Idea,
  addIdea,
  restoreIdea,
  ideasState,
  stopSharingIdeas,
  sharingRow,
  loadIdeas,
  setIdeaDone,
  removeIdea,
  rewriteIdea,
  shareIdeas,
  discussIdea,
} from "./ideas";
import css from "./plan.module.css";

const maxLength = 2000;

function QuickEntry() {
  const [text, setText] = useDraft("ideas");
  const { busy, problem, attempt } = useAttempt();
  const form = useRef<HTMLFormElement>(null);
  const add = async () => {
    if (!text.trim()) return;
    await addIdea(text);
    setText((now) => (now === text ? "" : now)); // the text may have been corrected meanwhile
    moveFocusTo(form.current?.querySelector("input"), form.current);
  };
  const ask = t("What came to your mind?", "Co vás napadlo?");
  return (
    <form
      ref={form}
      className={css.quick}
      onSubmit={(event) => {
        event.preventDefault();
        void attempt(add);
      }}
    >
      <TextField
        hideLabel
        autoFocus
        label={ask}
        placeholder={ask}
        value={text}
        maxLength={maxLength}
        onChange={setText}
      />
      <Button type="submit" tone="main" icon={Plus} disabled={!text.trim()} busy={busy}>
        {t("Add", "Přidat")}
      </Button>
      {problem !== undefined && <Problem problem={problem} />}
    </form>
  );
}

async function remove(idea: Idea) {
  await removeIdea({ id: idea.id });
  notify(t("“{0}” was deleted", "„{0}“ je smazaný", idea.title), {
    label: t("Undo", "Vrátit zpět"),
    run: () => restoreIdea(idea).catch(report),
  });
}

/** Edits an idea in its place. Enter or a press elsewhere saves it, Escape discards the change. */
function IdeaEditor({ idea, onEnd }: { idea: Idea; onEnd: () => void }) {
  const { draft, change, discard } = useUnsaved(`ideas/${idea.id}`, idea, true);
  const text = draft.title;
  const [problem, setProblem] = useState<unknown>();
  const isEnded = useRef(false);
  const isUnmounted = useRef(false);
  const end = () => {
    isEnded.current = true;
    discard();
    onEnd();
  };
  const save = async () => {
    if (isEnded.current) return; // removing the field also takes its focus
    if (!text.trim() || text.trim() === idea.title) return end();
    isEnded.current = true;
    try {
      await rewriteIdea({ id: idea.id, text });
      end();
    } catch (failure) {
      isEnded.current = false;
      if (isUnmounted.current) report(failure);
      else setProblem(failure);
    }
  };
  const saveOnLeave = useRef(save);
  saveOnLeave.current = save;
  useEffect(
    () => () => {
      isUnmounted.current = true;
      void saveOnLeave.current(); // the dock opens another page without a blur event
    },
    [],
  );
  const handleKeys = (event: KeyboardEvent) => {
    event.stopPropagation(); // arrow keys and Delete apply to the text, not to the list
    if (event.key === "Escape") end();
    if (event.key !== "Enter" || event.shiftKey) return;
    event.preventDefault();
    void save();
  };
  return (
    <div className={css.editor} onKeyDown={handleKeys} onBlur={save}>
      <TextArea
        hideLabel
        autoFocus
        rows={1}
        label={t("Idea", "Nápad")}
        value={text}
        maxLength={maxLength}
        onFocus={({ target }) => target.setSelectionRange(text.length, text.length)}
        onChange={(title) => change({ title })}
      />
      {problem !== undefined && <Problem problem={problem} />}
    </div>
  );
}

function IdeaRow({ idea, shared }: { idea: Idea; shared: boolean }) {
  const [isEditing, setEditing] = useState(false);
  const toggle = idea.done ? t("Open again", "Znovu otevřít") : t("Done", "Hotovo");
  return (
    <div className={css.task} data-done={idea.done || undefined}>
      <button
        type="button"
        role="checkbox"
        aria-checked={idea.done}
        aria-label={`${toggle}: ${idea.title}`}
        data-tip={toggle}
        onClick={() => setIdeaDone({ id: idea.id, done: !idea.done }).catch(report)}
      >
        <Check aria-hidden />
      </button>
      {isEditing ? (
        <IdeaEditor idea={idea} onEnd={() => setEditing(false)} />
      ) : (
        <Row
          title={<span className={css.idea}>{idea.title}</span>}
          onPress={shared ? undefined : () => setEditing(true)}
          actions={
            <>
              <IconButton
                size="small"
                icon={MessageCircle}
                label={t("Talk it over with an agent", "Probrat s agentem")}
                onPress={() => discussIdea(idea)}
              />
              {!shared && (
                <IconButton size="small" icon={Trash2} label={t("Remove", "Odebrat")} onPress={() => remove(idea)} />
              )}
            </>
          }
        />
      )}
    </div>
  );
}

const ShareIdeas = ({ onClose }: { onClose: () => void }) => (
  <ConnectServiceDialog
    title={t("Share ideas through ZelMail", "Sdílet nápady přes ZelMail")}
    lead={t(
      "This page then shows the list that your ZelMail keeps for all who use it. The ideas written here so far stay on this computer and return when you disconnect.",
      "Stránka pak ukáže seznam, který váš ZelMail vede pro všechny, kdo ho používají. Dosavadní nápady zůstanou v tomto počítači a po odpojení se vrátí.",
    )}
    addressLabel={t("Address of ZelMail", "Adresa ZelMailu")}
    tokenLabel={t("Token for shared ideas", "Token pro sdílené nápady")}
    onConnect={shareIdeas}
    onClose={onClose}
  />
);

/** The user's ideas, which have no due date. */
export default function Ideas() {
  const { ideas, problem } = useStore(ideasState);
  const shared = useWorkspace(({ settings }) => settings.find(({ id }) => id === sharingRow)?.enabled === true);
  const [isSharing, setSharing] = useState(false);
  useEffect(() => void loadIdeas(), []);
  const ordered = useMemo(
    () => [...(ideas ?? [])].sort((left, right) => Number(left.done) - Number(right.done)),
    [ideas],
  );
  const handleKeys = (event: KeyboardEvent) => {
    const place = (event.target as Element).closest<HTMLElement>("[data-index]")?.dataset.index;
    const idea = place === undefined ? undefined : ordered[Number(place)];
    if (event.key === "Delete" && idea && !shared) remove(idea).catch(report);
  };
  return (
    <section className={css.tasks}>
      <header>
        <h1>{t("Ideas", "Nápady")}</h1>
        {!shared && (
          <Menu
            placement="bottom-end"
            items={[
              {
                label: t("Share ideas through ZelMail…", "Sdílet nápady přes ZelMail…"),
                onChoose: () => setSharing(true),
              },
            ]}
          >
            <IconButton icon={Ellipsis} label={t("More", "Další")} />
          </Menu>
        )}
        {shared && (
          <p className={css.shared}>
            {t("Others see these too", "Vidí je i ostatní")}
            <Button size="small" tone="quiet" onPress={stopSharingIdeas}>
              {t("Disconnect", "Odpojit")}
            </Button>
          </p>
        )}
      </header>
      <QuickEntry />
      {problem !== undefined && <Problem problem={problem} onRetry={loadIdeas} />}
      {!ideas && problem === undefined && <BusyIndicator label={t("Opening the ideas…", "Otevírají se nápady…")} />}
      {ideas?.length === 0 && (
        <p className={css.none}>{t("Write it down before it is gone.", "Zapište to, než to zmizí.")}</p>
      )}
      {ordered.length > 0 && (
        <div className={css.list} onKeyDown={handleKeys}>
          <VirtualList
            rows
            label={t("Ideas", "Nápady")}
            items={ordered}
            estimate={38}
            identify={({ id }) => id}
            render={(idea) => <IdeaRow idea={idea} shared={shared} />}
          />
        </div>
      )}
      {isSharing && <ShareIdeas onClose={() => setSharing(false)} />}
    </section>
  );
}
