import type { MouseEvent } from "react";
import { Button } from "../components/Button";
import { FileChip } from "../components/FileChip";
import { Problem } from "../components/Page";
import { Progress } from "../components/Progress";
import { t } from "../texts";
import { type OutboxMessage, resend, cancelMessage, useOutbox } from "./outbox";
import page from "./phone.module.css";
import { type ChosenFile, useFiles } from "./useFiles";
import css from "./Composer.module.css";

export function AttachedFiles({ files, onRemove }: { files: ChosenFile[]; onRemove?: (id: number) => void }) {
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

function WaitingMessage({ message }: { message: OutboxMessage }) {
  const { place, text, files, problem } = message;
  const chosen = useFiles(place).filter(({ id }) => files.includes(id));
  return (
    <article className={page.message} data-own data-waits>
      <AttachedFiles files={chosen} />
      {text && <p>{text}</p>}
      {problem && <Problem problem={problem} retry={t("Send", "Odeslat")} onRetry={() => resend(message)} />}
      <footer>
        {!problem && <span role="status">{t("Waiting for your computer", "Čeká na váš počítač")}</span>}
        <Button size="small" tone="quiet" onPress={() => cancelMessage(message)}>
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
export function OutboxMessages({ place }: { place?: string }) {
  const messages = useOutbox(place);
  if (messages.length === 0) return null;
  return (
    <div className={css.outbox} onMouseDown={keepKeyboard}>
      <div>
        {messages.map((message) => (
          <WaitingMessage key={message.request} message={message} />
        ))}
      </div>
    </div>
  );
}
