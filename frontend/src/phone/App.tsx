import { ConciergeBell, FolderKanban, ListChecks } from "lucide-react";
import { useLayoutEffect, useRef } from "react";
import { useStore } from "../bridge/store";
import { BrandLines } from "../components/EmptyState";
import { Toasts } from "../components/Toast";
import { Announcer } from "../components/Announcer";
import { focusPageStart } from "../components/focus";
import { t, useLanguage } from "../texts";
import { today } from "../texts/days";
import { UnreachablePage } from "./UnreachablePage";
import { Chat } from "./Chat";
import { PairingPage } from "./PairingPage";
import { NewAgent } from "./NewAgent";
import { PostPage } from "./PostPage";
import { ProjectPage } from "./ProjectPage";
import { Projects } from "./Projects";
import { Reception } from "./Reception";
import { Tasks } from "./Tasks";
import { useOutbox } from "./outbox";
import css from "./phone.module.css";
import { type View, type Page, choosePage, useRoute } from "./route";
import { unreachable } from "./api/computer";
import { device } from "./api/device";
import { useHome } from "./api/home";

const pages = { reception: Reception, projects: Projects, tasks: Tasks };

function Dock({ page }: { page: Page }) {
  const unsent = useOutbox().filter(({ problem }) => problem);
  const counts = useHome(({ home }) => ({
    reception: (home?.approvals.length ?? 0) + (home?.posts.length ?? 0),
    projects: unsent.filter(({ place }) => place.startsWith("project/")).length,
    tasks:
      unsent.filter(({ place }) => place === "task").length +
      (home?.todos.filter(
        ({ ownerId, status, due }) => ownerId === "user" && status !== "done" && due && due <= today(),
      ).length ?? 0),
  }));
  const items = [
    { id: "reception", name: t("Reception", "Recepce"), icon: ConciergeBell },
    { id: "projects", name: t("Projects", "Projekty"), icon: FolderKanban },
    { id: "tasks", name: t("Tasks", "Úkoly"), icon: ListChecks },
  ] as const;
  return (
    <nav className={css.dock}>
      {items.map(({ id, name, icon: Icon }) => (
        <button key={id} type="button" aria-current={id === page ? "page" : undefined} onClick={() => choosePage(id)}>
          <span>
            <Icon aria-hidden />
            {counts[id] > 0 && <i>{counts[id]}</i>}
          </span>
          {name}
        </button>
      ))}
    </nav>
  );
}

function OpenedPage({ opened }: { opened: View }) {
  switch (opened.kind) {
    case "chat":
      return (
        <Chat key={opened.agent + opened.conversation} agentId={opened.agent} conversation={opened.conversation} />
      );
    case "post":
      return <PostPage key={opened.id} id={opened.id} />;
    case "project":
      return <ProjectPage key={opened.id} id={opened.id} />;
    case "newAgent":
      return <NewAgent project={opened.project} />;
  }
}

function Pages() {
  const { page, opened } = useRoute();
  const Chosen = pages[page];
  const opener = useRef<HTMLElement>(undefined);
  useLayoutEffect(() => {
    const from = opener.current;
    opener.current = opened && (from ?? (document.activeElement as HTMLElement));
    if (opened) focusPageStart();
    else if (from) (from.focus(), focusPageStart());
  }, [opened]);
  return (
    <div className={css.frame} data-opened={opened ? true : undefined}>
      <div className={css.pages}>
        <div role={opened ? undefined : "main"} className={css.page}>
          <Chosen />
        </div>
        <Dock page={page} />
      </div>
      <div role={opened ? "main" : undefined} className={css.opened}>
        {opened ? <OpenedPage opened={opened} /> : <BrandLines />}
      </div>
    </div>
  );
}

export function App() {
  useLanguage();
  const { token } = useStore(device);
  const isUnreachable = useStore(unreachable) !== undefined;
  const isKnown = useHome(({ home }) => home !== undefined);
  const route = useRoute();
  return (
    <>
      {!token ? <PairingPage /> : isUnreachable && !isKnown ? <UnreachablePage /> : <Pages />}
      <Toasts page={route} />
      <Announcer />
    </>
  );
}
