/** Fits the page into the visible area, since the keyboard of an iPhone covers the page instead of shrinking it. */
export function fitToViewport() {
  const shown = window.visualViewport;
  if (!shown) return;
  const fit = () => {
    document.documentElement.style.setProperty("--height", `${Math.round(shown.height * shown.scale)}px`);
    if (shown.scale === 1) window.scrollTo(0, 0);
  };
  shown.addEventListener("resize", fit);
  fit();
}
