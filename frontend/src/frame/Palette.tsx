import { Search } from "lucide-react";
import { useEffect, useId, useLayoutEffect, useRef, useState } from "react";
import { useStore } from "../bridge/store";
import { showModal } from "../components/Dialog";
import { Keys } from "../components/Keys";
import { announce } from "../components/Announcer";
import { t } from "../texts";
import { normalizeText } from "../texts/textSearch";
import css from "./Palette.module.css";
import { allActions, paletteOpen, runAction } from "./actions";
import type { Action } from "./action";
import { useTextResults, useRecentChats, useRecordEntries } from "./paletteEntries";

/**
 * Finds actions by their labels. Each word of the search must begin a word of the label. Earlier matches come first.
 */
export function searchActions(actions: Action[], search: string): Action[] {
  const words = normalizeText(search).split(/\s+/).filter(Boolean);
  const score = (action: Action) => {
    const label = ` ${normalizeText(action.label())}`;
    const positions = words.map((word) => label.indexOf(` ${word}`));
    return positions.some((position) => position < 0) ? -1 : positions.reduce((sum, position) => sum + position, 0);
  };
  return actions
    .map((action) => ({ action, score: score(action) }))
    .filter(({ score }) => score >= 0)
    .sort((left, right) => left.score - right.score)
    .map(({ action }) => action);
}

/** Milliseconds without a key press before the first result is announced. */
const announceDelay = 700;

function PaletteDialog() {
  const dialog = useRef<HTMLDialogElement>(null);
  const [search, setSearch] = useState("");
  const [at, setAt] = useState(0);
  // Whether the user moves through the results. Only then does the field point to the current one, since a screen
  // reader that is led to an option takes the next letters for its own commands.
  const [isNavigating, setNavigating] = useState(false);
  const id = useId();
  const actions = allActions().filter((action) => action.id !== "palette");
  const recordEntries = useRecordEntries();
  const { texts, upToDate } = useTextResults(search);
  const recentChats = useRecentChats();
  const commonActions = () => actions.filter(({ rare }) => !rare);
  const localResults = search.trim()
    ? searchActions([...actions, ...recordEntries], search)
    : recentChats
      ? [...recentChats, ...commonActions()]
      : [];
  const found = search.trim() ? [...localResults, ...texts] : localResults;
  const [isChoicePending, setChoicePending] = useState(false);
  // Whether the first result is final. If the user presses Enter earlier, the choice waits for it.
  const isFirstFinal = localResults.length > 0 || (search.trim() ? upToDate : recentChats !== undefined);
  const close = () => paletteOpen.set(false);
  const choose = (action: Action | undefined) => {
    if (!action) return;
    close();
    runAction(action);
  };

  useEffect(() => {
    if (!isChoicePending || !isFirstFinal) return;
    setChoicePending(false);
    choose(found[0]);
  });

  const first = search.trim() && found[0]?.label();
  useEffect(() => {
    if (!first || isNavigating) return;
    const timer = setTimeout(announce, announceDelay, first);
    return () => clearTimeout(timer);
  }, [search, first, isNavigating]);

  // Opens before the next key press arrives, so that fast typing goes into the search field.
  useLayoutEffect(() => showModal(dialog.current!), []);
  useEffect(() => {
    document.getElementById(`${id}-${at}`)?.scrollIntoView({ block: "nearest" });
  }, [id, at]);

  return (
    <dialog
      ref={dialog}
      className={css.palette}
      aria-label={t("Commands", "Příkazy")}
      onCancel={close}
      onClick={(event) => event.target === dialog.current && close()}
      onKeyDown={(event) => {
        const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
        if (step && found.length > 0) {
          setAt((at + step + found.length) % found.length);
          setNavigating(true);
        } else if (event.key === "Enter" && at === 0 && !isFirstFinal) setChoicePending(true);
        else if (event.key === "Enter") choose(found[at]);
        else return;
        event.preventDefault();
      }}
    >
      <label className={css.search}>
        <Search aria-hidden />
        {/* Without text in the label, screen readers search for some elsewhere, and often say nothing in the end. */}
        <span className="only-spoken">{t("Search or do something", "Hledat nebo něco udělat")}</span>
        <input
          role="combobox"
          aria-expanded="true"
          aria-controls={id}
          spellCheck={false}
          aria-activedescendant={isNavigating && found[at] ? `${id}-${at}` : undefined}
          placeholder={t("Search or do something", "Hledat nebo něco udělat")}
          value={search}
          onChange={(event) => {
            setSearch(event.target.value);
            setAt(0);
            setNavigating(false);
            setChoicePending(false);
          }}
        />
      </label>
      <div role="listbox" id={id} className={css.list}>
        {found.map((action, index) => (
          <div
            key={action.id}
            role="option"
            id={`${id}-${index}`}
            aria-selected={isNavigating && index === at}
            data-chosen={index === at || undefined}
            onPointerMove={() => setAt(index)}
            onClick={() => choose(action)}
          >
            {action.picture ?? (action.icon && <action.icon aria-hidden />)}
            <span data-label>{action.label()}</span>
            {action.detail && <small data-detail>{action.detail}</small>}
            {action.checked?.() && <small>{t("on", "zapnuto")}</small>}
            {action.shortcut && <Keys shortcut={action.shortcut} />}
          </div>
        ))}
        {found.length === 0 && recentChats && (
          <p>{t("Nothing found. Try another word.", "Nic se nenašlo. Zkuste jiné slovo.")}</p>
        )}
      </div>
    </dialog>
  );
}

export const Palette = () => (useStore(paletteOpen) ? <PaletteDialog /> : null);
