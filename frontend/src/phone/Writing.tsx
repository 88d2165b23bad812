import { ArrowUp, Camera, Mic, Square } from "lucide-react";
import { type ReactNode, useEffect, useState } from "react";
import { useStore } from "../bridge/store";
import { IconButton } from "../parts/Button";
import { TextArea } from "../parts/Field";
import { FileChip } from "../parts/FileChip";
import { Problem } from "../parts/Page";
import { Progress } from "../parts/Progress";
import { withoutSent } from "../parts/withoutSent";
import { t } from "../texts";
import { noteSent, sentBefore, useDraft } from "./drafts";
import { Quiet } from "./Quiet";
import { Speaking } from "./Speaking";
import page from "./phone.module.css";
import { away, newRequest } from "./talk/computer";
import { canHear } from "./talk/hearing";
import { Away } from "./talk/road";
import { useFiles } from "./useFiles";
import css from "./writing.module.css";

const join = (before: string, words: string) => (before && !/\s$/.test(before) ? `${before} ${words}` : before + words);

interface Props {
  /** Where it stands, for what is written and not sent. */
  place: string;
  /** For whom it is. */
  to: string;
  label: string;
  /** `request` is the same when it is tried again because no answer came. */
  onSend: (text: string, files: string[], request: string) => Promise<unknown>;
  takesFiles?: boolean;
  onStop?: () => unknown;
  /** In front of the text. */
  before?: ReactNode;
  /** Tells of a text whose answer was lost on the way that it has come all the same. */
  hasCome?: (text: string) => boolean;
}

interface Message {
  request: string;
  /** With its files: whoever changes anything sends another message. */
  whole: string;
  words: string;
  /** As it stands in the field. */
  text: string;
  files: number[];
  /** The same words may have been said before. */
  isNew: boolean;
}

const wholeOf = ({ words, files }: Pick<Message, "words" | "files">) => [words, ...files].join("\n");

/** By its place: what is on its way, or got no answer. The person may look at something else meanwhile. */
const underway = new Map<string, Message>(
  sentBefore().map(({ place, ...message }) => [place, { ...message, whole: wholeOf(message), isNew: true }]),
);

interface Gap {
  failure: Away;
  field: string;
  /** Until then it goes once more by itself. Later the person decides anew. */
  until: number;
  /** To the chat for which it was written. */
  onSend: Props["onSend"];
  again: () => unknown;
}

/** By its place: what got no answer. */
const unanswered = new Map<string, Gap>();
const longestGap = 5 * 60_000;

/** The places where somebody may be changing what stands there. */
const shown = new Set<string>();
away.subscribe(() => {
  if (away.get()) return;
  for (const [place, { until, again }] of [...unanswered]) if (!shown.has(place) && Date.now() < until) again();
});

