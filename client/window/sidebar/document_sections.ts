import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { X_NUMBER_ID } from "#client/records/document_fields.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import type { TinyGraph } from "#client/storage/tinygraph/tiny_graph.ts";
import { getTinygraphForCurrentKB } from "#client/storage/tinygraph/tiny_graph_cache.ts";
import type { GraphQuestion } from "../documents/use_graph_answer.ts";

export type DocumentSidebarData = Awaited<ReturnType<TinyGraph["getDocumentSidebarData"]>>;

const { APPLIED_POWERUPS, FOLDER_OPEN, PARENT, PARENT_FRACTIONAL_INDEX, POWERUP_SLOTS } = ZibFieldKeys;
const placingFields = new Set<string>([APPLIED_POWERUPS, FOLDER_OPEN, PARENT, PARENT_FRACTIONAL_INDEX, POWERUP_SLOTS]);

/** In closed folders. */
const unlisted = new Set<string>();

/** The pinned documents and the tree of all, in the order that the graph gives. Rows read their titles themselves. */
export const documentSections: GraphQuestion<DocumentSidebarData> = {
  delayMs: 30,
  ask(graph) {
    // Nobody hears of deletions while this waits to be asked. They may be taken back.
    for (const id of unlisted) if (!getZibCollection(currentKnowledgeBaseId()).findOneRaw(id)) unlisted.delete(id);
    return graph.getDocumentSidebarData();
  },
  isConcernedBy({ _id, paths, isRemoved }, { documentIds }) {
    const isListed = documentIds.includes(_id);
    if (isRemoved) {
      unlisted.delete(_id);
      return isListed;
    }
    // Without paths it is new, or something was computed about it, as with every line that is written in it.
    if (!paths) {
      const isNew = !isListed && !unlisted.has(_id) && isDocument(_id);
      // Whoever opens an imported document reads it before the graph hears of it. Then it is asked for once more.
      if (isNew && isInGraph(_id)) unlisted.add(_id);
      return isNew;
    }
    // Plain lines are written all the time and change nothing here.
    return paths.some((path) => placingFields.has(path.split(".")[0])) && (isListed || isDocument(_id));
  },
};

function isDocument(zibId: string): boolean {
  const zib = getZibCollection(currentKnowledgeBaseId()).findOne(zibId, { reactive: false });
  return zib?.hasPowerup(BuiltInPowerupCode.Document) ?? false;
}

function isInGraph(zibId: string): boolean {
  const numberId = getZibCollection(currentKnowledgeBaseId()).findOneRaw(zibId)?.[X_NUMBER_ID];
  return !!numberId && getTinygraphForCurrentKB().zibIdToNumberIdMapper.isPresent(numberId);
}
