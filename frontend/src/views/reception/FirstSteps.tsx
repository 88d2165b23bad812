import { FolderInput } from "lucide-react";
import { useWorkspace } from "../../bridge/workspace";
import { navigate } from "../../frame/route";
import { Button } from "../../components/Button";
import { BrandLines } from "../../components/EmptyState";
import { t } from "../../texts";
import { Connect } from "../accounts/Connect";
import css from "./reception.module.css";

/**
 * Start page while no account is connected. A new user connects an AI and can then ask the first question. A user whose
 * accounts have all lost their sign-in is told so, and not greeted as a new one.
 */
export function FirstSteps() {
  const known = useWorkspace(({ accounts }) => accounts.some(({ lastSuccess }) => lastSuccess));
  return (
    <section className={css.start}>
      <BrandLines />
      <h1>
        {known
          ? t("No account is connected", "Není připojený žádný účet")
          : t("Who should work for you?", "Kdo má pracovat pro vás?")}
      </h1>
      <p>
        {known
          ? t("Reconnect one to continue here.", "Jeden znovu připojte a můžete tu pokračovat.")
          : t(
              "Connect the AI you already use, then write what you need. That's all the setup there is.",
              "Připojte umělou inteligenci, kterou už používáte, a napište, co potřebujete. Nic víc nastavovat nemusíte.",
            )}
      </p>
      <Connect />
      <Button tone="quiet" icon={FolderInput} onPress={() => navigate("settings", "import")}>
        {t("Bring your earlier conversations", "Přenést své dřívější konverzace")}
      </Button>
    </section>
  );
}
