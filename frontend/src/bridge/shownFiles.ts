declare global {
  interface Window {
    /** What the addresses of files begin with that the back end has shown to this page. */
    tavrelFiles?: string;
  }
}

/** The address of a file that the back end has shown to this page, for players. */
export const addressOfShown = (path: string) => (window.tavrelFiles ?? "/bridge/shown/") + encodeURIComponent(path);
