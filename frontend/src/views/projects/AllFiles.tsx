import { ChevronRight, FolderOpen, LayoutGrid, List } from "lucide-react";
import { useEffect, useLayoutEffect, useMemo, useRef, useState } from "react";
import { address, go } from "../../frame/place";
import { Button, IconButton } from "../../parts/Button";
import { SearchField } from "../../parts/Field";
import { Select } from "../../parts/Menu";
import { Problem } from "../../parts/Page";
import { Working } from "../../parts/Progress";
import { Status } from "../../parts/Status";
import { VirtualList } from "../../parts/VirtualList";
import { rove } from "../../parts/roving";
import { t } from "../../texts";
import { isPicture } from "../chat/files";
import { DocumentText } from "./DocumentText";
import { ChatFiles, FileRow, FileTile } from "./FileItem";
import { folderIsGone, useAdding, useFiles } from "./Files";
import { type Document, everybody } from "./documents";
import { type Entry, type Order, type Place, orders, pathOf, places, showFolder } from "./files";
import css from "./files.module.css";

const tileWidth = 150;
const tileHeight = 162;

interface TilesProps {
  project: string;
  entries: readonly Entry[];
  asked: string;
  onRead: (document: Document) => void;
}

/** Grid with as many columns as fit. */
function Tiles({ project, entries, asked, onRead }: TilesProps) {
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
        even
        rows
        label={t("Files", "Soubory")}
        items={rows}
        asked={asked}
        estimate={tileHeight}
        identify={([first]) => pathOf(first!)}
        render={(row) => (
          <div
            className={css.tiles}
            style={{ gridTemplateColumns: `repeat(${columns}, minmax(0, 1fr))` }}
            onKeyDown={(event) => event.key.length > 1 && rove(event, "button[title]", "horizontal")}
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
let chosenShape: "list" | "tiles" | undefined;

const mostlyPictures = (entries: readonly Entry[]) =>
  entries.slice(0, 200).filter(({ name }) => isPicture(name)).length * 2 > Math.min(entries.length, 200);

interface Props {
  project: string;
  name: string;
  place: Place;
  /** Path from the top of the place. */
  way: string[];
}

/** All files of a folder in a project, or all files of the project with a matching name. */
export function AllFiles({ project, name, place, way }: Props) {
  const folder = way.join("/");
  const [typed, setTyped] = useState("");
  const [find, setFind] = useState("");
  const [order, setOrder] = useState<Order>(place === "chats" ? "newest" : "name");
  const [shape, setShape] = useState(chosenShape);
  useEffect(() => {
    const timer = setTimeout(() => setFind(typed.trim()), 150);
    return () => clearTimeout(timer);
  }, [typed]);

  const { value, entries, problem, reload } = useFiles(project, place, folder, order, find);
  const [read, setRead] = useState<Document>();
  const here = (...rest: string[]) => address("projects", project || everybody, ...rest);
  const takes = place !== "chats";
  const { over, button } = useAdding(project, takes ? place : "all", takes ? folder : "", () =>
    takes ? reload() : go("projects", project, "files"),
  );

  const asked = `${order} ${find}`;
  const tiles = entries && (shape ?? (mostlyPictures(entries) ? "tiles" : "list")) === "tiles";
  const choose = (next: "list" | "tiles") => () => {
    chosenShape = next;
    setShape(next);
  };
  const placed = find !== "" || (place === "chats" && folder === "");
  const shown = place === "chats" && folder === "" ? undefined : value?.folders[0];

  return (
    <section className={css.whole} data-over={over || undefined} aria-label={t("Files", "Soubory")}>
      <header>
        <nav aria-label={t("Where you are", "Kde jste")}>
          <a href={here()}>{name}</a>
          {[places[place](), ...way].map((step, index, steps) => (
            <span key={index}>
              <ChevronRight aria-hidden />
              {index < steps.length - 1 ? (
                <a href={here("files", place, ...way.slice(0, index))}>{step}</a>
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
        {(project ? takes && !value?.gone : place === "all") && button}
      </header>
      <div className={css.tools}>
        <SearchField label={t("Find in {0}", "Hledat: {0}", name)} value={typed} onChange={setTyped} autoFocus />
        <Select
          label={t("Order", "Pořadí")}
          value={order}
          options={(Object.keys(orders) as Order[]).map((value) => ({ value, label: orders[value].label() }))}
          onChange={setOrder}
        />
        <IconButton icon={List} label={t("List", "Seznam")} chosen={tiles === false} onPress={choose("list")} />
        <IconButton
          icon={LayoutGrid}
          label={t("Tiles", "Dlaždice")}
          chosen={tiles === true}
          onPress={choose("tiles")}
        />
      </div>
      {place === "all" && !find && value?.chats && (
        <div className={css.places}>
          <ChatFiles project={project} />
        </div>
      )}
      {problem !== undefined && <Problem problem={problem} onRetry={reload} />}
      {value?.gone && <Problem problem={folderIsGone} />}
      {!entries && problem === undefined && <Working label={t("Searching…", "Hledá se…")} />}
      {entries?.length === 0 && (
        <Status className={css.drop}>
          {find
            ? t("No matching files.", "Žádný soubor neodpovídá.")
            : project && takes && !value?.gone
              ? t("Drop files anywhere on this page.", "Pusťte soubory kamkoli na tuto stránku.")
              : t("No file yet.", "Zatím žádný soubor.")}
        </Status>
      )}
      {value?.more && (
        <Status className={css.note}>
          {t("There are more. Type more of the name.", "Je jich víc. Napište větší část názvu.")}
        </Status>
      )}
      {entries && entries.length > 0 && tiles && (
        <Tiles project={project} entries={entries} asked={asked} onRead={setRead} />
      )}
      {entries && entries.length > 0 && !tiles && (
        <div className={css.body}>
          <VirtualList
            even
            rows
            label={t("Files", "Soubory")}
            items={entries}
            asked={asked}
            estimate={placed ? 57 : 40}
            identify={pathOf}
            render={(entry) => <FileRow project={project} entry={entry} placed={placed} onRead={setRead} />}
          />
        </div>
      )}
      {read && <DocumentText document={read} onClose={() => setRead(undefined)} />}
    </section>
  );
}
