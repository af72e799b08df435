import { getTinyGraphAsync } from "#client/model/zib/zib_lookup.ts";
import type { TinyGraph } from "#client/storage/tinygraph/tiny_graph.ts";

/** A deck with those of its group that lie below it. */
export interface HomeDeck {
  zibId: string;
  all: number;
  due: number;
  rows: HomeDeck[];
}

export interface HomeDecks {
  exams: HomeDeck[];
  active: HomeDeck[];
  maintaining: HomeDeck[];
  /** Only named: nothing of them is asked for. */
  paused: string[];
  /** Documents with cards that belong to no deck. There may be thousands. */
  others: string[];
  numOthers: number;
}

const MOST_OTHERS = 20;

type GraphRow = Awaited<ReturnType<TinyGraph["getFlashcardHomeData"]>>["groupedDecks"]["active"][number];

/** Runs in the heavy worker. Those with the most due cards first. */
export async function readHomeDecks(knowledgeBaseId: string): Promise<HomeDecks> {
  const graph = await getTinyGraphAsync(knowledgeBaseId);
  const { active, maintainance, noPriority, paused, upcomingExam } = (await graph.getFlashcardHomeData(0)).groupedDecks;
  const counted = (rows: readonly GraphRow[]): HomeDeck[] =>
    rows
      .map((row) => {
        const { activeCardsCount: all, dueCardsCount: due } = graph.computeActiveDueAndMasteryCountsForDeck(row.zib);
        return { zibId: row.zib_id, all, due, rows: counted(row.rows) };
      })
      .sort((one, other) => other.due - one.due);
  return {
    exams: counted(upcomingExam),
    active: counted(active),
    maintaining: counted(maintainance),
    paused: paused.map((row) => row.zib_id),
    others: noPriority.slice(0, MOST_OTHERS).map((row) => row.zib_id),
    numOthers: noPriority.length,
  };
}

/** Each deck, followed by those below it. */
export function flattenAllRowsInTree(rows: readonly HomeDeck[]): HomeDeck[] {
  return rows.flatMap((row) => [row, ...flattenAllRowsInTree(row.rows)]);
}
