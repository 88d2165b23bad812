import { ChevronRight, FolderOpen, LayoutGrid, List } from "lucide-react";
import { useEffect, useLayoutEffect, useMemo, useRef, useState } from "react";
import { linkTo, navigate } from "../../frame/route";
import { Button, IconButton } from "../../components/Button";
import { SearchField } from "../../components/Field";
import { Select } from "../../components/Menu";
import { Problem } from "../../components/Page";
import { BusyIndicator } from "../../components/Progress";
import { Status } from "../../components/Status";
import { VirtualList } from "../../components/VirtualList";
import { moveFocusByKey } from "../../components/rovingFocus";
import { t } from "../../texts";
import { isPictureFile } from "../chat/attachments";
import { DocumentText } from "./DocumentText";
import { ChatFiles, FileRow, FileTile } from "./FileItem";
import { missingFolder, useAddFiles, useFiles } from "./Files";
import { type Document, noProject } from "./documents";
import { type Entry, type Order, type Place, orders, pathOf, places, showFolder } from "./files";
import css from "./files.module.css";

const tileWidth = 150;
const tileHeight = 162;

interface TilesProps {
  project: string;
  entries: readonly Entry[];
  resetKey: string;
  onRead: (document: Document) => void;
}

/** Grid with as many columns as fit. */
function Tiles({ project, entries, resetKey, onRead }: TilesProps) {
  const frame = useRef<HTMLDivElement>(null);
  const [columns, setColumns] = useState(4);
  useLayoutEffect(() => {
    const measure = () => setColumns(Math.max(2, Math.floor(frame.current!.clientWidth / tileWidth)));
    measure();
    const watch = new ResizeObserver(measure);
    watch.observe(frame.current!);
    return () => watch.disconnect();
  }, []);
  const rows = useMemo(
    () =>
      Array.from({ length: Math.ceil(entries.length / columns) }, (_, row) =>
        entries.slice(row * columns, (row + 1) * columns),
      ),
    [entries, columns],
  );
  return (
    <div ref={frame} className={css.body}>
      <VirtualList
        hasFixedHeight
        rows
        label={t("Files", "Soubory")}
        items={rows}
        resetKey={resetKey}
        estimate={tileHeight}
        identify={([first]) => pathOf(first!)}
        render={(row) => (
          <div
            className={css.tiles}
            style={{ gridTemplateColumns: `repeat(${columns}, minmax(0, 1fr))` }}
            onKeyDown={(event) => event.key.length > 1 && moveFocusByKey(event, "button[title]", "horizontal")}
          >
            {row.map((entry) => (
              <FileTile key={pathOf(entry)} project={project} entry={entry} onRead={onRead} />
            ))}
          </div>
        )}
      />
    </div>
  );
}

/** The user's choice, kept until the window closes. Without one, a folder with mostly pictures is shown as tiles. */
let chosenLayout: "list" | "tiles" | undefined;

const isMostlyPictures = (entries: readonly Entry[]) =>
  entries.slice(0, 200).filter(({ name }) => isPictureFile(name)).length * 2 > Math.min(entries.length, 200);

interface Props {
  project: string;
  name: string;
  place: Place;
  /** Path from the top of the place. */
  folderPath: string[];
}

