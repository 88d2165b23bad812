let adding = 0;

/** Whether something that the person has dropped is still on its way to its board or library. */
export const isAdding = () => adding > 0;

export async function untilAdded(work: () => Promise<void>): Promise<void> {
  adding++;
  await work().finally(() => adding--);
}
