/*
 * Gathers the Zibs that a removal might leave without a place and strikes out each one that
 * something staying still holds. The link graph first gives the numbers of the removed subtree,
 * its portals and the targets it names outside itself; the contents of those portals and the
 * targets are then read as candidates. Each candidate goes through `isAnchored`, which looks for
 * another place, then for a reference from outside, and at last for an anchored child, so the
 * question can run down a whole tree. Nothing is changed here: the answer is a set of ids.
 */
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { X_NUMBER_ID } from "#client/records/document_fields.ts";
import { PortalType, ZibType } from "#client/records/stored_codes.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { PromiseMap } from "#client/runtime/waiting/promise_map.ts";
import { LinkType } from "#client/storage/tinygraph/graph_codes.ts";
import { isPortal } from "#client/storage/tinygraph/queries/kind_tests.ts";
import type { TinyGraph } from "#client/storage/tinygraph/tiny_graph.ts";
import { findExistingZibForPowerup } from "../powerups/powerup_zibs.ts";
import { getZibCollection } from "../zib/zib_lookup.ts";
import type { ZibObject } from "../zib/zib_object.ts";
import { numbersInSubtrees } from "./leaving_zibs.ts";

const {
  EMBEDDED_SEARCH_ID,
  IS_NOT_SHOWN_IN_EDITOR,
  PORTAL_TYPE,
  TRANSIENT_PORTAL_BUNDLE_ID_IN_SEARCH_PORTAL: TRANSIENT,
} = ZibFieldKeys;
const { Document, UsedAsTag } = BuiltInPowerupCode;

/**
 * The Zibs that only the removed portals show, or only the removed texts and tags lead to: without them nobody would find
 * these again.
 */
export async function abandonedZibs(removed: ZibObject): Promise<Set<string>> {
  if (removed[PORTAL_TYPE] === PortalType.SEARCH_PORTAL) return new Set();
  const collection = getZibCollection(removed.owner);
  const graph = await removed.getTinyGraphAsync();
  // Without reading what is removed: of thousands of lines, few lead anywhere.
  const subtree = numbersInSubtrees(graph, [numberOf(removed)]);
  const waysOut = waysOutOf(graph, subtree);
  // The graph tells only that these are portals; search portals and transient ones are sorted out
  // after reading, so what they show never becomes a candidate through them.
  const portals = (await collection.findManyFromNumberIdsAsync(waysOut.portals)).filter(isPortalWithItems);
  const portalIds = new Set(portals.map(({ _id }) => _id));
  const homeOfTags = await findExistingZibForPowerup(UsedAsTag, removed.owner);

  const placesOf = (zib: ZibObject) => graph.allPortalsAndDocumentsVisibleInIds(numberOf(zib));
  const isRemovedPortal = (id: string) => portalIds.has(id);

  const isSeenElsewhere = async (zib: ZibObject) => {
    const places = await placesOf(zib);
    const parent = await zib.parentZibAsync();
    const placesOfParent = parent && !parent.hasPowerup(Document) ? await placesOf(parent) : [];
    // `every` is true for an empty list, so without the length test a parent that is visible
    // nowhere, or is a Document and got `[]`, would count as abandoned.
    const isParentAbandoned = placesOfParent.length > 0 && placesOfParent.every(isRemovedPortal);
    // A parent that is itself shown only by removed portals is no place to be found in. With
    // places `[N]` for a child, and `[p]` for its parent N where p is a removed portal, the child
    // is seen nowhere else.
    return places.some((id) => !isRemovedPortal(id) && !(isParentAbandoned && id === parent?._id));
  };

  const leadsHereFromOutside = async (zib: ZibObject) => {
    const others = await Promise.all([
      zib.referenceZibsAsync(),
      zib.powerupSlotReferenceZibsAsync(),
      zib.typeChildrenZibAsync(),
    ]);
    for (const other of others.flat()) {
      // References from the removed subtree go with it, and those from the Zib itself or from
      // below it lead nobody to it from outside.
      if (!subtree.has(numberOf(other)) && other._id !== zib._id && !(await other.isDescendantOfAsync(zib)))
        return true;
    }
    return false;
  };

  // The final loop and the walk through children can ask about the same Zib, so answers are kept
  // by id.
  const anchored = new PromiseMap<string, boolean>();
  const isAnchored = (zib: ZibObject): Promise<boolean> => anchored.getOrAsk(zib._id, () => findAnchor(zib));
  const findAnchor = async (zib: ZibObject): Promise<boolean> => {
    // What is removed anyway, or stands above the removed Zib, is no candidate to offer.
    if (subtree.has(numberOf(zib)) || (await removed.isDescendantOfAsync(zib))) return true;
    // An empty tag directly below the home of tags has a parent, but that place alone does not
    // save it: only a reference, a slot or a typed Zib from outside does.
    const isUnusedTag = zib.isEmpty() && !!homeOfTags && zib.parent === homeOfTags._id;
    if (!isUnusedTag && (zib.hasPowerup(Document) || (await isSeenElsewhere(zib)))) return true;
    if (await leadsHereFromOutside(zib)) return true;
    if (isUnusedTag) return false;
    // One anchored child is enough to keep the parent, since offering the parent would take away
    // the place of that child.
    for (const child of await zib.childrenZibAsync())
      if (isLineOfItsOwn(child) && (await isAnchored(child))) return true;
    return false;
  };

  const found = new Set<string>();
  const shown = await Promise.all(portals.map((portal) => portal.descendantsInViewSortedAsync()));
  const named = await collection.findManyFromNumberIdsAsync(waysOut.named);
  for (const zib of new Set([...shown.flat(), ...named])) {
    if (isLineOfItsOwn(zib) && !(await isAnchored(zib))) found.add(zib._id);
  }
  return found;
}

/** The portals among the Zibs, and whom their texts, tags and slots name besides each other. */
function waysOutOf({ graph }: TinyGraph, zibs: ReadonlySet<number>): { portals: number[]; named: number[] } {
  const named = new Set<number>();
  for (const zib of zibs) {
    graph.links.forEachOut(zib, (target, type) => {
      // Targets inside the subtree leave with it, and numbers without a present Zib have nothing
      // to offer.
      if (namingLinks.has(type) && !zibs.has(target) && graph.zibs.isPresent(target)) named.add(target);
    });
  }
  return { portals: [...zibs].filter((zib) => isPortal(graph.kind(zib))), named: [...named] };
}

const namingLinks: ReadonlySet<number> = new Set([
  LinkType.KEY_REFERENCE,
  LinkType.VALUE_REFERENCE,
  LinkType.VALUE_TEXT_LINK,
  LinkType.SLOT_REFERENCE,
  LinkType.TAG,
]);

const numberOf = (zib: ZibObject) => zib[X_NUMBER_ID] ?? 0;

const isPortalWithItems = (zib: ZibObject) =>
  zib.type === ZibType.PORTAL && zib[PORTAL_TYPE] !== PortalType.SEARCH_PORTAL && !zib[TRANSIENT];

/** And not something that the model keeps below another Zib. */
export const isLineOfItsOwn = (zib: ZibObject) =>
  !zib[IS_NOT_SHOWN_IN_EDITOR] && !zib[EMBEDDED_SEARCH_ID] && !zib.isPowerup();
