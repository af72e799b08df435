import { getTinyGraphAsync, getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { RepetitionInteraction } from "#client/records/card_fields.ts";
import { historySinceLastReset } from "#client/records/card_rules.ts";
import { ONE_DAY_MS } from "#client/runtime/values/durations.ts";
import { TimeSlices } from "#client/runtime/waiting/time_slices.ts";
import { ipcTrainFsrs } from "#client/runtime/window/desktop_host.ts";
import { registerHeavyFunction } from "#client/storage/worker/heavy_functions.ts";
import { packHistories, type TrainingAnswer } from "#libs/shared/answer_histories.ts";
import { Cards } from "../card/card_collection.ts";
import { builtInFsrsWeights, scoreToFsrsRating } from "../scheduling/fsrs_engine.ts";
import { orderHistoryByDate, prepareGradedHistory } from "../scheduling/graded_history.ts";

/** With fewer, the weights say more about chance than about the user. */
const FEWEST_ANSWERS = 400;
const AT_ONCE = 1000;

/** Answers of a knowledge base, or of the cards of some documents, as `packHistories` writes them. In the heavy worker. */
export async function readTrainingHistories(owner: string, documentIds: readonly string[] | null): Promise<Uint8Array> {
  const cards = Cards(owner);
  const histories: TrainingAnswer[][] = [];
  const slices = new TimeSlices();
  const ids = documentIds ? await cardIdsOf(owner, documentIds) : await allCardIds(owner);
  for (let start = 0; start < ids.length; start += AT_ONCE) {
    for (const { history } of await cards.findManyAsync(ids.slice(start, start + AT_ONCE))) {
      const answers = trainingAnswersOf(history);
      if (answers.length > 1) histories.push(answers);
      await slices.pause();
    }
  }
  return packHistories(histories);
}

/** Days are counted as the engine counts them. */
export function trainingAnswersOf(history: readonly RepetitionInteraction[]): TrainingAnswer[] {
  const dayOf = (time: number) => Math.floor(time / ONE_DAY_MS);
  const answers = prepareGradedHistory(orderHistoryByDate(historySinceLastReset(history)));
  return answers.map(({ date, score }, index) => ({
    rating: scoreToFsrsRating(score)!,
    days: index === 0 ? 0 : dayOf(date) - dayOf(answers[index - 1]!.date),
  }));
}

async function cardIdsOf(owner: string, documentIds: readonly string[]): Promise<string[]> {
  const documents = await getZibCollection(owner).findManyAsync([...documentIds]);
  const ids = await Promise.all(documents.map((document) => document.allCardIdsInDeck({ onlyDueCards: false })));
  return [...new Set(ids.flat())];
}

/** Of a knowledge base, without loading any card. */
export async function allCardIds(owner: string): Promise<string[]> {
  const graph = await getTinyGraphAsync(owner);
  const ids = await graph.cardIdToNumberIdMapper.getPresentStringIdsAsync([...graph.cardsToList([])], "allCardIds");
  return ids.filter((id) => id !== undefined);
}

const readHistories = registerHeavyFunction<[owner: string, documentIds: readonly string[] | null], Uint8Array>(
  "readTrainingHistories",
  { mayRepeat: true },
);

/** Whether this computer has the program for it. */
export async function canOptimizeFSRS(): Promise<boolean> {
  return ipcTrainFsrs(new Uint8Array()).then(
    () => true,
    () => false,
  );
}

/** The weights that fit the user's own answers, in a window. Nothing when there are too few to tell. */
export async function optimizeFSRS(
  owner: string,
  documentIds: readonly string[] | null,
): Promise<number[] | undefined> {
  const histories = await readHistories(owner, documentIds);
  if (histories.byteLength / Uint32Array.BYTES_PER_ELEMENT < FEWEST_ANSWERS) return undefined;
  const weights = await ipcTrainFsrs(histories);
  return weights.length > 0 && !areBuiltIn(weights) ? weights : undefined;
}

/** What the optimiser answers when it has learnt nothing. */
function areBuiltIn(weights: readonly number[]): boolean {
  return builtInFsrsWeights.every((weight, index) => Math.abs(weight - weights[index]!) < 1e-4);
}
