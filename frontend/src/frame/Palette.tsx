import { Search } from "lucide-react";
import { useEffect, useId, useLayoutEffect, useRef, useState } from "react";
import { useStore } from "../bridge/store";
import { showModal } from "../parts/Dialog";
import { Keys } from "../parts/Keys";
import { tell } from "../parts/Told";
import { t } from "../texts";
import { plain } from "../texts/plain";
import css from "./Palette.module.css";
import { allActions, paletteOpen, runAction } from "./actions";
import type { Action } from "./action";
import { useFoundTexts, useLastChats, useNamed } from "./things";

/**
 * Finds actions by their labels. Each word of the search must begin a word of the label. Earlier matches come first.
 */
export function find(actions: Action[], search: string): Action[] {
  const wanted = plain(search).split(/\s+/).filter(Boolean);
  const score = (action: Action) => {
    const label = ` ${plain(action.label())}`;
    const places = wanted.map((word) => label.indexOf(` ${word}`));
    return places.some((place) => place < 0) ? -1 : places.reduce((sum, place) => sum + place, 0);
  };
  return actions
    .map((action) => ({ action, score: score(action) }))
    .filter(({ score }) => score >= 0)
    .sort((left, right) => left.score - right.score)
    .map(({ action }) => action);
}

/** Milliseconds without a key press before the first result is announced. */
const pause = 700;

function Open() {
  const dialog = useRef<HTMLDialogElement>(null);
  const [search, setSearch] = useState("");
  const [at, setAt] = useState(0);
  // Whether the user moves through the results. Only then does the field point to the current one, since a screen
  // reader that is led to an option takes the next letters for its own commands.
  const [steers, setSteers] = useState(false);
  const id = useId();
  const actions = allActions().filter((action) => action.id !== "palette");
  const named = useNamed();
  const { texts, upToDate } = useFoundTexts(search);
  const last = useLastChats();
  const offered = () => actions.filter(({ rare }) => !rare);
  const here = search.trim() ? find([...actions, ...named], search) : last ? [...last, ...offered()] : [];
  const found = search.trim() ? [...here, ...texts] : here;
  const [chosenAhead, setChosenAhead] = useState(false);
  // Whether the first result is final. If the user presses Enter earlier, the choice waits for it.
  const firstIsThere = here.length > 0 || (search.trim() ? upToDate : last !== undefined);
  const close = () => paletteOpen.set(false);
  const choose = (action: Action | undefined) => {
    if (!action) return;
    close();
    runAction(action);
  };

  useEffect(() => {
    if (!chosenAhead || !firstIsThere) return;
    setChosenAhead(false);
    choose(found[0]);
  });

  const first = search.trim() && found[0]?.label();
  useEffect(() => {
    if (!first || steers) return;
    const timer = setTimeout(tell, pause, first);
    return () => clearTimeout(timer);
  }, [search, first, steers]);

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
          setSteers(true);
        } else if (event.key === "Enter" && at === 0 && !firstIsThere) setChosenAhead(true);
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
          aria-activedescendant={steers && found[at] ? `${id}-${at}` : undefined}
          placeholder={t("Search or do something", "Hledat nebo něco udělat")}
          value={search}
          onChange={(event) => {
            setSearch(event.target.value);
            setAt(0);
            setSteers(false);
            setChosenAhead(false);
          }}
        />
      </label>
      <div role="listbox" id={id} className={css.list}>
        {found.map((action, index) => (
          <div
            key={action.id}
            role="option"
            id={`${id}-${index}`}
            aria-selected={steers && index === at}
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
        {found.length === 0 && last && (
          <p>{t("Nothing found. Try another word.", "Nic se nenašlo. Zkuste jiné slovo.")}</p>
        )}
      </div>
    </dialog>
  );
}

export const Palette = () => (useStore(paletteOpen) ? <Open /> : null);
