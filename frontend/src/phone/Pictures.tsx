import { useEffect, useState } from "react";
import { ProjectLetters } from "../components/ProjectLetters";
import { findProjectIcon, projectLetters } from "../components/findProjectIcon";
import css from "./phone.module.css";
import { pictureUrl } from "./api/computer";
import type { Agent, Project } from "./api/home";

/** Returns the address of a picture once it is loaded. Undefined before that, and if the picture is gone. */
function usePicture(path: string | null | undefined): string | undefined {
  const found = path ? pictureUrl(path) : undefined;
  const [fetched, setFetched] = useState<{ path: string; address: string }>();
  useEffect(() => {
    if (!path || typeof found !== "object") return;
    found.then((address) => setFetched({ path, address })).catch(() => undefined);
  }, [path]);
  return typeof found === "string" ? found : fetched?.path === path ? fetched?.address : undefined;
}

/** A picture that takes no space if it is missing: posts that were published no longer have any. */
export function Photo({ path, small }: { path: string | null | undefined; small?: boolean }) {
  const address = usePicture(path);
  const [isGone, setGone] = useState(false);
  if (!address || isGone) return null;
  return (
    <img className={css.photo} data-small={small || undefined} src={address} alt="" onError={() => setGone(true)} />
  );
}

interface FaceProps {
  agent: Pick<Agent, "avatar"> | undefined;
  size?: number;
}

/** An agent's face as a still picture, since animations would use up a phone's battery. */
export function Face({ agent, size = 42 }: FaceProps) {
  const address = usePicture(agent?.avatar.replace("-animated.svg", "-static.svg"));
  return (
    <span className={css.face} style={{ width: size, height: size }} aria-hidden>
      {address && <img src={address} alt="" />}
    </span>
  );
}

export function ProjectIcon({
  project: { icon, name },
  size = 42,
}: {
  project: Pick<Project, "icon" | "name">;
  size?: number;
}) {
  const known = findProjectIcon({ icon, name });
  const picture = icon?.startsWith("/api/") ? icon : undefined;
  const letters = picture || known ? undefined : projectLetters(name);
  const address = usePicture(letters ? undefined : (picture ?? `/project-icons/${known ?? "chat"}.svg`));
  return (
    <span className={css.face} data-bare style={{ width: size, height: size }} aria-hidden>
      {letters ? <ProjectLetters {...letters} /> : address && <img src={address} alt="" />}
    </span>
  );
}
