import { Download } from "lucide-react";
import { useEffect } from "react";
import { downloadSpeechModel, checkSpeechModel, useSpeechModel } from "../bridge/speech";
import { formatNumber, t } from "../texts";
import { Button } from "./Button";
import css from "./SpeechModelDownload.module.css";
import { Problem } from "./Page";
import { Progress } from "./Progress";

const megabytes = (bytes: number) => formatNumber(Math.round(bytes / (1 << 20)));

/** Offers to download the speech model, and shows the progress. */
export function SpeechModelDownload({ onClose }: { onClose?: () => void }) {
  const model = useSpeechModel();
  useEffect(() => void checkSpeechModel().catch(() => undefined), []);
  // Closes when the download is complete. Dictation doesn't start by itself.
  const isDone = model?.ready && !model.downloading && !model.problem;
  useEffect(() => {
    if (isDone) onClose?.();
  }, [isDone]);
  if (!model || isDone) return null;
  if (model.downloading) {
    const label = t(
      "Learning to listen: {0} of {1} MB",
      "Učí se poslouchat: {0} z {1} MB",
      megabytes(model.received),
      megabytes(model.total),
    );
    return (
      <div className={css.box}>
        <span>{label}</span>
        <Progress label={label} value={model.received / model.total} />
      </div>
    );
  }
  const download = () => downloadSpeechModel(model.ready);
  if (model.problem) return <Problem problem={model.problem} onRetry={download} />;
  return (
    <div className={css.box} data-offer>
      <p>
        <strong>{t("Speak instead of typing", "Mluvte, místo abyste psali")}</strong>
        {t(
          "Tavrel first downloads what it needs to understand you: {0} MB, once. What you say stays on this computer.",
          "Tavrel si nejdřív stáhne, co potřebuje, aby vám rozuměl: {0} MB, jednou. Co řeknete, zůstane v tomto počítači.",
          megabytes(model.total),
        )}
      </p>
      <span>
        {onClose && (
          <Button tone="quiet" onPress={onClose}>
            {t("Not now", "Teď ne")}
          </Button>
        )}
        <Button tone="main" icon={Download} onPress={download}>
          {t("Download", "Stáhnout")}
        </Button>
      </span>
    </div>
  );
}
