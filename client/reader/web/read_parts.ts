/** Of an article, from top to bottom. */
const PARTS = 200;
/** Who passes by has not read it. */
const READ_AFTER_SECONDS = 3;

export type ReadRange = readonly [from: number, to: number];

/** Which parts of a text stood on screen for long enough to be read. */
export class ReadParts {
  private readonly seconds = new Uint8Array(PARTS);

  /** Ranges as they are stored: from 0 to 1. Anything else counts as nothing. */
  constructor(stored: string | undefined) {
    for (const [from, to] of rangesFrom(stored)) this.seconds.fill(READ_AFTER_SECONDS, indexOf(from), indexOf(to));
  }

  /** For a second, this was seen. Answers whether more is read now. */
  see(from: number, to: number): boolean {
    let isNew = false;
    for (let i = indexOf(from); i < indexOf(to); i++) {
      if (this.seconds[i]! >= READ_AFTER_SECONDS) continue;
      this.seconds[i]!++;
      isNew ||= this.seconds[i] === READ_AFTER_SECONDS;
    }
    return isNew;
  }

  get ranges(): ReadRange[] {
    const ranges: [number, number][] = [];
    for (const [i, seconds] of this.seconds.entries()) {
      if (seconds < READ_AFTER_SECONDS) continue;
      const last = ranges.at(-1);
      if (last?.[1] === i / PARTS) last[1] = (i + 1) / PARTS;
      else ranges.push([i / PARTS, (i + 1) / PARTS]);
    }
    return ranges;
  }

  get percentage(): number {
    return Math.round((100 * this.seconds.filter((seconds) => seconds >= READ_AFTER_SECONDS).length) / PARTS);
  }
}

const indexOf = (place: number) => Math.round(Math.min(1, Math.max(0, place)) * PARTS);

function rangesFrom(stored: string | undefined): ReadRange[] {
  try {
    const ranges: unknown = JSON.parse(stored || "[]");
    const isRange = (each: unknown): each is ReadRange => Array.isArray(each) && each.every(Number.isFinite);
    return Array.isArray(ranges) ? ranges.filter(isRange) : [];
  } catch {
    return [];
  }
}
