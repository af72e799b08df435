import type { CommandLookup } from "#client/editor/commands/command_lookup.ts";
import type { HierarchyEditorTreeController } from "#client/editor/outline/controller.ts";
import { makeBelowLine } from "#client/editor/outline/editing/portal_lines.ts";
import { createChildZib } from "#client/model/zib/new_zib.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { RichText } from "#client/records/rich_text.ts";
import { PortalType, SearchPortalOrder, ZibType } from "#client/records/stored_codes.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { openBuilderOf } from "./search_portal_header.tsx";

const { PORTAL_TYPE, SEARCH_PORTAL_ORDER, TYPE } = ZibFieldKeys;

/** A search portal among the children of a note, grouped by the documents that its results stand in. */
function insertEmbeddedSearch(parent: ZibObject, position?: number): Promise<ZibObject> {
  return createChildZib(
    parent,
    {
      [TYPE]: ZibType.PORTAL,
      [PORTAL_TYPE]: PortalType.SEARCH_PORTAL,
      [SEARCH_PORTAL_ORDER]: SearchPortalOrder.DOCUMENT,
    },
    position,
  );
}

/** Below the line, or in place of an empty one. What it looks for is asked at once. */
export async function insertSearchPortalAt(lookup: CommandLookup): Promise<void> {
  await lookup.settle();
  const { nodes, outline, zibs } = lookup;
  const [[line], [zib]] = [nodes, zibs];
  if (!line || !zib) return;
  const portal = await outline!.writes.add("insertEmbeddedSearch", () =>
    makeBelowLine(zib, line, insertEmbeddedSearch),
  );
  if (portal) await openBuilderOf(portal._id);
}

/** Keeps what the find bar has filtered by, at the end of the document. */
export async function addSearchPortalFromCtrlF(outline: HierarchyEditorTreeController, query: RichText): Promise<void> {
  const { notes, tree, writes } = outline;
  const root = await getZibCollection(notes.knowledgeBaseId).findOneAsync(tree.rootId);
  if (!root) return;
  const portal = await writes.add("addSearchPortalFromCtrlF", () => insertEmbeddedSearch(root));
  // Outside of the write: it runs the query, and nothing long should hold that up.
  await portal?.setSearchPortalQuery(query);
}
