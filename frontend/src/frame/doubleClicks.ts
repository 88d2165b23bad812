/**
 * Ignores the second click of a double click if another element has taken the place of the first one, since many users
 * double-click everything. Returns a function that stops this.
 */
export function ignoreStrayDoubleClicks(): () => void {
  let before: Element | null = null;
  const handleClick = (event: MouseEvent) => {
    if (event.detail === 0) return; // from the keyboard, or forwarded by a label
    const pressed = (event.target as Element).closest("button, a, label, summary, [role]");
    if (event.detail === 2 && pressed !== before) {
      event.preventDefault();
      event.stopPropagation();
    } else before = pressed;
  };
  document.addEventListener("click", handleClick, true);
  return () => document.removeEventListener("click", handleClick, true);
}
