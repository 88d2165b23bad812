import { useState } from "react";
import { call } from "../../bridge/call";
import { useDraft } from "../../bridge/drafts";
import type { Agent } from "../../bridge/records";
import { createRouteCheck } from "../../frame/route";
import { openNewForm } from "../../frame/recordForm";
import { Button } from "../../components/Button";
import { TextArea } from "../../components/Field";
import { Problem } from "../../components/Page";
import { notify, report } from "../../components/Toast";
import { removeSentText } from "../../components/removeSentText";
import { currentLanguage, t } from "../../texts";
import css from "./gallery.module.css";

interface AgentDraft extends Pick<Agent, "name" | "role" | "personality" | "permission"> {
  browser: boolean;
}

/** Drafts an agent from one sentence. The user reviews the draft in the agent's form before anything is saved. */
export function DraftAgent() {
  const [text, setText] = useDraft("new-agent");
  const [problem, setProblem] = useState<unknown>();
  const write = async () => {
    setProblem(undefined);
    const isHere = createRouteCheck();
    try {
      const { browser, ...agent } = (await call("draft", {
        kind: "agent",
        input: text,
        language: currentLanguage(),
      })) as AgentDraft;
      const show = () => {
        setText(removeSentText(text));
        openNewForm<Agent>("agents", { ...agent, autoApprove: true });
      };
      if (isHere()) show();
      else
        notify(t("The draft of {0} is ready", "{0}: návrh je hotový", agent.name), {
          label: t("View", "Zobrazit"),
          run: show,
        });
    } catch (failure) {
      (isHere() ? setProblem : report)(failure);
    }
  };
  return (
    <div className={css.draft}>
      <TextArea
        label={t("Who do you need?", "Koho potřebujete?")}
        placeholder={t(
          "Someone who reads our suppliers' price lists and tells me what has gone up",
          "Někoho, kdo čte ceníky našich dodavatelů a řekne mi, co podražilo",
        )}
        rows={2}
        value={text}
        onChange={setText}
      />
      {problem !== undefined && <Problem problem={problem} />}
      <Button tone="agent" disabled={text.trim().length < 3} onPress={write}>
        {t("Draft the agent", "Navrhnout agenta")}
      </Button>
    </div>
  );
}
