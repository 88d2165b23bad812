/**
 * Many people press everything twice. The second press is meant for what they saw at the first: what has taken its place
 * meanwhile does not hear it. Returns what ends it.
 */
export function followPresses(): () => void {
  let before: Element | null = null;
  const hear = (event: MouseEvent) => {
    if (event.detail === 0) return; // the keyboard, or a label that passes the press on
    const pressed = (event.target as Element).closest("button, a, label, summary, [role]");
    if (event.detail === 2 && pressed !== before) {
      event.preventDefault();
      event.stopPropagation();
    } else before = pressed;
  };
  document.addEventListener("click", hear, true);
  return () => document.removeEventListener("click", hear, true);
}
