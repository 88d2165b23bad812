import { Share, SquarePlus } from "lucide-react";
import { type ReactNode, useState } from "react";
import { useStore } from "../bridge/store";
import { Button } from "../components/Button";
import { BrandLines } from "../components/EmptyState";
import { TextField } from "../components/Field";
import { Problem } from "../components/Page";
import { t } from "../texts";
import css from "./MessagePage.module.css";
import { connect, createRequestIds } from "./api/computer";
import { device, unusedCode, isIPhone, isOnHomeScreen } from "./api/device";

/** Page with a message in the middle and its buttons at the bottom. */
export function MessagePage({ title, lead, children }: { title: string; lead: string; children: ReactNode }) {
  return (
    <main className={css.page}>
      <div>
        <BrandLines />
        <h1>{title}</h1>
        <p>{lead}</p>
      </div>
      <footer>{children}</footer>
    </main>
  );
}

/** Formats a code as "K7QM 4XPA", which is easier to compare than eight characters in a row. */
const formatCode = (code: string) => {
  const letters = code
    .toUpperCase()
    .replace(/[^A-Z0-9]/g, "")
    .slice(0, 8);
  return letters.length > 4 ? `${letters.slice(0, 4)} ${letters.slice(4)}` : letters;
};

/**
 * Asks iPhone users to put Tavrel on the home screen before they connect. The icon has a storage of its own, and Safari
 * deletes that of a page after a week. So this comes first, while the code is still valid.
 */
function HomeScreenFirst({ onSkip }: { onSkip: () => void }) {
  return (
    <MessagePage
      title={t("First, add it to your home screen", "Nejdřív na plochu")}
      lead={t(
        "Then Tavrel opens with one tap, and this iPhone stays connected.",
        "Tavrel se pak otevře jedním klepnutím a tenhle iPhone zůstane připojený.",
      )}
    >
      <ol className={css.steps}>
        <li>
          {t("Tap Share", "Klepněte na Sdílet")} <Share aria-hidden />
        </li>
        <li>
          {t("Choose “Add to Home Screen”", "Vyberte „Přidat na plochu“")} <SquarePlus aria-hidden />
        </li>
        <li>{t("Open Tavrel there", "Otevřete Tavrel odtamtud")}</li>
      </ol>
      <Button tone="quiet" size="large" onPress={onSkip}>
        {t("Connect in Safari instead", "Raději připojit v Safari")}
      </Button>
    </MessagePage>
  );
}

export function PairingPage() {
  const { wasRemoved } = useStore(device);
  const [skipped, setSkipped] = useState(false);
  const [code, setCode] = useState(() => formatCode(unusedCode()));
  const [requestIdOf] = useState(createRequestIds);
  const [problem, setProblem] = useState<unknown>();
  if (isIPhone && !isOnHomeScreen && !skipped && !wasRemoved)
    return <HomeScreenFirst onSkip={() => setSkipped(true)} />;
  const send = async () => {
    setProblem(undefined);
    await connect(code.replace(" ", ""), requestIdOf(code)).catch(setProblem);
  };
  const lead =
    wasRemoved && !unusedCode()
      ? t(
          "This phone was removed. To connect it again, open Connections › Phone on the computer.",
          "Tenhle telefon je odebraný. Znovu ho připojíte na počítači v Propojení › Telefon.",
        )
      : t(
          "This phone will see your chats and can give your agents work.",
          "Tenhle telefon uvidí vaše chaty a bude moct agentům zadávat práci.",
        );
  return (
    <MessagePage title={t("Your agents, in your pocket", "Vaši agenti v kapse")} lead={lead}>
      {problem !== undefined && <Problem problem={problem} />}
      <form
        onSubmit={(event) => {
          event.preventDefault();
          event.currentTarget.querySelector<HTMLElement>("button[data-tone]")?.click();
        }}
      >
        <TextField
          label={t("Code from the computer", "Kód z počítače")}
          value={code}
          onChange={(text) => setCode(formatCode(text))}
          autoCapitalize="characters"
          autoComplete="one-time-code"
          autoCorrect="off"
          spellCheck={false}
          data-code
        />
        <Button tone="main" size="large" disabled={code.length < 9} onPress={send}>
          {t("Connect this phone", "Připojit tenhle telefon")}
        </Button>
      </form>
    </MessagePage>
  );
}
