import { useState } from "react";
import { useAsync } from "../../bridge/useAsync";
import { Problem } from "../../components/Page";
import { t } from "../../texts";
import { SandboxProblem } from "../agents/SandboxProblem";
import { engine, installEngine } from "./media";

/** Explains why videos and covers can't be made, before the user has selected everything for one. */
export function MissingEngine() {
  const state = useAsync(engine, []);
  const [problem, setProblem] = useState<unknown>();
  if (!state.value || state.value.installed) return null;
  const { downloadBytes, sandboxAvailable } = state.value;
  if (!sandboxAvailable)
    return (
      <SandboxProblem lead={t("Videos and covers can't be made here yet.", "Videa a obálky tu zatím nejde tvořit.")} />
    );
  const retry = async () => {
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
  return <Problem problem={problem ?? missing} onRetry={retry} />;
}
