import { useStore } from "../../bridge/store";
import { changeLock, lock, lockStatus } from "../../frame/lock";
import { Button } from "../../components/Button";
import { Toggle } from "../../components/Choice";
import { Select } from "../../components/Menu";
import { Card, CardRow, Page } from "../../components/Page";
import { formatNumber, t } from "../../texts";

const minutes = [5, 15, 30, 60, 0];

const formatIdleTime = (value: number) =>
  value === 0 ? t("Never", "Nikdy") : formatNumber(value, { style: "unit", unit: "minute", unitDisplay: "long" });

/** Why the system can't verify the user, and how to solve it. */
const lockProblems: Record<string, () => string> = {
  "not-set-up": () =>
    t(
      "Your user account on this computer has no password. Set one first, then turn on the lock.",
      "Váš uživatelský účet na tomto počítači nemá heslo. Nejdřív ho nastavte, pak zámek zapněte.",
    ),
  "no-device": () =>
    t("This system doesn't let Tavrel check your password.", "Tento systém nedovolí Tavrelu ověřit vaše heslo."),
};

export default function Lock() {
  const status = useStore(lockStatus);
  if (!status) return null;
  const { enabled, idleMinutes, available } = status;
  const isAvailable = available === "available";
  return (
    <Page
      title={t("Lock", "Zámek")}
      lead={t(
        "Hides your work until you confirm it's you, just like signing in to this computer. Your agents keep working.",
        "Skryje vaši práci, dokud nepotvrdíte, že jste to vy, stejně jako při přihlášení k počítači. Agenti pracují dál.",
      )}
      actions={isAvailable && enabled && <Button onPress={lock}>{t("Lock now", "Zamknout hned")}</Button>}
    >
      <Card>
        <Toggle
          label={t("Lock the window", "Zamykat okno")}
          hint={isAvailable ? undefined : lockProblems[available]?.()}
          checked={enabled}
          disabled={!isAvailable && !enabled}
          onChange={(checked) => changeLock({ enabled: checked, idleMinutes })}
        />
        {enabled && (
          <CardRow title={t("Lock automatically after", "Zamknout automaticky po")}>
            <Select
              label={t("Lock automatically after", "Zamknout automaticky po")}
              value={String(idleMinutes)}
              options={minutes.map((value) => ({ value: String(value), label: formatIdleTime(value) }))}
              onChange={(value) => changeLock({ enabled, idleMinutes: Number(value) })}
            />
          </CardRow>
        )}
      </Card>
    </Page>
  );
}
