import type { MouseEvent } from "react";
import { Button } from "../parts/Button";
import { FileChip } from "../parts/FileChip";
import { Problem } from "../parts/Page";
import { Progress } from "../parts/Progress";
import { t } from "../texts";
import { type Letter, sendAgain, takeBack, useLetters } from "./outbox";
import page from "./phone.module.css";
import { type Chosen, useFiles } from "./useFiles";
import css from "./writing.module.css";

export function Files({ files, onRemove }: { files: Chosen[]; onRemove?: (id: number) => void }) {
  if (files.length === 0) return null;
  return (
    <ul className={css.files} role="list">
      {files.map(({ id, file, picture, path, part }) => (
        <li key={id}>
          <FileChip path={file.name} picture={picture} onRemove={onRemove && (() => onRemove(id))} />
          {path === undefined && <Progress label={t("Sending {0}", "Odesílá se {0}", file.name)} value={part} />}
        </li>
      ))}
    </ul>
  );
}

function Waiting({ letter }: { letter: Letter }) {
  const { place, text, files, problem } = letter;
  const chosen = useFiles(place).filter(({ id }) => files.includes(id));
  return (
    <article className={page.said} data-own data-waits>
      <Files files={chosen} />
      {text && <p>{text}</p>}
      {problem && <Problem problem={problem} retry={t("Send", "Odeslat")} onRetry={() => sendAgain(letter)} />}
      <footer>
        {!problem && <span role="status">{t("Waiting for your computer", "Čeká na váš počítač")}</span>}
        <Button size="small" tone="quiet" onPress={() => takeBack(letter)}>
          {t("Take it back", "Vzít zpět")}
        </Button>
      </footer>
    </article>
  );
}

/**
 * Keeps the focus in the text field when a button is tapped. Otherwise the keyboard would close, and everything would
 * move under the thumb.
 */
export const keepKeyboard = (event: MouseEvent) =>
  (event.target as Element).closest("button") && event.preventDefault();

/** Sent messages that the computer has not answered yet. */
export function Letters({ place }: { place?: string }) {
  const letters = useLetters(place);
  if (letters.length === 0) return null;
  return (
    <div className={css.letters} onMouseDown={keepKeyboard}>
      <div>
        {letters.map((letter) => (
          <Waiting key={letter.request} letter={letter} />
        ))}
      </div>
    </div>
  );
}
