/** What was decided about a batch of pictures: probabilities from 0 to 1 by name. */
export type ScreenshotAnswers = Readonly<Record<string, { noul?: number } | undefined>>;

const BATCH = 16;
/** Batches share a picture, so that its figure can go on from one to the next. */
const STEP = BATCH - 1;
const MOST_SHOWN = 2;

/** Places of the pictures worth showing, the best first. Of several that show one figure only the best. */
export async function selectUsefulScreenshots({
  count,
  runDecision,
}: {
  count: number;
  /** Nothing when it has failed. */
  runDecision(positions: readonly number[]): Promise<ScreenshotAnswers | undefined>;
}): Promise<number[]> {
  const all = Array.from({ length: count }, (_, i) => i);
  const batches = all.filter((i) => i % STEP === 0 && (i === 0 || i + 1 < count)).map((i) => all.slice(i, i + BATCH));
  const answers = await Promise.all(batches.map(runDecision));
  if (answers.includes(undefined)) return all.slice(0, MOST_SHOWN);
  const useful = all.map(() => 0);
  const continues = all.map(() => false);
  for (const [n, batch] of batches.entries()) {
    for (const [i, position] of batch.entries()) {
      if (n === 0 || i > 0) useful[position] = answers[n]?.[`useful_${i}`]?.noul ?? 0;
      if (i < batch.length - 1) continues[position] = (answers[n]?.[`same_figure_${i}`]?.noul ?? 0) >= 0.5;
    }
  }
  const best: number[] = [];
  for (const position of all) {
    const isNewFigure = position === 0 || !continues[position - 1];
    if (isNewFigure) best.push(position);
    else if (useful[position] >= useful[best.at(-1)!]) best[best.length - 1] = position;
  }
  return best
    .filter((position) => useful[position] >= 0.5)
    .sort((a, b) => useful[b] - useful[a])
    .slice(0, MOST_SHOWN);
}
