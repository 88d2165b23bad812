import { useBoards } from "../../bridge/boards";
import { Empty } from "../../parts/Empty";
import { Page, Problem } from "../../parts/Page";
import { Working } from "../../parts/Progress";
import { t } from "../../texts";
import { NewBoard } from "./NewBoard";
import { Tiles } from "./Tiles";
import { useThrowing } from "./useThrowing";

export function AllBoards() {
  const { value: boards, problem, reload } = useBoards();
  useThrowing();
  const title = t("Boards", "Nástěnky");
  if (!boards && problem !== undefined)
    return (
      <Page title={title}>
        <Problem problem={problem} onRetry={reload} />
      </Page>
    );
  if (!boards) return <Working label={t("Looking for your boards…", "Hledají se vaše nástěnky…")} />;
  if (boards.length === 0)
    return (
      <Empty title={t("No board yet", "Zatím žádná nástěnka")} action={<NewBoard />}>
        {t(
          "Collect pictures, links and notes for a trip, a kitchen or the look of your shop. Your agents see what you have in mind, and add what they find.",
          "Sbírejte obrázky, odkazy a poznámky k cestě, kuchyni nebo vzhledu svého obchodu. Vaši agenti uvidí, co máte na mysli, a přidají, co najdou.",
        )}
      </Empty>
    );
  return (
    <Page wide title={title} actions={<NewBoard />}>
      <Tiles boards={boards} />
    </Page>
  );
}
