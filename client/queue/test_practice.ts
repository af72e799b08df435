/*
 * Sets up queue tests over a real server and reads back what practice did. The hooks start a
 * server before each test, and `openPractice` opens a model on it and returns functions that write
 * notes and open queues. Cards taken from a queue are then graded and inspected with the helpers
 * at the end. The server and the list of open queues are shared by the module, so practice must be
 * opened inside a test, once the hook has run.
 */
import { afterEach, beforeEach, expect } from "vitest";
import { closeModels, openModel } from "#client/model/test_model.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import type { Grade } from "#client/records/repetition_scores.ts";
import type { RichText } from "#client/records/rich_text.ts";
import { TestServer } from "#libs/sqlite_server/test_server.ts";
import type { ListCard } from "./practice/card/list_card.ts";
import type { SetCard } from "./practice/card/set_card.ts";
import type { SpacedRepetitionBase } from "./practice/card/spaced_repetition_base.ts";
import type { QueueProps } from "./practice/controller/queue_props.ts";

const { MultiLineCard } = BuiltInPowerupCode;

let server: TestServer;
/**
 * Each opened queue adds its own closing function, so tests need not close anything.
 */
let closeQueues: (() => void)[] = [];

/** To be called once in a file, for all of its tests. */
export function withDatabaseForEachTest(): void {
  beforeEach(async () => {
    server = await TestServer.start();
  });
  afterEach(async () => {
    // Taken down in the reverse order of opening: queues, then models, then the server beneath
    // them.
    for (const close of closeQueues) close();
    closeQueues = [];
    await closeModels();
    await server.stop();
  });
}

/** Practice over a real database. */
export async function openPractice() {
  const model = await openModel(server);
  // Loaded here and not at the top, so that this file does not itself run their code before the
  // model is open.
  const { provideCards } = await import("#client/cards/provide_cards.ts");
  provideCards();
  const { setCurrentKnowledgeBaseId } = await import("#client/storage/ids/current_knowledge_base.ts");
  // The same id is used for writing notes and as the default of `open`; they have to agree.
  setCurrentKnowledgeBaseId("userA");
  const { createChildZib } = await import("#client/model/zib/new_zib.ts");
  const { openStoredQueue } = await import("./practice/controller/stored_queue.ts");
  const { createQueueCard } = await import("./practice/card/create_queue_card.ts");
  const { isCardItem } = await import("./queue_items.ts");

  // An empty value is left out like a missing one. `more` is spread last, so it can replace key
  // and value.
  const write = (key: string | RichText, value?: string, more = {}) =>
    model.createZib("userA", { key: typeof key === "string" ? [key] : key, ...(value && { value: [value] }), ...more });
  // Each line becomes a multi-line card item and gets the extra powerups. The result holds all
  // children of the note, also those it had before.
  const addLines = async (zib: ZibObject, texts: string[], ...powerups: string[]) => {
    for (const [i, text] of texts.entries()) {
      const line = await createChildZib(zib, { key: [text] }, i);
      for (const code of [MultiLineCard, ...powerups]) await line.addPowerupByCode(code);
    }
    return zib.childrenZibAsync();
  };
  const writeDeck = async (...questions: string[]) => {
    const deck = await write("Deck");
    for (const [i, key] of questions.entries()) await createChildZib(deck, { key: [key], value: ["back"] }, i);
    return deck;
  };
  const open = (given: Partial<QueueProps> = {}) => {
    const props = { knowledgeBaseId: "userA", ...given };
    const { close, queue } = openStoredQueue(props);
    closeQueues.push(close);
    // The type parameter is a mere cast: the caller has to know which kind of card comes.
    const next = async <Card extends SpacedRepetitionBase>() => {
      // Only "Loading" is waited for. A queue without a current card passes at once, and `next`
      // then gives undefined.
      await expect.poll(() => queue.currentCard?.QueueType, { timeout: 20_000 }).not.toBe("Loading");
      const item = queue.currentCard;
      return (isCardItem(item) ? createQueueCard({ item, props, queue }) : undefined) as Card;
    };
    return { close, next, queue };
  };
  return { ...model, addLines, createChildZib, open, write, writeDeck };
}

/**
 * Reveals before each grade, so several scores can go through one card that asks repeatedly.
 * Nothing is awaited between them.
 */
export function answer(card: SpacedRepetitionBase, ...scores: Grade[]): void {
  for (const score of scores) {
    card.handleRevealAnswer();
    card.answerCard(score);
  }
}

/**
 * A plain repetition gives its score; one with lines gives the score, the scores of the lines and
 * whether all were asked in full.
 */
export const answersTo = ({ item }: SpacedRepetitionBase) =>
  item.card.history.map(({ isFullMultiLineRep, score, subCardScores }) =>
    subCardScores ? [score, subCardScores.map((line) => line.score), isFullMultiLineRep] : score,
  );
export const questionOf = (card: SpacedRepetitionBase) => card.item.q.getKeyAsString();
export const statesOf = (card: ListCard | SetCard) => card.askedLines.map((line) => card.stateOf(line)).join(" ");
