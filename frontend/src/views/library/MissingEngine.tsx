import { useState } from "react";
import { useAnswer } from "../../bridge/useAnswer";
import { Problem } from "../../parts/Page";
import { t } from "../../texts";
import { Unconfined } from "../agents/Unconfined";
import { engine, installEngine } from "./media";

/** Explains why videos and covers can't be made, before the user has selected everything for one. */
export function MissingEngine() {
  const state = useAnswer(engine, []);
  const [problem, setProblem] = useState<unknown>();
  if (!state.value || state.value.installed) return null;
  const { downloadBytes, sandboxAvailable } = state.value;
  if (!sandboxAvailable)
    return (
      <Unconfined lead={t("Videos and covers can't be made here yet.", "Videa a obálky tu zatím nejde tvořit.")} />
    );
  const again = async () => {
    setProblem(undefined);
    await installEngine().then(state.set, setProblem);
  };
  const missing =
    downloadBytes > 0
      ? t(
          "Videos and covers are made with FFmpeg. It is downloaded once.",
          "Videa a obálky se tvoří programem FFmpeg. Stáhne se jednou.",
        )
      : t(
          "Videos and covers are made with FFmpeg, which is missing on this computer. Install the package “ffmpeg”, on Debian and Ubuntu with: sudo apt install ffmpeg",
          "Videa a obálky se tvoří programem FFmpeg, který v tomto počítači chybí. Nainstalujte balíček „ffmpeg“, v Debianu a Ubuntu takto: sudo apt install ffmpeg",
        );
  return <Problem problem={problem ?? missing} onRetry={again} />;
}
