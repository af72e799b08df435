import type { ZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { TinyGraph } from "#client/storage/tinygraph/tiny_graph.ts";

/** The application gives these to its console. */
declare const Zib: (knowledgeBaseId: string) => ZibCollection;
declare const graph: () => TinyGraph;

declare global {
  /** The list that is measured. */
  var list: ZibObject;
}

// Each function runs in the page, which has nothing of this file but the function itself.

/** Turns the line with the caret into a list. */
export async function beginList(): Promise<void> {
  const id = document.querySelector(".outline-text:focus")!.closest<HTMLElement>("[data-node-id]")!.dataset.nodeId!;
  // The outline shows a new line before it is written.
  const find = () => Zib("CURRENT_KNOWLEDGE_BASE").findOne(id);
  while (!find()) await new Promise((resolve) => requestAnimationFrame(resolve));
  globalThis.list = find()!;
  await list.setViewType(2);
}

/** From a new query to the frame that shows its first results. */
export async function timeQueries(queries: number): Promise<number[]> {
  const index = graph();
  const tags = index.getTagNumberIds().sort((a, b) => index.getNumTypeChildren(b) - index.getNumTypeChildren(a));
  const tag = (await Zib("CURRENT_KNOWLEDGE_BASE").findOneFromNumberIdAsync(tags[0]))!;
  const rows = () => document.querySelectorAll(`[data-node-id$="@${list._id}"]`).length;
  const painted = async (isSo: () => boolean) => {
    const startedAt = performance.now();
    while (!isSo()) {
      await new Promise((resolve) => requestAnimationFrame(resolve));
      if (performance.now() - startedAt > 20_000)
        throw new Error(`The list does not change: ${JSON.stringify(list.getSearchPortalQuery())}`);
    }
    await new Promise((resolve) => setTimeout(resolve));
  };
  const instances = (await tag.typeChildrenZibAsync()).filter((zib) => !zib.isPortal() && !zib.hasPowerup("o"));
  const times: number[] = [];
  for (const instance of instances.slice(0, queries)) {
    // Words that people would look for are long.
    const [word] = instance
      .getKeyAsString()
      .match(/\w+/g)!
      .sort((a, b) => b.length - a.length);
    await list.setSearchPortalQuery([]);
    await painted(() => rows() === 0);
    const startedAt = performance.now();
    const reference = { i: "q", _id: tag._id } as const;
    const running = list.setSearchPortalQuery([" #", reference, ` and contains "${word}" and not hasPowerup "o"`]);
    await painted(() => rows() > 0);
    times.push(performance.now() - startedAt);
    await running;
  }
  return times;
}

/** From the change of a result to the frame in which it has left the list. */
export async function timeChanges({
  documentId,
  results,
  changes,
}: {
  documentId: string;
  results: number;
  changes: number;
}): Promise<number[]> {
  const source = (await Zib("CURRENT_KNOWLEDGE_BASE").findOneAsync(documentId))!;
  const lines = (await source.allDescendantsAsync()).filter((line) => !line.isPortal()).slice(0, results);
  if (lines.length < results) throw new Error(`The document has only ${lines.length} lines`);
  const isTagged = `type_parents.${documentId}.t`;
  await Promise.all(lines.map((line) => line.update({ [isTagged]: true })));
  await list.setSearchPortalQuery([" #", { i: "q", _id: documentId }]);
  const times: number[] = [];
  for (let i = 0; i < changes; i++) {
    await new Promise((resolve) => setTimeout(resolve, 300));
    const row = document.querySelector<HTMLElement>(`[data-node-id$="@${list._id}"]`)!;
    const line = Zib("CURRENT_KNOWLEDGE_BASE").findOne(row.dataset.nodeId!.split("@")[0])!;
    const startedAt = performance.now();
    void line.update({ [isTagged]: false });
    while (row.isConnected) await new Promise((resolve) => requestAnimationFrame(resolve));
    await new Promise((resolve) => setTimeout(resolve));
    times.push(performance.now() - startedAt);
  }
  return times;
}
