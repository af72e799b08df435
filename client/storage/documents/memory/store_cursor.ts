import type { StoredDocument } from "#client/records/document_fields.ts";
import type { FindOptions } from "../document_collection.ts";

/** The result of one search, as it was at the first `fetch`. To see later writes, search again. */
export class StoreCursor<T> {
  private results?: T[];

  constructor(
    private readonly matching: () => Iterable<StoredDocument>,
    private readonly viewOf: (id: string) => T,
    private readonly sort: FindOptions["sort"],
  ) {}

  fetch(): T[] {
    this.results ??= this.sorted([...this.matching()]).map((document) => this.viewOf(document._id));
    return this.results;
  }

  forEach(fn: (result: T) => void): void {
    this.fetch().forEach((result) => void fn(result));
  }

  /** Documents without the field come last, and so first when the order is turned round. */
  private sorted(documents: StoredDocument[]): StoredDocument[] {
    const [field, direction] = Object.entries(this.sort ?? {})[0] ?? [];
    if (field === undefined) return documents;
    documents.sort((a, b) => compareValues(a[field], b[field]));
    return direction === -1 ? documents.reverse() : documents;
  }
}

function compareValues(a: any, b: any): number {
  const isAbsentA = a === undefined || a === null;
  const isAbsentB = b === undefined || b === null;
  if (isAbsentA || isAbsentB) return Number(isAbsentA) - Number(isAbsentB);
  if (a < b) return -1;
  return a > b ? 1 : 0;
}
