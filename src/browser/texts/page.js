// Runs in an isolated world of each page and reports what the picture of the page doesn't show.
(() => {
  if (globalThis.isInstalled) return; // a page that reloads after a crash may get this script twice
  globalThis.isInstalled = true;

  const report = (message) => tavrelReport(JSON.stringify(message));

  for (const kind of ["copy", "cut"])
    addEventListener(kind, ({ clipboardData }) => {
      const field = document.activeElement;
      if (field?.type === "password") return;
      const chosen = field?.value?.slice(field.selectionStart ?? 0, field.selectionEnd ?? 0);
      const text = chosen || String(getSelection());
      setTimeout(() => report({ copied: clipboardData.getData("text/plain") || text }));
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
    const declared = getComputedStyle(element).cursor.split(",").pop().trim();
    const cursor = declared !== "auto" ? declared : hasWords(element) ? "text" : "default";
    if (cursor === shown) return;
    shown = cursor;
    report({ cursor });
  });
})();
