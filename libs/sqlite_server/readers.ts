import { RefusedQueries } from "#libs/shared/query_runner.ts";
import { NOTES_CHANGED } from "#libs/shared/sqlite_wire.ts";

/**
 * Windows and workers keep in memory what they have read. Once another computer has written to the notes, they would put old words in the
 * place of new ones.
 */
export class Readers {
  /** How often each database was changed elsewhere, and how often when each reader began. */
  private readonly changes = new Map<string, number>();
  private readonly changesAtBeginning = new Map<string, number>();

  noteChange(database: string): void {
    this.changes.set(database, this.numChanges(database) + 1);
  }

  /** Fails for whoever has read the database before its last change. */
  admit(reader: string, database: string): void {
    const key = `${reader} ${database}`;
    const known = this.changesAtBeginning.get(key) ?? this.numChanges(database);
    if (known !== this.numChanges(database)) throw new RefusedQueries(NOTES_CHANGED);
    this.changesAtBeginning.set(key, known);
  }

  private numChanges(database: string): number {
    return this.changes.get(database) ?? 0;
  }
}
