import { useBoards } from "../../bridge/boards";
import { Section } from "../../components/Page";
import { t } from "../../texts";
import { NewBoard } from "./NewBoard";
import { Tiles } from "./Tiles";
import { useBoardDrop } from "./useBoardDrop";

export function ProjectBoards({ project }: { project: string }) {
  const { value } = useBoards();
  useBoardDrop();
  const own = value?.filter(({ projectIds }) => projectIds.includes(project)) ?? [];
  return (
    <Section title={t("Boards", "Nástěnky")} actions={<NewBoard project={project} size="small" />}>
      {own.length > 0 && <Tiles small boards={own} />}
    </Section>
  );
}
