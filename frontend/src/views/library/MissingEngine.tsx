import { useState } from "react";
import { useAnswer } from "../../bridge/useAnswer";
import { Problem } from "../../parts/Page";
import { t } from "../../texts";
import { engine, installEngine } from "./media";

/** Nothing can be made without FFmpeg: said before somebody has chosen all that goes into a video. */
export function MissingEngine() {
  const state = useAnswer(engine, []);
  const [problem, setProblem] = useState<unknown>();
  if (!state.value || state.value.installed) return null;
  const again = async () => {
    setProblem(undefined);
    await installEngine().then(state.set, setProblem);
  };
  const { downloadBytes, sandboxAvailable } = state.value;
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
  const unconfined = t(
    "Videos and covers can't be made here yet. Try again to see what is missing.",
    "Videa a obálky tu zatím nejde tvořit. Zkuste to znovu a uvidíte, co chybí.",
  );
  return <Problem problem={problem ?? (sandboxAvailable ? missing : unconfined)} onRetry={again} />;
}
