import { X } from "lucide-react";
import { useEffect, useRef, useState } from "react";
import { Button, IconButton } from "../components/Button";
import { Problem } from "../components/Page";
import { currentLanguage, formatNumber, t } from "../texts";
import { post } from "./api/computer";
import { type Recording, requireSpeechModel, startRecording } from "./api/recorder";
import css from "./Composer.module.css";

/** Maximum length of a recording in seconds. The computer accepts five minutes. */
const maxSeconds = 298;
const clock = (seconds: number) =>
  `${Math.floor(seconds / 60)}:${formatNumber(Math.floor(seconds % 60), { minimumIntegerDigits: 2 })}`;

function explainMicrophone(failure: unknown): unknown {
  if ((failure as Error).name !== "NotAllowedError") return failure;
  return t(
    "This phone doesn't let Tavrel use the microphone. Allow it in the browser's settings.",
    "Telefon nedovolí Tavrelu používat mikrofon. Povolte to v nastavení prohlížeče.",
  );
}

interface DictationProps {
  onWords: (words: string) => void;
  onClose: () => void;
}

/** Shown instead of the text field while the user dictates. */
export function Dictation({ onWords, onClose }: DictationProps) {
  const [levels, setLevels] = useState<number[]>([]);
  const [seconds, setSeconds] = useState(0);
  const [problem, setProblem] = useState<unknown>();
  const recording = useRef<Recording>(undefined);
  const isUnmounted = useRef(false);
  const isDiscarded = useRef(false);
  const isBusy = useRef(false);
  const begin = async () => {
    const start = Date.now();
    const listening = await startRecording((level) => {
      setSeconds((Date.now() - start) / 1000);
      setLevels((levels) => [...levels.slice(-39), level]);
    });
    if (isUnmounted.current) return listening.drop();
    recording.current = listening;
    // Not awaited: "Done" also ends a recording that is shorter than this request.
    requireSpeechModel().catch((failure) => {
      if (recording.current !== listening) return;
      recording.current = undefined;
      listening.drop();
      setProblem(failure);
    });
  };
  const finish = async (listening: Recording) => {
    const words = await listening.end(currentLanguage());
    if (isDiscarded.current) return;
    recording.current = undefined;
    if (words) onWords(words);
    onClose();
  };
  /**
   * Starts the recording, or ends it and takes over its text. After a failure, tries that step again. Does nothing while
   * a step is in progress, such as the start of the microphone.
   */
  const startOrFinish = async () => {
    if (isBusy.current) return;
    isBusy.current = true;
    setProblem(undefined);
    try {
      await (recording.current ? finish(recording.current) : begin());
    } catch (failure) {
      setProblem(explainMicrophone(failure));
    }
    isBusy.current = false;
  };
  /**
   * Discards the recording, also while the computer is transcribing it. If the user only opens another view, the text
   * is still added to the draft.
   */
  const discard = () => {
    isDiscarded.current = true;
    onClose();
  };
  useEffect(() => {
    void post("/api/transcribe-warm", {}).catch(() => undefined);
    void startOrFinish();
    return () => {
      isUnmounted.current = true;
      if (recording.current && !isDiscarded.current) void startOrFinish();
      recording.current?.drop();
    };
  }, []);
  useEffect(() => {
    if (seconds >= maxSeconds) void startOrFinish();
  }, [seconds >= maxSeconds]);
  return (
    <>
      {problem !== undefined && <Problem problem={problem} />}
      <div className={css.composer} data-speaking>
        <div className={css.voice} aria-hidden>
          {levels.map((level, index) => (
            <i key={index} style={{ height: `${Math.max(12, level * 100)}%` }} />
          ))}
        </div>
        <div className={css.foot}>
          <IconButton icon={X} label={t("Discard", "Zahodit")} onPress={discard} />
          <time>{clock(seconds)}</time>
          <Button tone="main" onPress={startOrFinish}>
            {problem === undefined ? t("Done", "Hotovo") : t("Try again", "Zkusit znovu")}
          </Button>
        </div>
      </div>
    </>
  );
}
