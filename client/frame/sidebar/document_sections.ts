/*
 * Asks the graph for the sidebar's document lists and decides which changes to records call for
 * asking again. A change with known paths must first touch a field that places a row; after that
 * the record itself, or its presence among the ids handed in, decides.
 */
import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { CURRENT_KNOWLEDGE_BASE } from "#client/storage/ids/knowledge_base_id.ts";
import type { TinyGraph } from "#client/storage/tinygraph/tiny_graph.ts";
import type { GraphQuestion } from "../documents/use_graph_answer.ts";

export type DocumentSidebarData = Awaited<ReturnType<TinyGraph["getDocumentSidebarData"]>>;

const { APPLIED_POWERUPS, FOLDER_OPEN, PARENT, PARENT_FRACTIONAL_INDEX, POWERUP_SLOTS } = ZibFieldKeys;
/**
 * Compared with the part of a path before its first dot, so a change deep inside one of these
 * fields counts too.
 */
const placingFields = new Set<string>([APPLIED_POWERUPS, FOLDER_OPEN, PARENT, PARENT_FRACTIONAL_INDEX, POWERUP_SLOTS]);

/** The pinned documents and the tree of all. Rows read their titles themselves. */
export const documentSections: GraphQuestion<DocumentSidebarData> = {
  delayMs: 30,
  ask: (graph) => graph.getDocumentSidebarData(),
  isConcernedBy({ _id, paths, isRemoved }, { documentIds }) {
    // Plain lines are written all the time and change nothing here.
    if (paths && !paths.some((path) => placingFields.has(path.split(".")[0]))) return false;
    if (isRemoved) return documentIds.includes(_id);
    const zib = getZibCollection(CURRENT_KNOWLEDGE_BASE).findOne(_id, { reactive: false });
    // The ids catch a record that has just lost the Document powerup: the first test fails, yet
    // its row has to go.
    return zib?.hasPowerup(BuiltInPowerupCode.Document) || documentIds.includes(_id);
  },
};
