declare global {
  interface Window {
    /** Prefix of the addresses of files that the back end has made available to this page. */
    tavrelFiles?: string;
  }
}

/** Returns the address of a file that the back end has made available to this page. For players. */
export const playerUrl = (path: string) => (window.tavrelFiles ?? "/bridge/shown/") + encodeURIComponent(path);

/** Closes the connection of a player. Otherwise the player keeps it, and the window has only a few. */
export function releasePlayer(video: HTMLVideoElement) {
  video.removeAttribute("src");
  video.load();
}

/** A `ref` for players that closes their connection when they are removed. */
export const releaseOnUnmount = (video: HTMLVideoElement) => () => releasePlayer(video);
