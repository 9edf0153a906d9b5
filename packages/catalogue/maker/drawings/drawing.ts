/**
 * A stand-in picture of a kind of item: paths on a field of 96 by 72, in the tones of one finish.
 * Every part but `lines` is filled.
 */
export interface Drawing {
  solid: string;
  soft?: string;
  faint?: string;
  /** Cut into the shape, such as the serrations of a slide. */
  dark?: string;
  lines?: string;
}

export function circle(x: number, y: number, radius: number): string {
  const across = radius * 2;
  return `M${x - radius} ${y}a${radius} ${radius} 0 1 0 ${across} 0a${radius} ${radius} 0 1 0-${across} 0z`;
}

/** A disc with a hole: its inner edge runs the other way around. */
export function ring(x: number, y: number, radius: number, hole: number): string {
  const across = hole * 2;
  return `${circle(x, y, radius)}M${x - hole} ${y}a${hole} ${hole} 0 1 1 ${across} 0a${hole} ${hole} 0 1 1-${across} 0z`;
}

export function box(x: number, y: number, width: number, height: number, corner = 0): string {
  if (corner === 0) return `M${x} ${y}h${width}v${height}h-${width}z`;
  const [inner, tall] = [width - 2 * corner, height - 2 * corner];
  const turn = `a${corner} ${corner} 0 0 1`;
  return (
    `M${x + corner} ${y}h${inner}${turn} ${corner} ${corner}v${tall}${turn}-${corner} ${corner}` +
    `h-${inner}${turn}-${corner}-${corner}v-${tall}${turn} ${corner}-${corner}z`
  );
}
