import { FolderInput } from "lucide-react";
import { go } from "../../frame/place";
import { Button } from "../../parts/Button";
import { Strands } from "../../parts/Empty";
import { t } from "../../texts";
import { Connect } from "../accounts/Connect";
import css from "./reception.module.css";

/** What a person sees first: connect an AI, and the first question is one step away. */
export function FirstSteps() {
  return (
    <section className={css.start}>
      <Strands />
      <h1>{t("Who should work for you?", "Kdo má pracovat pro vás?")}</h1>
      <p>
        {t(
          "Connect the AI you already use, then write what you need. That's all the setup there is.",
          "Připojte umělou inteligenci, kterou už používáte, a napište, co potřebujete. Nic víc nastavovat nemusíte.",
        )}
      </p>
      <Connect />
      <Button tone="quiet" icon={FolderInput} onPress={() => go("settings", "import")}>
        {t("Bring your earlier conversations", "Přenést své dřívější konverzace")}
      </Button>
    </section>
  );
}
