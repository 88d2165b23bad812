import { type Store, useStore } from "../bridge/store";
import { formatNumber, t } from "../texts";
import { Status } from "./Status";
import { type RecordingLevels, maxRecordingSeconds } from "./useDictation";
import css from "./DictationLevel.module.css";

const warningTime = 30;

const clock = (seconds: number) =>
  `${Math.floor(seconds / 60)}:${formatNumber(Math.floor(seconds % 60), { minimumIntegerDigits: 2 })}`;

/** Shows the volume and the duration of a dictation. */
export function DictationLevel({ recordingLevels }: { recordingLevels: Store<RecordingLevels> }) {
  const { levels, seconds, hasVoice } = useStore(recordingLevels);
  const remaining = maxRecordingSeconds - seconds;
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
        <time data-ending={remaining <= warningTime || undefined}>
          {remaining <= warningTime ? t("{0} left", "zbývá {0}", clock(remaining)) : clock(seconds)}
        </time>
      )}
    </span>
  );
}
