import { useState } from "react";
import { TextField } from "../../components/Field";
import { t } from "../../texts";
import { SandboxProblem } from "./SandboxProblem";

/** Programs that an agent may run although it is limited to its folder. */
export function AllowedPrograms({ names, onChange }: { names: string[]; onChange: (names: string[]) => void }) {
  const [text, setText] = useState(names.join(", "));
  return (
    <>
      <TextField
        label={t("Programs it can run", "Programy, které smí spouštět")}
        hint={t(
          "Up to ten. They can only see its folder and have no network access.",
          "Nejvýš deset. Vidí jen jeho složku a nemají přístup k síti.",
        )}
        placeholder="node, npm, python3"
        spellCheck={false}
        value={text}
        onChange={(text) => {
          setText(text);
          onChange(text.split(/[\s,]+/).filter(Boolean));
        }}
      />
      {names.length > 0 && <SandboxProblem />}
    </>
  );
}
