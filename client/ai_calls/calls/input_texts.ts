const LONGEST_INPUT = 59_999;
const MOST_CUTS = 8;
/** Tokens are not spread evenly over a text. */
const CAUTION = 0.95;

export function capAiInputText(text: string): string {
  return text.slice(0, LONGEST_INPUT);
}

/** Cuts the end off until the text fits. After a few cuts it answers what it has, which may still be too long. */
export function shrinkTextToTokenBudget(text: string, budget: number, countTokens: (text: string) => number): string {
  let shrunk = text;
  for (let cut = 0; cut < MOST_CUTS; cut++) {
    const count = countTokens(shrunk);
    if (count <= budget) break;
    shrunk = shrunk.slice(0, Math.floor((shrunk.length * budget * CAUTION) / count));
  }
  return shrunk;
}

/** A part of an outline, with the headings above it, and how many questions to ask about it. */
export interface QuestionBatch {
  outline: string;
  questionCount: number;
}

const MOST_BATCHES = 8;
const LARGEST_START = 6;

/** The first batches are small, so that the first question is soon there. */
export function splitOutlineIntoQuestionBatches(outline: string, questionCount: number): QuestionBatch[] {
  const lines = outline.split("\n").filter((line) => line.trim());
  const isBullet = (line: string) => /^\s*-\s/.test(line);
  const bullets = lines.filter(isBullet).length;
  const sizes = sizesOfBatches(questionCount, Math.max(1, Math.min(MOST_BATCHES, bullets)));
  const starts = firstBullets(sizes, bullets, questionCount);

  const batches: string[][] = [[]];
  let headings: string[] = [];
  let bullet = 0;
  for (const line of lines) {
    if (isBullet(line)) {
      if (bullet > 0 && bullet === starts[batches.length]) batches.push([...headings]);
      bullet++;
    } else {
      const level = levelOf(line);
      headings = [...headings.filter((heading) => levelOf(heading) < level), line];
    }
    batches.at(-1)!.push(line);
  }
  return batches.map((batch, n) => ({ outline: batch.join("\n"), questionCount: sizes[n] ?? 0 }));
}

const levelOf = (heading: string) => /^\s*(#+)/.exec(heading)?.[1].length ?? 1;

function sizesOfBatches(questionCount: number, mostBatches: number): number[] {
  const sizes: number[] = [];
  let left = questionCount;
  while (left > 0 && sizes.length < mostBatches) {
    const size = Math.min(sizes.length + 1, LARGEST_START, left);
    sizes.push(size);
    left -= size;
  }
  // The first one stays small.
  for (let n = sizes.length - 1; left > 0; left--) {
    sizes[n]++;
    n = n <= 1 ? sizes.length - 1 : n - 1;
  }
  return sizes;
}

/** With which bullet each batch begins. Each has one at least. */
function firstBullets(sizes: number[], bullets: number, questionCount: number): number[] {
  const starts = [0];
  let questionsBefore = 0;
  for (let n = 1; n < sizes.length; n++) {
    questionsBefore += sizes[n - 1];
    const inProportion = Math.round((questionsBefore / questionCount) * bullets);
    starts.push(Math.min(bullets - (sizes.length - n), Math.max(starts[n - 1] + 1, inProportion)));
  }
  return starts;
}

/** How fast the questions of a batch are made: somebody waits for the first ones. */
export function getAiSpeedMode(batch: number, batches: number): "fast" | "default" {
  return batch < Math.min(2, batches - 1) ? "fast" : "default";
}
