let adding = 0;

/** Whether dropped content is still being added to a board or the library. */
export const hasPendingAdditions = () => adding > 0;

export async function trackAddition(work: () => Promise<void>): Promise<void> {
  adding++;
  await work().finally(() => adding--);
}
