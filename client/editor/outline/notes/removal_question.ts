import { showsSearchResults } from "#client/model/documents/where_shown.ts";
import { removalDialogs } from "#client/model/needs.ts";
import { numbersInSubtrees } from "#client/model/removal/leaving_zibs.ts";
import { isLargeRemoval, logLargeRemoval } from "#client/model/removal/removal.ts";
import { richTextToString } from "#client/model/rich_text/plain_text.ts";
import { titleOrUntitled } from "#client/model/zib/title_or_untitled.ts";
import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { X_NUMBER_ID } from "#client/records/document_fields.ts";
import type { RemoveReason } from "#client/records/remove_reason.ts";
import { PortalHiddenState, ZibType } from "#client/records/stored_codes.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { inSlices } from "#client/runtime/waiting/time_slices.ts";
import { ZibMark } from "#client/storage/tinygraph/core/zib_kinds.ts";
import { LinkType } from "#client/storage/tinygraph/graph_codes.ts";
import { hasMark, isTable } from "#client/storage/tinygraph/queries/kind_tests.ts";
import { confirmUser } from "#client/ui/popups/confirm_user.tsx";
import { isConcealedZib } from "../../note_views/note_texts.ts";
import { lineFilters } from "../tree/filtered_lines.ts";
import type { RemovalQuestion, ShownIn } from "./notes_port.ts";

/** Looking at more would keep the user waiting. Their number is reason enough to ask. */
const MOST_LOOKED_AT = 1000;
const MOST_NAMED = 3;

/** What else would feel it if some Zibs went, with everything below them. */
export interface DeletionImpact {
  /** They name one of them. */
  references: ZibObject[];
  /** They are tagged with one of them. */
  typeChildren: ZibObject[];
  /** Other documents that show one of them. */
  documents: ZibObject[];
  /** Other tables with the same rows, which they would lose. */
  tableViews: ZibObject[];
}

export async function zibThatBlockDelete(
  zibs: readonly ZibObject[],
  rootId: string,
  { inLiveLists = true } = {},
): Promise<DeletionImpact> {
  const deleted = new Set(zibs);
  await inSlices(zibs, async (zib) => {
    if (zib.hasChildren()) for (const below of await zib.allDescendantsAsync()) deleted.add(below);
  });
  const [references, typeChildren, documents] = [new Set<ZibObject>(), new Set<ZibObject>(), new Set<ZibObject>()];
  const collection = getZibCollection(zibs[0].owner);
  const add = async (found: Set<ZibObject>, ids: readonly string[]) => {
    if (ids.length === 0) return;
    for (const zib of await collection.findManyAsync([...ids])) if (!deleted.has(zib)) found.add(zib);
  };
  const portals = new Set<ZibObject>();
  await inSlices([...deleted], async (zib) => {
    await add(references, await zib.referencedZibIdsAsync());
    await add(typeChildren, await zib.typeChildrenZibIdsAsync());
    if (zib.isTextEmpty()) return;
    for (const portal of await zib.directlyIncludedPortalsInAsync()) if (!deleted.has(portal)) portals.add(portal);
  });
  const above = new Set(await zibs[0].getAncestorsAsync());
  for (const portal of portals) {
    if (!inLiveLists && isLiveList(portal)) continue;
    const path = await portal.getAncestorsAsync();
    const document = documentOn(path);
    if (!above.has(document) && !path.some(({ _id }) => _id === rootId)) documents.add(document);
  }
  return {
    references: [...references].filter((zib) => zib.type !== ZibType.PORTAL),
    typeChildren: [...typeChildren],
    documents: [...documents],
    tableViews: [...portals].filter((zib) => zib.isTableView() && deleted.has(zib.getTagForSearchPortal()!)),
  };
}

/** It shows what its search finds: nobody has put that there. A table holds values of its rows. */
const isLiveList = (portal: ZibObject) => showsSearchResults(portal) && !portal.isTableView();

/** Who else would feel it. Of a document with more below it than anybody waits for, only other tables with the rows of its own. */
export async function whoMisses(zib: ZibObject, options?: { inLiveLists: boolean }): Promise<string[]> {
  if (zib.numDescendants() < MOST_LOOKED_AT) return describe(await zibThatBlockDelete([zib], zib._id, options));
  return describe({ tableViews: await otherViewsOf([zib]) });
}

