/** Each once, in their order. Models name pages that there can't be. */
export const distinctPages = (pages: readonly number[]): number[] =>
  [...new Set(pages)].filter((page) => Number.isFinite(page) && page > 0).sort((a, b) => a - b);
