// Runs beside each page, where its own scripts cannot see it, and tells what a picture of the page does not show.
(() => {
  if (globalThis.isHeard) return; // a page that comes after a crash may get this twice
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

  // The browser's own menu would open where nobody sees it.
  addEventListener("contextmenu", (event) => event.preventDefault());

  // As any browser does.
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
