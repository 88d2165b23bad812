/** Gives the keyboard back to the open chat's own field. */
export const writeOn = () => document.querySelector<HTMLElement>("main [data-conversation] ~ footer textarea")?.focus();
