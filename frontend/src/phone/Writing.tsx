import { ArrowUp, Camera, Mic, Square, X } from "lucide-react";
import { type ReactNode, useEffect, useRef, useState } from "react";
import { useStore } from "../bridge/store";
import { Button, IconButton } from "../parts/Button";
import { TextArea } from "../parts/Field";
import { FileChip } from "../parts/FileChip";
import { Problem } from "../parts/Page";
import { Progress } from "../parts/Progress";
import { currentLanguage, formatNumber, t } from "../texts";
import { useDraft } from "./drafts";
import css from "./phone.module.css";
import { away, post, upload } from "./talk/computer";
import { type Listening, canHear, listen } from "./talk/hearing";
import { Away } from "./talk/road";

interface Sent {
  file: File;
  /** Where it lies on the computer by now. */
  path?: string;
  part: number;
  picture?: string;
}

/** Files go to the computer at once, while the person still writes. */
function useFiles(onRefusal: (problem: unknown) => void) {
  const [files, setFiles] = useState<Sent[]>([]);
  const change = (file: File, more: Partial<Sent>) =>
    setFiles((all) => all.map((one) => (one.file === file ? { ...one, ...more } : one)));
  const bring = async ({ file, path }: Sent): Promise<string> => {
    if (path) return path;
    const found = await upload(file, (part) => change(file, { part }));
    change(file, { path: found, part: 1 });
    return found;
  };
  const underWay = useRef(new Map<File, Promise<string>>());
  const start = (sent: Sent) => {
    const going = underWay.current.get(sent.file) ?? bring(sent);
    underWay.current.set(sent.file, going);
    going.catch(() => underWay.current.delete(sent.file));
    return going;
  };
  return {
    files,
    add: (chosen: File[]) => {
      const fresh = chosen.map((file) => ({
        file,
        part: 0,
        picture: file.type.startsWith("image/") ? URL.createObjectURL(file) : undefined,
      }));
      setFiles((all) => [...all, ...fresh]);
      // Without a connection it is tried again with the message.
      for (const one of fresh) start(one).catch((problem) => problem instanceof Away || onRefusal(problem));
    },
    remove: (file: File) => setFiles((all) => all.filter((one) => one.file !== file)),
    clear: () => setFiles([]),
    /** All of them, wherever they are by now. */
    paths: async () => {
      const paths: string[] = [];
      for (const one of files) paths.push(await start(one));
      return paths;
    },
  };
}

const longest = 300;
const clock = (seconds: number) =>
  `${Math.floor(seconds / 60)}:${formatNumber(Math.floor(seconds % 60), { minimumIntegerDigits: 2 })}`;

function explainMicrophone(failure: unknown): unknown {
  if ((failure as Error).name !== "NotAllowedError") return failure;
  return t(
    "This phone doesn't let Tavrel use the microphone. Allow it in the browser's settings.",
    "Telefon nedovolí Tavrelu používat mikrofon. Povolte to v nastavení prohlížeče.",
  );
}

interface SpeakingProps {
  onWords: (words: string) => void;
  onClose: () => void;
}

function Speaking({ onWords, onClose }: SpeakingProps) {
  const [levels, setLevels] = useState<number[]>([]);
  const [problem, setProblem] = useState<unknown>();
  const [count, setCount] = useState(0);
  const talk = useRef<Promise<Listening>>(undefined);
  const end = async () => {
    setProblem(undefined);
    try {
      const words = await (await talk.current!).end(currentLanguage());
      if (words) onWords(words);
      onClose();
    } catch (failure) {
      setProblem(explainMicrophone(failure));
    }
  };
  useEffect(() => {
    void post("/api/transcribe-warm", {}).catch(() => undefined);
    const listening = listen((level) => {
      setCount((count) => count + 1);
      setLevels((levels) => [...levels.slice(-39), level]);
    });
    talk.current = listening;
    listening.catch((failure) => setProblem(explainMicrophone(failure)));
    return () => void listening.then(({ drop }) => drop()).catch(() => undefined);
  }, []);
  const seconds = count / 10;
  useEffect(() => {
    if (seconds >= longest) void end();
  }, [seconds >= longest]);
  return (
    <>
      {problem !== undefined && <Problem problem={problem} />}
      <div className={css.writing} data-speaking>
        <div className={css.voice} aria-hidden>
          {levels.map((level, index) => (
            <i key={index} style={{ height: `${Math.max(12, level * 100)}%` }} />
          ))}
        </div>
        <div className={css.foot}>
          <IconButton icon={X} label={t("Discard", "Zahodit")} onPress={onClose} />
          <time>{clock(seconds)}</time>
          <Button tone="main" onPress={end}>
            {problem === undefined ? t("Done", "Hotovo") : t("Try again", "Zkusit znovu")}
          </Button>
        </div>
      </div>
    </>
  );
}

