const RUNS = 9;

/** How long the work took, run by run, the shortest first. `prepare` is not part of it. */
export function milliseconds(work: () => unknown, prepare: () => void = () => {}): number[] {
  return Array.from({ length: RUNS }, () => {
    prepare();
    const start = performance.now();
    work();
    return performance.now() - start;
  }).sort((a, b) => a - b);
}

const median = (times: number[]) => times[times.length >> 1] ?? 0;

/** One line for one read: its median, its worst run, and how it stands to the barest SQL. */
export function print(what: string, ours: number[], barest?: number[]): void {
  const time = (ms: number) => `${ms.toFixed(1).padStart(7)} ms`;
  const ratio = barest ? `${(median(ours) / median(barest)).toFixed(2)} times the barest SQL` : '';
  console.log(
    `${what.padEnd(36)} ${time(median(ours))}, at worst ${time(ours.at(-1) ?? 0)}   ${ratio}`.trimEnd(),
  );
}
