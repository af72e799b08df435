import type { ZibCollection } from "#client/model/zib/zib_lookup.ts";

declare global {
  var rewrites: { count: number; isOver: boolean };
}

/** The application gives its console the collections of notes. */
declare const Zib: (knowledgeBaseId: string) => ZibCollection;

/** Runs in the page, which has nothing of this file but the function itself. */
export async function rewriteLines(documentId: string): Promise<void> {
  globalThis.rewrites = { count: 0, isOver: false };
  const document = (await Zib("CURRENT_KNOWLEDGE_BASE").findOneAsync(documentId))!;
  const lines = await document.childrenZibAsync();
  while (!rewrites.isOver) {
    const text = `Written ${++rewrites.count} times`;
    await Promise.all(lines.map((line) => line.update({ key: [text] })));
    // Writes that never wait would leave the page no turn in which to hear that it is over.
    await new Promise((resolve) => setTimeout(resolve));
  }
}
