import { useState } from "react";
import { call } from "../../bridge/call";
import { Button } from "../../components/Button";
import { Dialog } from "../../components/Dialog";
import { TextArea } from "../../components/Field";
import { Problem } from "../../components/Page";
import { currentLanguage, t } from "../../texts";
import css from "./agents.module.css";

interface StyleDraft {
  tone: string;
  voiceWords: string;
  voiceAvoid: string;
  formality: "formal" | "informal" | "";
}

function asText({ tone, voiceWords, voiceAvoid, formality }: StyleDraft): string {
  return [
    tone,
    voiceWords && t("Words we use: {0}", "Slova, která používáme: {0}", voiceWords),
    voiceAvoid && t("What we avoid: {0}", "Čemu se vyhýbáme: {0}", voiceAvoid),
    formality === "formal" && t("We address people formally.", "Lidem vykáme."),
    formality === "informal" && t("We address people informally.", "Lidem tykáme."),
  ]
    .filter(Boolean)
    .join("\n");
}

/** Derives a writing style from sample texts. The user can edit it before the agent gets it. */
export function WritingStyleDialog({ onAccept, onClose }: { onAccept: (text: string) => void; onClose: () => void }) {
  const [samples, setSamples] = useState("");
  const [voice, setVoice] = useState<string>();
  const [problem, setProblem] = useState<unknown>();
  const write = async () => {
    setProblem(undefined);
    try {
      setVoice(
        asText((await call("draft", { kind: "voice", input: samples, language: currentLanguage() })) as StyleDraft),
      );
    } catch (failure) {
      setProblem(failure);
    }
  };
  return (
    <Dialog
      wide
      title={t("Write like us", "Psát jako my")}
      lead={t(
        "The agent learns your tone from a few of your texts.",
        "Z několika vašich textů se agent naučí váš tón.",
      )}
      onClose={onClose}
      footer={
        voice === undefined ? (
          <Button tone="agent" disabled={samples.trim().length < 3} onPress={write}>
            {t("Learn the tone", "Najít tón")}
          </Button>
        ) : (
          <Button
            tone="main"
            disabled={!voice.trim()}
            onPress={() => {
              onAccept(voice.trim());
              onClose();
            }}
          >
            {t("Add to its instructions", "Přidat k jeho pokynům")}
          </Button>
        )
      }
    >
      <div className={css.voice}>
        <TextArea
          label={t(
            "E-mails, posts or pages that sound like you",
            "E-maily, příspěvky nebo stránky, které znějí jako vy",
          )}
          rows={6}
          value={samples}
          onChange={setSamples}
        />
        {voice !== undefined && (
          <TextArea label={t("How you write", "Jak píšete")} rows={5} value={voice} onChange={setVoice} />
        )}
        {problem !== undefined && <Problem problem={problem} />}
      </div>
    </Dialog>
  );
}
