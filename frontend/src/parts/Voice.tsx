import { type Store, useStore } from "../bridge/store";
import { formatNumber, t } from "../texts";
import { Status } from "./Status";
import { type Voice as Heard, longestClip } from "./useDictation";
import css from "./Voice.module.css";

const lastCall = 30;

const clock = (seconds: number) =>
  `${Math.floor(seconds / 60)}:${formatNumber(Math.floor(seconds % 60), { minimumIntegerDigits: 2 })}`;

/** Shows the volume and the duration of a dictation. */
export function Voice({ voice }: { voice: Store<Heard> }) {
  const { levels, seconds, hasVoice } = useStore(voice);
  const left = longestClip - seconds;
  return (
    <span className={css.voice}>
      {hasVoice ? (
        <span className={css.bars} aria-hidden>
          {levels.map((level, index) => (
            <i key={index} style={{ height: `${Math.max(8, level * 100)}%` }} />
          ))}
        </span>
      ) : (
        <Status>{levels.length > 0 && t("Speak now", "Mluvte")}</Status>
      )}
      {levels.length > 0 && (
        <time data-ending={left <= lastCall || undefined}>
          {left <= lastCall ? t("{0} left", "zbývá {0}", clock(left)) : clock(seconds)}
        </time>
      )}
    </span>
  );
}
