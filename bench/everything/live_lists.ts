import type { ZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { TinyGraph } from "#client/storage/tinygraph/tiny_graph.ts";

/** The application gives these to its console. */
declare const Zib: (knowledgeBaseId: string) => ZibCollection;
declare const graph: () => TinyGraph;

/** Runs in the page. Each line becomes a list of what has one of the tags. */
export async function fillWithLists(ids: string[]): Promise<void> {
  const notes = Zib("CURRENT_KNOWLEDGE_BASE");
  const tags = graph().getTagNumberIds();
  for (const [index, id] of ids.entries()) {
    const line = (await notes.findOneAsync(id))!;
    const tag = (await notes.findOneFromNumberIdAsync(tags[index % tags.length]!))!;
    await line.setViewType(2);
    await line.setSearchPortalQuery([" #", { i: "q", _id: tag._id }]);
  }
}