const join = (before: string, words: string) => (before && !/\s$/.test(before) ? `${before} ${words}` : before + words);

interface Props {
  /** Where it stands, for what is written and not sent. */
  place: string;
  /** For whom it is. */
  to: string;
  label: string;
  onSend: (text: string, files: string[]) => Promise<unknown>;
  takesFiles?: boolean;
  onStop?: () => unknown;
  /** In front of the text. */
  before?: ReactNode;
  /** Tells of a text whose answer was lost on the way that it has come all the same. */
  hasCome?: (text: string) => boolean;
}

/** Where the person writes: one line that grows. The button at its end speaks until there is something to send. */
export function Writing({ place, to, label, onSend, takesFiles, onStop, before, hasCome }: Props) {
  const [text, write] = useDraft(place, to);
  const [isSpeaking, setSpeaking] = useState(false);
  const [isSending, setSending] = useState(false);
  const [problem, setProblem] = useState<unknown>();
  const { files, add, remove, clear, paths } = useFiles(setProblem);
  const isAway = useStore(away) !== undefined;
  const lost = useRef<string>(undefined);
  const isEmpty = !text.trim() && files.length === 0;

  const finish = () => {
    lost.current = undefined;
    write("");
    clear();
    setProblem(undefined);
  };
  const send = async () => {
    if (isEmpty || isSending) return;
    setSending(true);
    setProblem(undefined);
    try {
      await onSend(text.trim(), await paths());
      finish();
    } catch (failure) {
      // The same words may have been said before.
      if (failure instanceof Away && !hasCome?.(text.trim())) lost.current = text.trim();
      setProblem(failure);
    }
    setSending(false);
  };
  useEffect(() => {
    if (lost.current && hasCome?.(lost.current)) finish();
  });

  if (isSpeaking)
    return <Speaking onWords={(words) => write((text) => join(text, words))} onClose={() => setSpeaking(false)} />;
  return (
    <>
      {problem instanceof Away
        ? isAway && (
            <p className={css.quiet} role="status">
              {problem.why === "offline"
                ? t(
                    "No connection here. Your message stays in the field.",
                    "Tady není připojení. Zpráva zůstává v poli.",
                  )
                : t(
                    "The computer doesn't answer. Your message stays in the field.",
                    "Počítač neodpovídá. Zpráva zůstává v poli.",
                  )}
            </p>
          )
        : problem !== undefined && <Problem problem={problem} />}
      <div
        className={css.writing}
        data-files={files.length > 0 || undefined}
        // The keyboard stays, and with it all that would move under the thumb.
        onMouseDown={(event) => (event.target as Element).closest("button") && event.preventDefault()}
      >
        {files.length > 0 && (
          <ul className={css.files} role="list">
            {files.map(({ file, part, path, picture }) => (
              <li key={file.name + file.lastModified}>
                <FileChip
                  path={file.name}
                  picture={picture}
                  onRemove={() => {
                    remove(file);
                    setProblem(undefined);
                  }}
                />
                {!path && <Progress label={t("Sending {0}", "Odesílá se {0}", file.name)} value={part} />}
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
                onPress={send}
              />
            </span>
          )}
        </div>
      </div>
    </>
  );
}
