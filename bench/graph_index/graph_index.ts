/*
 * Fills a graph index with generated notes and times questions to it, then times loading its
 * snapshot. The questions come first, because the snapshot is written from the graph they leave
 * behind. Questions are held to a fixed number of milliseconds, loading to a multiple of a plain
 * copy of the same bytes.
 */
import { provideCards } from "#client/cards/provide_cards.ts";
import type { CardDocument } from "#client/records/card_fields.ts";
import type { StoredDocument } from "#client/records/document_fields.ts";
import type { ZibDocument } from "#client/records/zib_fields.ts";
import { createInMemorySettingsStores } from "#client/storage/documents/in_memory_knowledge_base.ts";
import { account } from "#client/storage/needs.ts";
import { readSnapshot, writeSnapshot } from "#client/storage/tinygraph/core/snapshot.ts";
import type { RulesOfToday } from "#client/storage/tinygraph/queries/queue.ts";
import { BlobStreamReader } from "#client/storage/tinygraph/snapshots/blob_reader.ts";
import { TinyGraph } from "#client/storage/tinygraph/tiny_graph.ts";
import { getZibOutgoingLinkedIds } from "#client/storage/tinygraph/zib_document.ts";
import { provide } from "#libs/shared/service.ts";
import type { BenchRun } from "../bench_run.ts";
import { Notebook } from "../generate/notes.ts";
import { Random } from "../generate/random.ts";
import { median, type Result, timeOf } from "../measurement.ts";

const OWNER = "a/bench";
const DAY_MS = 86_400_000;
const TIMES = 9;
const QUESTION_MS = 50;
/** Against reading and copying the same bytes. */
const LOADING_FACTOR = 1.5;

/** The graph index alone, without an application around it. */
export async function measureGraphIndex(run: BenchRun): Promise<Result[]> {
  run.say(`the graph index of ${run.notes} notes`);
  const name = `graph of ${run.notes.toLocaleString("en")} notes`;
  // The questions read settings, and there is no database here.
  createInMemorySettingsStores(OWNER);
  const restoreAccount = provide(account, { userId: () => OWNER });
  // The account is put back even when a question fails.
  const { snapshot, results } = await measureQuestions(run, name).finally(restoreAccount);
  // The notes are gone by now, as they are when the application starts.
  const copies: number[] = [];
  const loads: number[] = [];
  for (let i = 0; i < TIMES; i++) {
    // Copying and loading take turns, so that a slow spell of the machine weighs on both medians.
    copies.push(await timeOf(() => copy(snapshot)));
    loads.push(await timeOf(() => readSnapshot(new BlobStreamReader(snapshot))));
  }
  const [copying, loading] = [median(copies), median(loads)];
  // A copy of 40 ms allows 60 ms for loading.
  const budget = LOADING_FACTOR * copying;
  return [{ what: `${name}: loading`, unit: "ms", ours: loading, baseline: copying, budget }, ...results];
}

async function measureQuestions(run: BenchRun, name: string): Promise<{ snapshot: Blob; results: Result[] }> {
  provideCards();
  const notes = new GraphOfNotes();
  // The number of notes is the seed, so runs of one size get the same texts and structure. Ending
  // a day ago keeps the notes' times in the past.
  for (const { zib, cards } of new Notebook(new Random(run.notes), "bench", run.notes, Date.now() - DAY_MS).write())
    notes.add(zib, cards);
  const { graph } = notes;
  // The first note with parent number 0 and more than 100 descendants. With none this is -1, which
  // has no id for `addLine` to use, so the run must be large enough to hold one.
  const deck = graph.graph.forest.parent.findIndex((parent, zib) => parent === 0 && graph.numDescendants(zib) > 100);
  const rules: RulesOfToday = {
    exams: [{ zib: deck, part: "open" }],
    limits: { fresh: 30, stale: 30 },
    hidesPrivate: true,
  };
  const questions: Record<string, () => unknown> = {
    "how many cards are due": () => graph.cardsOfToday(rules),
    "the counts of a deck": () => graph.computeActiveDueAndMasteryCountsForDeck(deck),
    "the documents of the sidebar": () => graph.getDocumentSidebarData(),
  };
  const results: Result[] = [];
  for (const [question, ask] of Object.entries(questions)) {
    const afterCard = await medianTime(ask, () => notes.answerCard());
    // Each timing adds a line for good: after three questions of nine timings, the deck and the
    // snapshot hold 27 more.
    const afterLine = await medianTime(ask, () => notes.addLine(deck));
    results.push(
      { what: `${name}: ${question}, after an answer`, unit: "ms", ours: afterCard, budget: QUESTION_MS },
      { what: `${name}: ${question}, after a new line`, unit: "ms", ours: afterLine, budget: QUESTION_MS },
    );
  }
  return { snapshot: new Blob(writeSnapshot(graph.graph, 1)), results };
}

/**
 * Does what a database would otherwise do for the index: hands out numbers for ids and makes room
 * before anything is stored under them.
 */
class GraphOfNotes {
  readonly graph = new TinyGraph("bench", false);
  private lastCard?: CardDocument;

  constructor() {
    this.graph.hasLoaded.set(true);
  }

  add(zib: ZibDocument, cards: readonly CardDocument[]): void {
    // Linked notes may not have been added yet. Each gets its number now, and `numberOf` finds the
    // same one when the note itself arrives.
    for (const id of getZibOutgoingLinkedIds(zib)) this.numberOf(id);
    this.graph.upsertZib({ ...zib, x: this.numberOf(zib._id) } as StoredDocument);
    for (const card of cards) {
      const x = this.graph.graph.cards.ids.last + 1;
      this.graph.ensureCapacityUpToCardNumberId(x);
      this.lastCard = { ...card, x };
      this.graph.upsertCard(this.lastCard as StoredDocument);
    }
  }

  addLine(parent: number): void {
    const parentId = this.graph.zibIdToNumberIdMapper.getStringIdFromCache(parent)!;
    // The id is made before `add` takes a new number, so it carries the last number in use and
    // differs from one line to the next.
    this.add({ _id: `line ${this.graph.graph.zibs.last}`, parent: parentId, key: ["line"], f: "a0" }, []);
  }

  /**
   * Puts the last card in again under its old number, so the number of cards stays the same. At
   * least one card must have been added.
   */
  answerCard(): void {
    this.graph.upsertCard(this.lastCard as StoredDocument);
  }

  private numberOf(id: string): number {
    const ids = this.graph.zibIdToNumberIdMapper;
    const known = ids.getNumberIdFromCache(id);
    if (known !== undefined) return known;
    const x = this.graph.graph.zibs.last + 1;
    this.graph.ensureCapacityUpToZibNumberId(x);
    // The id counts as missing until its note is added. Room for the number has to be there first,
    // and the mapping stored last lets the next call return early.
    this.graph.setZibNodeIdLoadStatus(id, x, "Missing");
    ids.storeIdInMemoryCache(id, x, "bench");
    return x;
  }
}

async function medianTime(act: () => unknown, prepare: () => void): Promise<number> {
  const times: number[] = [];
  for (let i = 0; i < TIMES; i++) {
    // Runs before each timing and outside it: the question always meets a changed graph, but the
    // change itself isn't counted.
    prepare();
    times.push(await timeOf(act));
  }
  return median(times);
}

/**
 * The baseline for loading: streams the blob into one array of its full size, with `place` marking
 * where the next chunk goes.
 */
async function copy(blob: Blob): Promise<void> {
  const bytes = new Uint8Array(blob.size);
  let place = 0;
  for await (const chunk of blob.stream()) {
    bytes.set(chunk, place);
    place += chunk.length;
  }
}
