import { ArrowUp, Camera, Mic, Square } from "lucide-react";
import { type ReactNode, useState } from "react";
import { Settled } from "../parts/Asking";
import { IconButton } from "../parts/Button";
import { TextArea } from "../parts/Field";
import { Problem } from "../parts/Page";
import { t } from "../texts";
import { Files, Letters, keepKeyboard } from "./Letters";
import { Quiet } from "./Quiet";
import { Speaking } from "./Speaking";
import { useDraft } from "./drafts";
import { type Written, useLetters } from "./outbox";
import { canHear } from "./talk/hearing";
import { addFiles, dropFiles, useFiles } from "./useFiles";
import css from "./writing.module.css";

const join = (before: string, words: string) => (before && !/\s$/.test(before) ? `${before} ${words}` : before + words);

interface Props {
  /** Id of the field, under which unsent text is stored. */
  place: string;
  /** Name of the recipient. */
  to: string;
  label: string;
  onSend: (written: Written) => void;
  takesFiles?: boolean;
  onStop?: () => unknown;
  /** Shown in front of the text. */
  before?: ReactNode;
}

/** Message field that grows with its text. The button at its end starts dictation while there is nothing to send. */
export function Writing({ place, to, label, onSend, takesFiles, onStop, before }: Props) {
  const [text, write] = useDraft(place, to);
  const [isSpeaking, setSpeaking] = useState(false);
  const sent = useLetters(place).flatMap(({ files }) => files);
  const files = useFiles(place).filter(({ id }) => !sent.includes(id));
  const refused = files.find(({ problem }) => problem !== undefined);
  const isEmpty = !text.trim() && files.length === 0;

  const send = () => {
    onSend({ place, to, text, files: files.map(({ id }) => id) });
    write("");
  };

  if (isSpeaking)
    return <Speaking onWords={(words) => write((text) => join(text, words))} onClose={() => setSpeaking(false)} />;
  return (
    <>
      <Letters place={place} />
      <Quiet />
      {refused && <Problem problem={refused.problem} />}
      <div data-writes className={css.writing} data-files={files.length > 0 || undefined} onMouseDown={keepKeyboard}>
        <Files files={files} onRemove={(id) => dropFiles([id])} />
        <div className={css.line}>
          {before}
          {takesFiles && (
            <label className={css.pick}>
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
          <TextArea quiet bare rows={1} maxRows={6} label={label} placeholder={label} value={text} onChange={write} />
          {onStop && <IconButton icon={Square} label={t("Stop", "Zastavit")} onPress={onStop} />}
          {isEmpty && canHear ? (
            <Settled>
              <IconButton icon={Mic} label={t("Speak", "Mluvit")} onPress={() => setSpeaking(true)} />
            </Settled>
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
