import { sleep } from "#client/runtime/waiting/sleep.ts";
import { getKeyValueStoreValue } from "#client/storage/local_store/key_value_store.ts";
import type { SqlClient } from "#client/storage/local_store/sql_client.ts";
import { runRepeatableTransaction } from "#client/storage/local_store/transaction.ts";
import { isDocument } from "#client/storage/tinygraph/queries/kind_tests.ts";
import type { TinyGraph } from "#client/storage/tinygraph/tiny_graph.ts";
import type { IndexWriter } from "./index_writer.ts";
import { mergingFrom, SEEDED, SEEDED_UP_TO, settingOfFlag } from "./search_tables.ts";

export interface Pace {
  size: number;
  pauseMs: number;
}

interface SeederParts {
  db: SqlClient;
  graph: TinyGraph;
  writer: IndexWriter;
}

interface Batch {
  numbers: readonly number[];
  /** With it, all notes up to this number have had their turn. */
  upTo: number;
}

/**
 * Fills an empty index: the documents first, which people look for by name, and then all notes in the order of their numbers.
 * How far it has come is written with each batch, so that it goes on there after a kill.
 */
export class IndexSeeder {
  private documents: readonly number[];

  private constructor(
    private readonly parts: SeederParts,
    private upTo: number,
  ) {
    this.documents = parts.graph.graph.zibsOfKind(isDocument).filter((number) => number > upTo);
  }

  static async open(parts: SeederParts): Promise<IndexSeeder> {
    // Every word is written anew with each merge: as few of them as possible.
    await runRepeatableTransaction(parts.db, [mergingFrom(16)]);
    return new IndexSeeder(parts, Number(await getKeyValueStoreValue(parts.graph.knowledgeBaseId, SEEDED_UP_TO)));
  }

  get progress(): number {
    return Math.min(this.upTo / Math.max(this.last, 1), 1);
  }

  /**
   * Goes on for as long as `nextPace` answers one, and tells whether all notes are in the index. The rows of a batch are made
   * while the database writes the one before. After a failure the seeder is of no more use.
   */
  async run(nextPace: () => Pace | undefined): Promise<boolean> {
    const { db, writer } = this.parts;
    let writing = Promise.resolve();
    let write: (() => Promise<void>) | undefined;
    /** Those of the batch that is not written yet. */
    let taken: ReadonlySet<number> = new Set();
    try {
      for (let pace = nextPace(); pace && !this.isAllTaken; pace = nextPace()) {
        await writing;
        await sleep(pace.pauseMs);
        const { numbers, upTo } = this.take(pace.size);
        // Before the write begins: it would have to wait for its end.
        const notes = await writer.readUnlisted(numbers.filter((number) => !taken.has(number)));
        taken = new Set(numbers);
        writing = write?.() ?? writing;
        // It is waited for in the next round.
        writing.catch(() => {});
        const rows = await writer.rowsOfNew(notes);
        write = () => writer.add(rows, settingOfFlag(SEEDED_UP_TO, upTo));
      }
    } finally {
      await writing;
    }
    await write?.();
    if (!this.isAllTaken) return false;
    await runRepeatableTransaction(db, [mergingFrom(4), settingOfFlag(SEEDED, true)]);
    return true;
  }

  private get last(): number {
    return this.parts.graph.graph.zibs.last;
  }

  private get isAllTaken(): boolean {
    return this.upTo >= this.last;
  }

  private take(size: number): Batch {
    const { documents, upTo } = this;
    if (documents.length > 0) {
      this.documents = documents.slice(size);
      return { numbers: documents.slice(0, size), upTo };
    }
    this.upTo = Math.min(upTo + size, this.last);
    return { numbers: Array.from({ length: this.upTo - upTo }, (_, index) => upTo + 1 + index), upTo: this.upTo };
  }
}
