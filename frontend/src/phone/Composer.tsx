import { ArrowUp, Camera, Mic, Square } from "lucide-react";
import { type ReactNode, useState } from "react";
import { ClickGuard } from "../components/QuestionCard";
import { IconButton } from "../components/Button";
import { TextArea } from "../components/Field";
import { Problem } from "../components/Page";
import { t } from "../texts";
import { AttachedFiles, OutboxMessages, keepKeyboard } from "./OutboxMessages";
import { UnreachableNotice } from "./UnreachableNotice";
import { Dictation } from "./Dictation";
import { useDraft } from "./drafts";
import { type ComposedMessage, useOutbox } from "./outbox";
import { canRecord } from "./api/recorder";
import { addFiles, removeFiles, useFiles } from "./useFiles";
import css from "./Composer.module.css";

const join = (before: string, words: string) => (before && !/\s$/.test(before) ? `${before} ${words}` : before + words);

interface Props {
  /** Id of the field, under which unsent text is stored. */
  place: string;
  /** Name of the recipient. */
  to: string;
  label: string;
  onSend: (written: ComposedMessage) => void;
  takesFiles?: boolean;
  onStop?: () => unknown;
  /** Shown in front of the text. */
  before?: ReactNode;
}

/** Message field that grows with its text. The button at its end starts dictation while there is nothing to send. */
export function Composer({ place, to, label, onSend, takesFiles, onStop, before }: Props) {
  const [text, write] = useDraft(place, to);
  const [isSpeaking, setSpeaking] = useState(false);
  const sent = useOutbox(place).flatMap(({ files }) => files);
  const files = useFiles(place).filter(({ id }) => !sent.includes(id));
  const rejectedFile = files.find(({ problem }) => problem !== undefined);
  const isEmpty = !text.trim() && files.length === 0;

  const send = () => {
    onSend({ place, to, text, files: files.map(({ id }) => id) });
    write("");
  };

  if (isSpeaking)
    return <Dictation onWords={(words) => write((text) => join(text, words))} onClose={() => setSpeaking(false)} />;
  return (
    <>
      <OutboxMessages place={place} />
      <UnreachableNotice />
      {rejectedFile && <Problem problem={rejectedFile.problem} />}
      <div data-writes className={css.composer} data-files={files.length > 0 || undefined} onMouseDown={keepKeyboard}>
        <AttachedFiles files={files} onRemove={(id) => removeFiles([id])} />
        <div className={css.row}>
          {before}
          {takesFiles && (
            <label className={css.attach}>
              <Camera aria-hidden />
              <span className="only-spoken">{t("Send a photo or a file", "Poslat fotku nebo soubor")}</span>
              <input
                type="file"
                multiple
                onChange={(event) => {
                  addFiles(place, [...(event.target.files ?? [])]);
                  event.target.value = "";
                }}
              />
            </label>
          )}
          <TextArea
            hideLabel
            bare
            rows={1}
            maxRows={6}
            label={label}
            placeholder={label}
            value={text}
            onChange={write}
          />
          {onStop && <IconButton icon={Square} label={t("Stop", "Zastavit")} onPress={onStop} />}
          {isEmpty && canRecord ? (
            <ClickGuard>
              <IconButton icon={Mic} label={t("Speak", "Mluvit")} onPress={() => setSpeaking(true)} />
            </ClickGuard>
          ) : (
            <span className={css.send}>
              <IconButton icon={ArrowUp} label={t("Send", "Odeslat")} disabled={isEmpty} onPress={send} />
            </span>
          )}
        </div>
      </div>
    </>
  );
}
