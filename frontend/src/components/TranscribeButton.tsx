import { FileText, Square } from "lucide-react";
import { type Transcription, cancelTranscription, useTranscription, transcribe } from "../bridge/transcription";
import { useSpeechModel } from "../bridge/speech";
import { formatDuration, formatNumber, t } from "../texts";
import { explain } from "../texts/problems";
import { Button, IconButton } from "./Button";
import css from "./SpeechModelDownload.module.css";
import { SpeechModelDownload } from "./SpeechModelDownload";
import { Problem } from "./Page";
import { Progress } from "./Progress";

const minutes = (seconds: number) => formatNumber(Math.floor(seconds / 60));

/** Returns the progress, such as "18 of 58 minutes turned into text, about 35 min left". */
export function describeProgress({ seconds, length, began, stopping, problem }: Transcription): string {
  if (problem !== undefined) return explain(problem);
  if (stopping) return t("Stopping…", "Zastavuje se…");
  if (!length || began === undefined) return t("Opening the recording…", "Otevírá se nahrávka…");
  const done = t(
    "{0} of {1} minutes turned into text",
    "Přepsáno {0} z {1} minut",
    minutes(seconds),
    minutes(length + 59),
  );
  if (seconds === 0) return done;
  const left = ((Date.now() - began) / 1000 / seconds) * (length - seconds);
  return t("{0}, about {1} left", "{0}, zbývá asi {1}", done, formatDuration(left));
}

/** Button that transcribes a recording, and its progress. */
export function TranscribeButton({ path, onText }: { path: string; onText: (text: string) => unknown }) {
  const work = useTranscription(path);
  const isReady = useSpeechModel()?.ready;
  const begin = () => void transcribe(path, onText);
  if (!work)
    return (
      <Button size="small" icon={FileText} onPress={begin}>
        {t("Turn it into text", "Převést na text")}
      </Button>
    );
  if (work.problem !== undefined) {
    if (isReady === false) return <SpeechModelDownload />;
    return <Problem problem={work.problem} onRetry={begin} />;
  }
  const label = describeProgress(work);
  return (
    <div className={css.box} data-work>
      <span>{label}</span>
      <Progress label={label} value={work.length && work.seconds / work.length} />
      <IconButton
        icon={Square}
        label={t("Stop", "Zastavit")}
        busy={work.stopping}
        onPress={() => cancelTranscription(path)}
      />
    </div>
  );
}
