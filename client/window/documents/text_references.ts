import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { EmbeddedSearchKind } from "#client/records/stored_codes.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { getOrOpenControllerForDocument } from "./document_controllers.ts";

/** Below the document's last line, and there once only: what names it in plain words, without a reference. */
export async function findTextReferences(document: ZibObject): Promise<void> {
  const outline = await getOrOpenControllerForDocument(document._id);
  const search =
    (await document.addEmbeddedSearch(EmbeddedSearchKind.TEXT_REFERENCE)) ??
    (await document.childrenZibAsync()).find(
      (child) => child[ZibFieldKeys.EMBEDDED_SEARCH_ID] === EmbeddedSearchKind.TEXT_REFERENCE,
    );
  if (!outline || !search) return;
  await outline.sync.whenDone();
  await outline.grower.whenDone();
  const node = outline.getNodeForZibAndPortal(search._id, document._id);
  if (!node) return;
  outline.focus.focusOn(node);
  // A short list is in sight as a whole, and a long one from its beginning.
  for (const each of [outline.nodesAsList.at(-1)!, node]) outline.display?.scrollTo(each);
}
