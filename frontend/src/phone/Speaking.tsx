import { X } from "lucide-react";
import { useEffect, useRef, useState } from "react";
import { Button, IconButton } from "../parts/Button";
import { Problem } from "../parts/Page";
import { currentLanguage, formatNumber, t } from "../texts";
import { post } from "./talk/computer";
import { type Listening, askForWriter, listen } from "./talk/hearing";
import css from "./writing.module.css";

/** Maximum length of a recording in seconds. The computer accepts five minutes. */
const longest = 298;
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

/** Shown instead of the text field while the user dictates. */
export function Speaking({ onWords, onClose }: SpeakingProps) {
  const [levels, setLevels] = useState<number[]>([]);
  const [seconds, setSeconds] = useState(0);
  const [problem, setProblem] = useState<unknown>();
  const talk = useRef<Listening>(undefined);
  const isOver = useRef(false);
  const isUnwanted = useRef(false);
  const isGoing = useRef(false);
  const begin = async () => {
    const start = Date.now();
    const listening = await listen((level) => {
      setSeconds((Date.now() - start) / 1000);
      setLevels((levels) => [...levels.slice(-39), level]);
    });
    if (isOver.current) return listening.drop();
    talk.current = listening;
    // Not awaited: "Done" also ends a recording that is shorter than this request.
    askForWriter().catch((failure) => {
      if (talk.current !== listening) return;
      talk.current = undefined;
      listening.drop();
      setProblem(failure);
    });
  };
  const finish = async (listening: Listening) => {
    const words = await listening.end(currentLanguage());
    if (isUnwanted.current) return;
    talk.current = undefined;
    if (words) onWords(words);
    onClose();
  };
  /**
   * Starts the recording, or ends it and takes over its text. After a failure, tries that step again. Does nothing while
   * a step is in progress, such as the start of the microphone.
   */
  const goOn = async () => {
    if (isGoing.current) return;
    isGoing.current = true;
    setProblem(undefined);
    try {
      await (talk.current ? finish(talk.current) : begin());
    } catch (failure) {
      setProblem(explainMicrophone(failure));
    }
    isGoing.current = false;
  };
  /**
   * Discards the recording, also while the computer is transcribing it. If the user only opens another view, the text
   * is still added to the draft.
   */
  const discard = () => {
    isUnwanted.current = true;
    onClose();
  };
  useEffect(() => {
    void post("/api/transcribe-warm", {}).catch(() => undefined);
    void goOn();
    return () => {
      isOver.current = true;
      if (talk.current && !isUnwanted.current) void goOn();
      talk.current?.drop();
    };
  }, []);
  useEffect(() => {
    if (seconds >= longest) void goOn();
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
          <IconButton icon={X} label={t("Discard", "Zahodit")} onPress={discard} />
          <time>{clock(seconds)}</time>
          <Button tone="main" onPress={goOn}>
            {problem === undefined ? t("Done", "Hotovo") : t("Try again", "Zkusit znovu")}
          </Button>
        </div>
      </div>
    </>
  );
}
