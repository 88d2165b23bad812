/** Moves the focus to the text field of the open chat. */
export const focusMessageField = () =>
  document.querySelector<HTMLElement>("main [data-conversation] ~ footer textarea")?.focus();
