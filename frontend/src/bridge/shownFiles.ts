declare global {
  interface Window {
    /** What the addresses of files begin with that the back end has shown to this page. */
    tavrelFiles?: string;
  }
}

/** The address of a file that the back end has shown to this page, for players. */
export const addressOfShown = (path: string) => (window.tavrelFiles ?? "/bridge/shown/") + encodeURIComponent(path);

/** A player holds its connection until it is told to let go, and the window has only a few of them. */
export function letGo(video: HTMLVideoElement) {
  video.removeAttribute("src");
  video.load();
}

/** The `ref` of a player: it lets go when it is gone. */
export const releasing = (video: HTMLVideoElement) => () => letGo(video);
