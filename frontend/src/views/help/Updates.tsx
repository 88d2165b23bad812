import { useState } from "react";
import { call } from "../../bridge/call";
import { useStore } from "../../bridge/store";
import { checkForUpdate, availableUpdate } from "../../bridge/updates";
import { useAsync } from "../../bridge/useAsync";
import { workspaceCall } from "../../bridge/workspace";
import { Button } from "../../components/Button";
import { Markdown } from "../../components/Markdown";
import { Card, CardRow, Page, Problem } from "../../components/Page";
import { t, useLanguage } from "../../texts";
import css from "./help.module.css";

export default function Updates() {
  const language = useLanguage();
  const version = useAsync(() => call("app_version"), []);
  const found = useStore(availableUpdate);
  const [problem, setProblem] = useState<unknown>();
  const withProblem = (work: () => Promise<void>) => async () => {
    setProblem(undefined);
    await work().catch(setProblem);
  };
  const checkNow = withProblem(checkForUpdate);
  const install = withProblem(async () => void (await call("update_install")));
  const hasMaker = useAsync(() => workspaceCall("hasMaker", {}), []);
  const notes = found?.notesByLanguage?.[language] ?? found?.notes;
  return (
    <Page
      title={t("Updates", "Aktualizace")}
      lead={
        hasMaker.value &&
        t(
          "Before a new version is installed, Tavrel makes a copy of your workspace.",
          "Před instalací nové verze Tavrel vytvoří kopii vašeho pracovního prostoru.",
        )
      }
    >
      <div className={css.update}>
        <Card>
          <CardRow
            title={
              found
                ? t("Version {0} is available", "K dispozici je verze {0}", found.version)
                : t("Version {0}", "Verze {0}", version.value ?? "")
            }
            detail={
              hasMaker.value === false
                ? t(
                    "It doesn't look for new versions by itself. To get one, fetch the newest source and start ./run again.",
                    "Nové verze sám nehledá. Novou získáte tak, že stáhnete nejnovější zdrojový kód a znovu spustíte ./run.",
                  )
                : found === null && t("You have the latest version.", "Máte nejnovější verzi.")
            }
          >
            {found ? (
              <Button tone="main" onPress={install}>
                {t("Install and restart", "Nainstalovat a spustit znovu")}
              </Button>
            ) : (
              hasMaker.value && <Button onPress={checkNow}>{t("Check for updates", "Vyhledat aktualizace")}</Button>
            )}
          </CardRow>
        </Card>
        {typeof notes === "string" && notes && <Markdown text={notes} />}
        {problem !== undefined && <Problem problem={problem} />}
      </div>
    </Page>
  );
}
