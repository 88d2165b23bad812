/** Returns a function that runs asynchronous work one after the other. A failure doesn't stop the work behind it. */
export function createQueue() {
  let last: Promise<unknown> = Promise.resolve();
  return <Value>(work: () => Promise<Value>): Promise<Value> => {
    const next = last.then(work);
    last = next.catch(() => undefined);
    return next;
  };
}