/** As people count them: the values of a row are notes as well, and so is much that nobody sees. Of very many all are counted. */
export async function numLinesBelow(zibs: readonly ZibObject[]): Promise<number> {
  const numNotes = countNotesBelow(zibs);
  if (numNotes > MOST_LOOKED_AT) return numNotes;
  const below = (await Promise.all(zibs.map((zib) => zib.allDescendantsAsync()))).flat();
  const slots = await Promise.all(below.map((zib) => zib.getSlotThisRepresentsAsync()));
  const isLine = (zib: ZibObject, at: number) =>
    !slots[at] && !zib.getIsSlot() && !zib[ZibFieldKeys.IS_NOT_SHOWN_IN_EDITOR] && !isBlankLine(zib);
  return below.filter(isLine).length;
}

export const isBlankLine = (zib: ZibObject): boolean => zib.isTextEmpty() && !zib.hasChildren();

const countNotesBelow = (zibs: readonly ZibObject[]) => zibs.reduce((sum, zib) => sum + zib.numDescendants(), 0);

/** None where only what the user sees would go, and nobody else reads it. */
export async function questionBeforeRemoval(
  zibs: readonly ZibObject[],
  shownIn: ShownIn,
  reason: RemoveReason,
): Promise<RemovalQuestion | undefined> {
  const ask = await questionAboutImpact(zibs, shownIn, reason);
  const unshare = await removalDialogs().unsharingQuestion?.(zibs);
  if (!unshare) return ask;
  return async () => {
    const answer = ask ? await ask() : "remove";
    return answer === "remove" && !(await unshare()) ? undefined : answer;
  };
}

/** One question for all of them. */
async function questionAboutImpact(
  zibs: readonly ZibObject[],
  { portalId, portalIds, rootId, tagId }: ShownIn,
  reason: RemoveReason,
): Promise<RemovalQuestion | undefined> {
  const below = countNotesBelow(zibs);
  const isLarge = isLargeRemoval(zibs, below);
  const askByNumber = async () => {
    logLargeRemoval(zibs, reason, below);
    return (await removalDialogs().confirmLargeRemoval(zibs, await numLinesBelow(zibs))) ? "remove" : undefined;
  };
  if (zibs.length + below > MOST_LOOKED_AT) {
    const tableViews = await otherViewsOf(zibs);
    if (tableViews.length === 0) return askByNumber;
    return async () => {
      logLargeRemoval(zibs, reason, below);
      const count = zibs.length + (await numLinesBelow(zibs));
      const isAccepted = await confirmUser(describe({ tableViews }).join(" "), {
        title: translate("Delete {{count, number}} lines?", { count }),
        acceptButtonLabel: translate("Delete"),
      });
      return isAccepted ? "remove" : undefined;
    };
  }
  const impact = await zibThatBlockDelete(zibs, rootId);
  const places = await Promise.all(
    zibs.map(async (zib) => {
      const id = portalIds?.get(zib._id) ?? portalId;
      const portal = await getZibCollection(zib.owner).findOneAsync(id);
      return { zib, portal, isInPortal: portal?.type === ZibType.PORTAL, isAtHome: id === rootId };
    }),
  );
  const onlyShown = places.filter(({ isAtHome, isInPortal }) => isInPortal || !isAtHome).map(({ zib }) => zib);
  // A portal or a list of backlinks only shows them. They would be missed at home.
  if (onlyShown.length > 0)
    impact.documents = [...new Set([...(await homesOf(onlyShown, tagId ?? rootId)), ...impact.documents])];
  const reasons = [...describe(impact), ...(await describeFiltered(zibs, rootId))];
  if (reasons.length === 0) return isLarge ? askByNumber : undefined;
  // A search would list them again.
  const isFound = places.some(
    ({ portal, zib }) => portal && showsSearchResults(portal) && portal.directlyIncludedZibsIncludes(zib._id),
  );
  const mayHide = tagId ? await areSeenWithoutTag(zibs, tagId) : !isFound;
  const count = zibs.length + (await numLinesBelow(zibs));
  return () =>
    new Promise((resolve) => {
      if (isLarge) logLargeRemoval(zibs, reason, below);
      const label = tagId ? translate("Only Remove the Tag") : translate("Remove From Portal");
      const hide = { label, action: () => resolve("hide") };
      void confirmUser(reasons.join(" "), {
        title: count > 1 ? translate("Delete {{count, number}} lines?", { count }) : translate("Delete this line?"),
        acceptButtonLabel: translate("Delete"),
        extraButtons: mayHide && places.every(({ isInPortal }) => isInPortal) ? [hide] : [],
      }).then((isAccepted) => resolve(isAccepted ? "remove" : undefined));
    });
}

