/** Prints a figure, and behind it the limits that it misses. */
export function print(figure: string, ...misses: (string | false)[]): void {
  const missed = misses.filter((miss) => miss !== false);
  console.log(missed.length > 0 ? `${figure}  SHOULD ${missed.join(' AND ')}` : figure);
}

/** What that share of the times does not exceed: 1 tells the worst. */
export function percentile(times: readonly number[], share: number): number {
  const sorted = times.toSorted((one, other) => one - other);
  return sorted[Math.min(Math.floor(sorted.length * share), sorted.length - 1)] ?? Number.NaN;
}
