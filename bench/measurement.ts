import type { BenchRun } from "./bench_run.ts";

/** Less is better in every unit. */
export interface Result {
  what: string;
  unit: "ms" | "MB" | "kB" | "%" | "cards" | "answers";
  ours: number;
  /** The same work done by the least that could do it, in the same run. */
  baseline?: number;
  /** The most that `ours` may be. Without one the row is there for orientation. */
  budget?: number;
}

export type Measurement = (run: BenchRun) => Promise<Result[]>;

/** In milliseconds. */
export async function timeOf(act: () => unknown): Promise<number> {
  const startedAt = performance.now();
  await act();
  return performance.now() - startedAt;
}

/** The value that 95 of 100 don't exceed. */
export function percentile95(values: readonly number[]): number {
  return quantile(values, 0.95);
}

export function median(values: readonly number[]): number {
  return quantile(values, 0.5);
}

function quantile(values: readonly number[], share: number): number {
  if (values.length === 0) throw new Error("Nothing was measured");
  return values.toSorted((a, b) => a - b)[Math.ceil(share * values.length) - 1]!;
}