/** Who deletes one of two tables with the same rows takes them to be safe in the other one. The index knows both, however deep they stand. */
async function otherViewsOf(zibs: readonly ZibObject[]): Promise<ZibObject[]> {
  const index = await zibs[0].getTinyGraphAsync();
  const { graph } = index;
  const numberOf = (zib: ZibObject | undefined) => zib?.[X_NUMBER_ID] ?? 0;
  const leaving = numbersInSubtrees(index, zibs.map(numberOf));
  const found = new Set<number>();
  for (const row of leaving) {
    // An empty table has a first row by itself. In a simple one, rows have no names, but cells.
    if (hasMark(graph.kind(row), ZibMark.EMPTY) && !graph.forest.hasChildren(row)) continue;
    for (const portal of graph.linkedZibs(row, LinkType.PORTALS_WITH_THIS))
      if (!leaving.has(portal) && isTable(graph.kind(portal))) found.add(portal);
  }
  const tables = await getZibCollection(zibs[0].owner).findManyFromNumberIdsAsync([...found]);
  const tags = await Promise.all(tables.map((table) => table.getTagForSearchPortalAsync()));
  return tables.filter((_, i) => leaving.has(numberOf(tags[i])));
}

/** Rows that have the tag from elsewhere would keep it, and those below it have no other place. */
async function areSeenWithoutTag(rows: readonly ZibObject[], tagId: string): Promise<boolean> {
  const paths = await Promise.all(rows.map((row) => row.getAncestorsAsync()));
  const isBelowTag = paths.some((path) => path.some(({ _id }) => _id === tagId));
  return !isBelowTag && rows.every((row) => row.typeParentsInclude(tagId));
}

async function homesOf(zibs: readonly ZibObject[], rootId: string): Promise<ZibObject[]> {
  const paths = await Promise.all(zibs.filter((zib) => !zib.isEmpty()).map((zib) => zib.getAncestorsAsync()));
  const areElsewhere = paths.filter((path) => !path.some(({ _id }) => _id === rootId));
  // What stands in nothing and is no document was written in the portal.
  const homes = areElsewhere.filter((path) => path.length > 1 || path[0].isTaggedAsDocument());
  // A document stands in the folder around it.
  return homes.map((path) => documentOn(path.length > 1 ? path.slice(0, -1) : path));
}

function documentOn(path: readonly ZibObject[]): ZibObject {
  return path.findLast((zib) => zib.isTaggedAsDocument()) ?? path[0];
}

function describe({
  references = [],
  typeChildren = [],
  documents = [],
  tableViews = [],
}: Partial<DeletionImpact>): string[] {
  const names = (zibs: readonly ZibObject[]) => {
    const named = zibs.slice(0, MOST_NAMED).map((zib) => `“${shortNameOf(zib)}”`);
    const count = zibs.length - named.length;
    return named.join(", ") + (count > 0 ? ` ${translate("and {{count, number}} more", { count })}` : "");
  };
  return [
    documents.length > 0 && translate("Also stands in {{names}}.", { names: names(documents) }),
    tableViews.length > 0 &&
      translate("Other tables would lose the same rows: {{names}}.", { names: names(tableViews) }),
    references.length > 0 && translate("Referred to by {{names}}.", { names: names(references) }),
    typeChildren.length > 0 && translate("Used as a tag on {{names}}.", { names: names(typeChildren) }),
  ].filter((reason) => reason !== false);
}

/** A filter leaves lines out beside those that it has found. */
async function describeFiltered(zibs: readonly ZibObject[], rootId: string): Promise<string[]> {
  const filter = lineFilters.get(rootId);
  if (!filter) return [];
  const isLeftOut = (zib: ZibObject) =>
    filter.leavesOutChildren(zib.parent!) && filter.hiddenState(zib._id) !== PortalHiddenState.EXPLICITLY_INCLUDED;
  const below = (await Promise.all(zibs.map((zib) => zib.allDescendantsAsync()))).flat();
  const count = below
    .filter((zib) => !zib[ZibFieldKeys.IS_NOT_SHOWN_IN_EDITOR] && isLeftOut(zib))
    .reduce((sum, zib) => sum + 1 + zib.numDescendants(), 0);
  if (count === 0) return [];
  return [
    count === 1
      ? translate("1 line that the filter hides would go, too.")
      : translate("{{count, number}} lines that the filter hides would go, too.", { count }),
  ];
}

function shortNameOf(zib: ZibObject): string {
  if (isConcealedZib(zib)) return translate("Private note");
  // A quotation would repeat itself for the mark that it leads to.
  const seen = richTextToString(zib.key, { knowledgeBaseId: zib.owner, excludeImages: true, pinsAsSeen: true });
  const name = seen.trim() || titleOrUntitled(zib);
  return name.length > 40 ? `${name.slice(0, 40).trimEnd()}…` : name;
}
