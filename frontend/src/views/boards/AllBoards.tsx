import { useBoards } from "../../bridge/boards";
import { EmptyState } from "../../components/EmptyState";
import { Page, Problem } from "../../components/Page";
import { BusyIndicator } from "../../components/Progress";
import { t } from "../../texts";
import { NewBoard } from "./NewBoard";
import { Tiles } from "./Tiles";
import { useBoardDrop } from "./useBoardDrop";

export function AllBoards() {
  const { value: boards, problem, reload } = useBoards();
  useBoardDrop();
  const title = t("Boards", "Nástěnky");
  if (!boards && problem !== undefined)
    return (
      <Page title={title}>
        <Problem problem={problem} onRetry={reload} />
      </Page>
    );
  if (!boards) return <BusyIndicator label={t("Looking for your boards…", "Hledají se vaše nástěnky…")} />;
  if (boards.length === 0)
    return (
      <EmptyState title={t("No board yet", "Zatím žádná nástěnka")} action={<NewBoard />}>
        {t(
          "Collect pictures, links and notes for a trip, a kitchen or the look of your shop. Your agents see what you have in mind, and add what they find.",
          "Sbírejte obrázky, odkazy a poznámky k cestě, kuchyni nebo vzhledu svého obchodu. Vaši agenti uvidí, co máte na mysli, a přidají, co najdou.",
        )}
      </EmptyState>
    );
  return (
    <Page wide title={title} actions={<NewBoard />}>
      <Tiles boards={boards} />
    </Page>
  );
}
