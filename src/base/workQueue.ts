// Lets pieces of work that would disturb each other run one after the other.

export type OneAtATime = <T>(work: () => Promise<T>) => Promise<T>;

/** Work begins once all that was given before has ended, well or not. */
export function workQueue(): OneAtATime {
  let last: Promise<unknown> = Promise.resolve();
  return (work) => {
    const run = last.then(work);
    last = run.catch(() => {}); // its caller hears of it
    return run;
  };
}
