/*
 * Times reading, tagging and removal through the application's own note objects. Each function
 * looks up its document before its clock starts, so the lookup is not in the figure. Only plain
 * values go in and come out, because they cross between the bench and the page.
 */
import type { ZibCollection } from "#client/model/zib/zib_lookup.ts";

/**
 * These run in the page, which has nothing of this file but the function itself. The application gives its console the
 * collections of notes.
 */
declare const Zib: (knowledgeBaseId: string) => ZibCollection;

export async function measureReading(documentId: string) {
  const time = async <T>(run: () => T | Promise<T>): Promise<[number, T]> => {
    const startedAt = performance.now();
    const result = await run();
    return [performance.now() - startedAt, result];
  };
  const document = (await Zib("CURRENT_KNOWLEDGE_BASE").findOneAsync(documentId))!;
  // The same call twice: the caller reports the first as coming from the disk and sets the second
  // against a plain sort.
  const [first, children] = await time(() => document.childrenZibAsync());
  const [again] = await time(() => document.childrenZibAsync());
  // A missing `f` becomes a string because comparing with undefined is always false, which would
  // leave the sort without a consistent order.
  const plain = children.map(({ _id, f, key }) => ({ _id, f: f ?? "", key }));
  const [plainSort] = await time(() => plain.toSorted((a, b) => (a.f < b.f ? -1 : 1)));
  // Goes round the first 1000 notes a thousand times, so the list must have at least 1000
  // children.
  const readAMillion = (notes: readonly { key?: unknown }[]) => {
    let found = 0;
    for (let i = 0; i < 1_000_000; i++) if (notes[i % 1000]!.key) found++;
    return found;
  };
  const [field] = await time(() => readAMillion(children));
  const [plainField] = await time(() => readAMillion(plain));
  return { first, again, plainSort, field, plainField, children: children.length };
}

export async function tagLines({ documentId, count }: { documentId: string; count: number }): Promise<number> {
  const notes = Zib("CURRENT_KNOWLEDGE_BASE");
  // A new tag for each call, inserted before the clock starts.
  const tag = await notes.insert({ key: ["Tag of the bench"], createdAt: Date.now() });
  const lines = (await (await notes.findOneAsync(documentId))!.childrenZibAsync()).slice(0, count);
  const startedAt = performance.now();
  await tag.addTypeChildren(lines);
  // Runs before the clock is read, so counting is part of the figure.
  if (tag.numTypeChildrenZib() !== lines.length) throw new Error("Not all lines were tagged");
  return performance.now() - startedAt;
}

export async function removeDocument(documentId: string): Promise<number> {
  const document = (await Zib("CURRENT_KNOWLEDGE_BASE").findOneAsync(documentId))!;
  const startedAt = performance.now();
  await document.remove("test", { skipLargeDeletionConfirmation: true });
  return performance.now() - startedAt;
}
