// How long work holds up the program, for tests with long or hostile input. Neither a busy nor a slow computer makes a
// difference: only what the processor did for this thread counts, in the time of an ordinary one.

const ORDINARY_MS = 30;

const processorTime = () => {
  const { user, system } = process.threadCpuUsage();
  return (user + system) / 1000;
};

const before = processorTime();
/a+b/.test('a'.repeat(8000));
const slowness = Math.max(1, (processorTime() - before) / ORDINARY_MS);

/** In milliseconds; only differences mean something. */
export const workedTime = () => processorTime() / slowness;