/** Where the person writes: one line that grows. The button at its end speaks until there is something to send. */
export function Writing({ place, to, label, onSend, takesFiles, onStop, before, hasCome }: Props) {
  const [text, write] = useDraft(place, to);
  const [isSpeaking, setSpeaking] = useState(false);
  const [isSending, setSending] = useState(false);
  const [problem, setProblem] = useState<unknown>(() => unanswered.get(place)?.failure);
  const { files, add, forget, bring } = useFiles(place, setProblem);
  const isAway = useStore(away) !== undefined;
  const isEmpty = !text.trim() && files.length === 0;
  const field = JSON.stringify([to, text, ...files.map(({ id }) => id)]);
  const gap = unanswered.get(place);
  const isUnsent = gap?.field === field && !isAway && !isSending;
  const goesOn = isUnsent && Date.now() < gap.until;

  /** What was written and chosen meanwhile stays. */
  const finish = ({ text, files }: Message) => {
    underway.delete(place);
    unanswered.delete(place);
    write(withoutSent(text));
    forget(files);
    setProblem(undefined);
  };
  /** `meant` has what goes once more by itself: this may be another chat with the same agent by now. */
  const send = async (meant?: Props["onSend"]) => {
    if (isEmpty || isSending) return;
    unanswered.delete(place);
    setSending(true);
    setProblem(undefined);
    const words =
      text.trim() ||
      t(
        "Look at the attached files and tell me what is in them.",
        "Podívej se na přiložené soubory a řekni mi, co v nich je.",
      );
    try {
      const brought = await bring();
      if (!text.trim() && brought.length === 0) return; // taken back meanwhile
      const ids = brought.map(({ id }) => id);
      const whole = wholeOf({ words, files: ids });
      let message = underway.get(place);
      if (message?.whole !== whole)
        message = { request: newRequest(), whole, words, text, files: ids, isNew: !hasCome?.(words) };
      underway.set(place, message);
      if (message.isNew) noteSent(place, to, { sent: message.request, words, files: ids });
      await (meant ?? onSend)(
        words,
        brought.map(({ path }) => path),
        message.request,
      );
      if (underway.get(place) === message) finish(message);
    } catch (failure) {
      if (failure instanceof Away) {
        const until = meant ? 0 : Date.now() + longestGap;
        unanswered.set(place, { failure, field, until, onSend, again: () => send(onSend) });
      } else {
        underway.delete(place);
        noteSent(place, to);
      }
      setProblem(failure);
    } finally {
      setSending(false);
    }
  };
  useEffect(() => {
    const message = underway.get(place);
    if (message?.isNew && hasCome?.(message.words)) finish(message);
  });
  useEffect(() => {
    shown.add(place);
    return () => void shown.delete(place);
  }, [place]);
  useEffect(() => {
    if (goesOn) void send(gap.onSend);
  }, [goesOn]);

  if (isSpeaking)
    return <Speaking onWords={(words) => write((text) => join(text, words))} onClose={() => setSpeaking(false)} />;
  return (
    <>
      {isAway && problem instanceof Away ? (
        <p className={page.quiet} role="status">
          {problem.why === "offline"
            ? t("No connection here. Your message stays in the field.", "Tady není připojení. Zpráva zůstává v poli.")
            : t(
                "The computer doesn't answer. Your message stays in the field.",
                "Počítač neodpovídá. Zpráva zůstává v poli.",
              )}
        </p>
      ) : (
        <Quiet />
      )}
      {problem !== undefined && (!(problem instanceof Away) || (isUnsent && !goesOn)) && <Problem problem={problem} />}
      <div
        data-writes
        className={css.writing}
        data-files={files.length > 0 || undefined}
        // The keyboard stays, and with it all that would move under the thumb.
        onMouseDown={(event) => (event.target as Element).closest("button") && event.preventDefault()}
      >
        {files.length > 0 && (
          <ul className={css.files} role="list">
            {files.map((sent) => (
              <li key={sent.id}>
                <FileChip
                  path={sent.file.name}
                  picture={sent.picture}
                  onRemove={() => {
                    forget([sent.id]);
                    setProblem(undefined);
                  }}
                />
                {!sent.isThere && (
                  <Progress label={t("Sending {0}", "Odesílá se {0}", sent.file.name)} value={sent.part} />
                )}
              </li>
            ))}
          </ul>
        )}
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
                  add([...(event.target.files ?? [])]);
                  event.target.value = "";
                }}
              />
            </label>
          )}
          <TextArea quiet bare rows={1} maxRows={6} label={label} placeholder={label} value={text} onChange={write} />
          {onStop && <IconButton icon={Square} label={t("Stop", "Zastavit")} onPress={onStop} />}
          {isEmpty && canHear ? (
            <IconButton icon={Mic} label={t("Speak", "Mluvit")} onPress={() => setSpeaking(true)} />
          ) : (
            <span className={css.send}>
              <IconButton
                icon={ArrowUp}
                label={t("Send", "Odeslat")}
                disabled={isEmpty}
                busy={isSending}
                onPress={() => send()}
              />
            </span>
          )}
        </div>
      </div>
    </>
  );
}
