/**
 * Where the keyboard goes on after something that took a moment. Whoever has gone elsewhere meanwhile stays there:
 * their next key would be taken by what they don't look at.
 */
export function goOnAt(next: HTMLElement | null | undefined, from: Element | null, options?: FocusOptions) {
  const at = document.activeElement;
  if (at === document.body || from?.contains(at)) next?.focus(options);
}