/** All files of a folder in a project, or all files of the project with a matching name. */
export function AllFiles({ project, name, place, folderPath }: Props) {
  const folder = folderPath.join("/");
  const [typed, setTyped] = useState("");
  const [find, setFind] = useState("");
  const [order, setOrder] = useState<Order>(place === "chats" ? "newest" : "name");
  const [layout, setLayout] = useState(chosenLayout);
  useEffect(() => {
    const timer = setTimeout(() => setFind(typed.trim()), 150);
    return () => clearTimeout(timer);
  }, [typed]);

  const { value, entries, problem, reload } = useFiles(project, place, folder, order, find);
  const [read, setRead] = useState<Document>();
  const projectUrl = (...rest: string[]) => linkTo("projects", project || noProject, ...rest);
  const acceptsFiles = place !== "chats";
  const { over, button } = useAddFiles(project, acceptsFiles ? place : "all", acceptsFiles ? folder : "", () =>
    acceptsFiles ? reload() : navigate("projects", project, "files"),
  );

  const resetKey = `${order} ${find}`;
  const showsTiles = entries && (layout ?? (isMostlyPictures(entries) ? "tiles" : "list")) === "tiles";
  const choose = (next: "list" | "tiles") => () => {
    chosenLayout = next;
    setLayout(next);
  };
  const showsLocation = find !== "" || (place === "chats" && folder === "");
  const shown = place === "chats" && folder === "" ? undefined : value?.folders[0];

  return (
    <section className={css.whole} data-over={over || undefined} aria-label={t("Files", "Soubory")}>
      <header>
        <nav aria-label={t("Where you are", "Kde jste")}>
          <a href={projectUrl()}>{name}</a>
          {[places[place](), ...folderPath].map((step, index, steps) => (
            <span key={index}>
              <ChevronRight aria-hidden />
              {index < steps.length - 1 ? (
                <a href={projectUrl("files", place, ...folderPath.slice(0, index))}>{step}</a>
              ) : (
                <h1>{step}</h1>
              )}
            </span>
          ))}
        </nav>
        {shown && !find && !value?.gone && (
          <Button size="small" icon={FolderOpen} onPress={() => showFolder(project, shown)}>
            {t("File manager", "Správce souborů")}
          </Button>
        )}
        {(project ? acceptsFiles && !value?.gone : place === "all") && button}
      </header>
      <div className={css.tools}>
        <SearchField label={t("Find in {0}", "Hledat: {0}", name)} value={typed} onChange={setTyped} autoFocus />
        <Select
          label={t("Order", "Pořadí")}
          value={order}
          options={(Object.keys(orders) as Order[]).map((value) => ({ value, label: orders[value].label() }))}
          onChange={setOrder}
        />
        <IconButton icon={List} label={t("List", "Seznam")} chosen={showsTiles === false} onPress={choose("list")} />
        <IconButton
          icon={LayoutGrid}
          label={t("Tiles", "Dlaždice")}
          chosen={showsTiles === true}
          onPress={choose("tiles")}
        />
      </div>
      {place === "all" && !find && value?.chats && (
        <div className={css.places}>
          <ChatFiles project={project} />
        </div>
      )}
      {problem !== undefined && <Problem problem={problem} onRetry={reload} />}
      {value?.gone && <Problem problem={missingFolder} />}
      {!entries && problem === undefined && <BusyIndicator label={t("Searching…", "Hledá se…")} />}
      {entries?.length === 0 && (
        <Status className={css.emptyList}>
          {find
            ? t("No matching files.", "Žádný soubor neodpovídá.")
            : project && acceptsFiles && !value?.gone
              ? t("Drop files anywhere on this page.", "Pusťte soubory kamkoli na tuto stránku.")
              : t("No file yet.", "Zatím žádný soubor.")}
        </Status>
      )}
      {value?.more && (
        <Status className={css.note}>
          {t("There are more. Type more of the name.", "Je jich víc. Napište větší část názvu.")}
        </Status>
      )}
      {entries && entries.length > 0 && showsTiles && (
        <Tiles project={project} entries={entries} resetKey={resetKey} onRead={setRead} />
      )}
      {entries && entries.length > 0 && !showsTiles && (
        <div className={css.body}>
          <VirtualList
            hasFixedHeight
            rows
            label={t("Files", "Soubory")}
            items={entries}
            resetKey={resetKey}
            estimate={showsLocation ? 57 : 40}
            identify={pathOf}
            render={(entry) => (
              <FileRow project={project} entry={entry} showsLocation={showsLocation} onRead={setRead} />
            )}
          />
        </div>
      )}
      {read && <DocumentText document={read} onClose={() => setRead(undefined)} />}
    </section>
  );
}
