import { fork } from "node:child_process";
import { type TrainingAnswer, unpackHistories } from "#libs/shared/answer_histories.ts";
import type { PageIpc } from "./page_ipc.ts";

/**
 * Finds the weights of the scheduler from somebody's own answers. It keeps a processor busy for up to a minute and runs native
 * code, so this program starts itself once more for it.
 */
const ARGUMENT = "train-fsrs";

/** More don't change the weights, and would take memory that others need. */
const MOST_ANSWERS = 250_000;

export const isTrainingProcess = (): boolean => process.argv[2] === ARGUMENT && process.send !== undefined;

export function registerFsrsTraining(ipc: PageIpc): void {
  ipc.handle("TRAIN_FSRS", (_sender, histories) => trainInOtherProcess(histories));
}

function trainInOtherProcess(histories: Uint8Array): Promise<number[]> {
  const child = fork(process.argv[1]!, [ARGUMENT], { serialization: "advanced" });
  return new Promise((resolve, reject) => {
    child.on("message", ({ error, weights }: TrainingResult) => {
      if (weights) resolve(weights);
      else reject(new Error(error));
      child.kill();
    });
    child.on("error", reject);
    child.on("exit", (code, signal) => reject(new Error(`The training ended early (${code ?? signal})`)));
    child.send(histories);
  });
}

interface TrainingResult {
  weights?: number[];
  error?: string;
}

/** The other process. Without answers it only tells whether it could train. */
export function trainForParent(): void {
  process.on("disconnect", () => process.exit());
  process.once("message", async (bytes: Uint8Array) => {
    const result: TrainingResult = await train(unpackHistories(bytes)).then(
      (weights) => ({ weights }),
      (error) => ({ error: String(error?.message ?? error) }),
    );
    process.send!(result);
  });
}

async function train(histories: TrainingAnswer[][]): Promise<number[]> {
  const { computeParameters, FSRSBindingItem, FSRSBindingReview } = await import("@open-spaced-repetition/binding");
  const items: InstanceType<typeof FSRSBindingItem>[] = [];
  const answers = histories.reduce((sum, history) => sum + history.length, 0);
  const step = Math.ceil(answers / MOST_ANSWERS);
  for (let index = 0; index < histories.length; index += step) {
    const reviews = histories[index]!.map(({ days, rating }) => new FSRSBindingReview(rating, days));
    // Each answer is asked for from those before it. What came again on the same day says nothing about forgetting.
    for (const [place, { deltaT }] of reviews.entries()) {
      if (deltaT > 0) items.push(new FSRSBindingItem(reviews.slice(0, place + 1)));
    }
  }
  return items.length > 0 ? computeParameters(items, { enableShortTerm: true }) : [];
}
