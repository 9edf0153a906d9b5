/** From low to high, in the units of the data. */
export type Interval = readonly [low: number, high: number];

/** Binary fractions miss a decimal border by far less than this. */
const SLACK = 1e-9;

/** The next step at or above `raw` that people count in: 1, 2, 2.5 or 5 times a power of ten. */
export function niceStep(raw: number): number {
  if (!(raw > 0) || !Number.isFinite(raw)) return 1;
  const power = 10 ** Math.floor(Math.log10(raw));
  const multiple = [1, 2, 2.5, 5].find((nice) => raw / power <= nice + SLACK) ?? 10;
  return Number((power * multiple).toPrecision(6));
}

function steps(start: number, limit: number, step: number): number[] {
  const decimals = Math.max(0, 2 - Math.floor(Math.log10(step)));
  const count = Math.floor((limit - start) / step) + 1;
  return Array.from({ length: count }, (_, index) =>
    Number((start + index * step).toFixed(decimals)),
  );
}

interface Scale {
  ticks: number[];
  min: number;
  max: number;
}

/** A linear axis, widened to whole steps. */
export function niceScale(least: number, greatest: number, count = 4): Scale {
  if (!Number.isFinite(least) || !Number.isFinite(greatest)) return { ticks: [], min: 0, max: 1 };
  const margin = least === greatest ? Math.abs(least) * 0.05 || 1 : 0;
  const step = niceStep((greatest - least + 2 * margin) / Math.max(1, count));
  const min = Math.floor((least - margin) / step) * step;
  const max = Math.ceil((greatest + margin) / step) * step;
  return { ticks: steps(min, max + step / 2, step), min, max };
}

/** Ticks inside a range that is not widened for them. */
export function linearTicks(min: number, max: number, count = 5): number[] {
  if (!(max > min)) return [min];
  const step = niceStep((max - min) / Math.max(1, count));
  return steps(Math.ceil(min / step - SLACK) * step, max + step * SLACK, step);
}

export function logTicks(min: number, max: number, count = 5): number[] {
  if (!(min > 0) || !(max > min)) return [min];
  const exponents = steps(Math.floor(Math.log10(min)), Math.ceil(Math.log10(max)), 1);
  const ticksAt = (multiples: number[]) =>
    exponents
      .flatMap((exponent) => multiples.map((by) => Number((by * 10 ** exponent).toPrecision(6))))
      .filter((tick) => tick >= min * (1 - SLACK) && tick <= max * (1 + SLACK));
  const ticks =
    [ticksAt([1, 2, 5]), ticksAt([1, 3])].find(({ length }) => length <= count + 2) ?? ticksAt([1]);
  return ticks.length < 2 ? linearTicks(min, max, count) : ticks;
}

/**
 * Money is written in whole cents, and in some currencies in whole units, so on the axis of a cheap
 * item several ticks would read the same. Of those, only the ones that stand at a whole step are kept.
 */
export function withoutSplitSteps(ticks: number[], step: number): number[] {
  const stepsAt = (tick: number) => Math.round(tick / step);
  const whole = ticks.filter((tick) => Math.abs(tick / step - stepsAt(tick)) < SLACK);
  const repeats = new Set(ticks.map(stepsAt)).size < ticks.length;
  return repeats && whole.length > 0 ? whole : ticks;
}

/** As many decimals as it takes to name each tick: with two, 0.075 would read as a wear's border. */
export function floatDigits([first = 0, second = first]: readonly number[]): number {
  const step = second - first;
  return [2, 3, 4, 5].find((digits) => Math.abs(Number(step.toFixed(digits)) - step) < SLACK) ?? 6;
}

/** The least and the greatest, of more values than a call can be spread over. */
export function boundsOf(values: readonly number[]): Interval {
  let low = Number.POSITIVE_INFINITY;
  let high = Number.NEGATIVE_INFINITY;
  for (const value of values) {
    if (value < low) low = value;
    if (value > high) high = value;
  }
  return [low, high];
}

export function fitsAxis(price: number | null, log: boolean): price is number {
  return price !== null && Number.isFinite(price) && (!log || price > 0);
}

/** A linear price axis always starts at 0. */
export function priceExtent(values: readonly number[], log: boolean): Interval {
  const prices = values.filter((price) => fitsAxis(price, log));
  if (prices.length === 0) return log ? [1, 10] : [0, 1];
  const [low, high] = boundsOf(prices);
  if (low === high) return log ? [low / 2, low * 2] : [0, low * 1.1 || 1];
  return [log ? low : 0, high];
}
