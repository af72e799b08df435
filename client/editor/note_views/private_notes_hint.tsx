/*
 * Warns how many private notes go along with a shared document. The count joins the private notes
 * below the document with those that its portals bring in from elsewhere, and the hint stays away
 * while the count is loading or zero.
 */
import type { ReactElement } from "react";
import { isShared } from "#client/model/zib/shared_text.ts";
import { askGraph, getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { useAsync } from "#client/ui/hooks/use_async.ts";

/** Paper and files are often made for others, who get everything that stands in the document. */
export function PrivateNotesHint({ document }: { document: ZibObject }): ReactElement | null {
  const numOfPrivateZibs = useAsync(() => countPrivateNotes(document), [document]);
  return numOfPrivateZibs && isShared(document) ? (
    <p className="zq-clr-content-secondary" data-test="private-notes-hint">
      {numOfPrivateZibs === 1
        ? translate("A private note comes along.")
        : translate("{{numOfPrivateZibs, number}} private notes come along.", { numOfPrivateZibs })}
    </p>
  ) : null;
}

/** Those that stand in it, and what its portals show of others. */
export async function countPrivateNotes(document: ZibObject): Promise<number> {
  await document.getTinyGraphAsync();
  const collection = getZibCollection(document.owner);
  const numberIds = askGraph(document, [], (graph, id) => graph.getDescendantPortalNumberIds(id));
  const portals = await collection.findManyFromNumberIdsAsync(numberIds);
  // What names the document elsewhere is none of its lines.
  const shownIn = portals.filter((portal) => !portal[ZibFieldKeys.EMBEDDED_SEARCH_ID] || portal.isTableView());
  const ids = await Promise.all(shownIn.map((portal) => portal.descendantsInViewRecursePortals()));
  // Two portals can show the same note, which must count once.
  const shown = await collection.findManyAsync([...new Set(ids.flat())]);
  const hidden = new Map(shown.filter((zib) => !isShared(zib)).map((zib) => [zib._id, zib]));
  // A private note whose parent is also hidden and in view is covered by that parent: with
  // "doubts" and "drinks" below it, only "doubts" remains.
  const outermost = [...hidden.values()].filter(({ parent }) => !parent || !hidden.has(parent));
  const isBelow = await Promise.all(outermost.map((zib) => zib.isDescendantOfAsync(document)));
  // A portal can also show notes that stand below the document itself. The first number has those
  // already, so only the ones from outside are added.
  return (await document.getNumberOfPrivateChildrenAsync()) + isBelow.filter((stands) => !stands).length;
}
