/** Answers to cards as numbers alone, for training a scheduler: no text of a note leaves the pages. */
export interface TrainingAnswer {
  /** From 1, forgotten, to 4, easy. */
  rating: number;
  /** Whole days since the answer before; 0 for the first. */
  days: number;
}

const FIRST = 8;
const DAYS_SHIFT = 4;

/** One number for each answer, card after card. */
export function packHistories(histories: readonly (readonly TrainingAnswer[])[]): Uint8Array {
  const numbers = histories.flatMap((answers) =>
    answers.map(({ days, rating }, index) => (days << DAYS_SHIFT) | (index === 0 ? FIRST : 0) | rating),
  );
  return new Uint8Array(Uint32Array.from(numbers).buffer);
}

export function unpackHistories(bytes: Uint8Array): TrainingAnswer[][] {
  const histories: TrainingAnswer[][] = [];
  for (const number of new Uint32Array(bytes.slice().buffer)) {
    if (number & FIRST) histories.push([]);
    histories.at(-1)?.push({ rating: number & (FIRST - 1), days: number >>> DAYS_SHIFT });
  }
  return histories;
}
