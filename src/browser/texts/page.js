// Runs in an isolated world of each page and reports what the picture of the page doesn't show.
(() => {
  if (globalThis.isHeard) return; // a page that reloads after a crash may get this script twice
  globalThis.isHeard = true;

  const say = (what) => tavrelHears(JSON.stringify(what));

  for (const kind of ["copy", "cut"])
    addEventListener(kind, ({ clipboardData }) => {
      const field = document.activeElement;
      if (field?.type === "password") return;
      const chosen = field?.value?.slice(field.selectionStart ?? 0, field.selectionEnd ?? 0);
      const text = chosen || String(getSelection());
      setTimeout(() => say({ copied: clipboardData.getData("text/plain") || text }));
    });

  // The browser's own menu would be invisible.
  addEventListener("contextmenu", (event) => event.preventDefault());

  // Escape works as in any browser.
  addEventListener("keydown", ({ key }) => {
    if (key !== "Escape") return;
    document.exitPointerLock();
    if (document.fullscreenElement) document.exitFullscreen();
  });

  let shown = "";
  const hasWords = (element) => [...element.childNodes].some(({ data }) => data?.trim());
  addEventListener("mousemove", (event) => {
    const element = event.composedPath()[0];
    if (!(element instanceof Element)) return;
    const wanted = getComputedStyle(element).cursor.split(",").pop().trim();
    const cursor = wanted !== "auto" ? wanted : hasWords(element) ? "text" : "default";
    if (cursor === shown) return;
    shown = cursor;
    say({ cursor });
  });
})();
