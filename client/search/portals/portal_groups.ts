/*
 * Sorts results into bundles, one for each pair of document and key, and writes each bundle as the
 * rows of a child portal. The groups are written first, then the search portal that lists them,
 * and those without results go last. A child is known again by the bundle stored on it, so a later
 * run fills the same group instead of making another.
 */
import * as RichTextStore from "#client/model/rich_text/rich_text_store.ts";
import { noteOfCell } from "#client/model/tables/table_data.ts";
import { toDayText } from "#client/model/todos/calendar_days.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { PortalType, SearchPortalOrder, ZibType } from "#client/records/stored_codes.ts";
import { ZibFieldKeys as Z } from "#client/records/zib_fields.ts";
import { makeOnce, OF_A_RUN, removeMade } from "./made_notes.ts";
import { areRowsHeld } from "./portal_rows.ts";
import { changesForRows } from "./row_changes.ts";

const BUNDLE = Z.TRANSIENT_PORTAL_BUNDLE_ID_IN_SEARCH_PORTAL;

/**
 * Shows results by document: each group is a portal of its own below the search portal, and stays as long as it has results.
 * The greatest key comes first, such as the newest day.
 */
export async function showGroups(portal: ZibObject, results: readonly ZibObject[]): Promise<void> {
  const bundles = await bundlesOf(portal, results);
  const groups = new Map<string, ZibObject>();
  const spare: ZibObject[] = [];
  // Older versions have made some of them twice: the same one stays in every window.
  const children = (await portal.childrenZibAsync()).toSorted((a, b) => (a._id < b._id ? -1 : 1));
  for (const child of children) {
    const bundle = child[BUNDLE];
    if (!bundle) continue;
    // The first child of a bundle is kept. A second one, or one whose bundle has no results now,
    // is spare.
    if (bundles.has(bundle) && !groups.has(bundle)) groups.set(bundle, child);
    else spare.push(child);
  }
  // Read once, so that all writes of this run and the removal at its end go by the same answer.
  const areHeld = areRowsHeld(portal);
  const write = async (zib: ZibObject, rows: readonly ZibObject[], isSorted: boolean) => {
    const ids = rows.map(({ _id }) => _id);
    const changes = changesForRows(zib, ids, { isSorted, areHeld });
    // A run that finds the same rows writes nothing, and so causes no further change.
    if (Object.keys(changes).length === 0) return;
    await Promise.all(rows.map((row) => row.getAncestorsAsync()));
    await zib.update(changes, OF_A_RUN);
  };
  const shown: ZibObject[] = [];
  for (const [bundle, zibs] of bundles) {
    const fields = { [Z.TYPE]: ZibType.PORTAL, [Z.PORTAL_TYPE]: PortalType.PORTAL, [BUNDLE]: bundle };
    const group = groups.get(bundle) ?? (await makeOnce(portal, bundle, fields, 0));
    await write(group, zibs, false);
    shown.push(group);
  }
  await write(portal, shown, true);
  // Only after the portal has been written without them. While rows are held they stay, and a
  // later run takes them away.
  if (!areHeld) for (const zib of spare) await removeMade(zib);
}

async function bundlesOf(portal: ZibObject, results: readonly ZibObject[]): Promise<Map<string, ZibObject[]>> {
  const placed = await Promise.all(
    results.map(async (zib) => {
      const path = await zib.getAncestorsAsync();
      // The nearest document above the note, or the note itself where there is none.
      const document = path.findLast((each) => each.hasPowerup(BuiltInPowerupCode.Document)) ?? zib;
      const key = await keyOf(zib, document, portal);
      return { zib, key, bundle: `${document._id},${key}` };
    }),
  );
  // Descending. Equal keys go by bundle, which keeps the notes of a group next to each other and
  // the order of groups the same in each run.
  const compare = (a: string, b: string) => (a < b ? 1 : a > b ? -1 : 0);
  placed.sort((a, b) => compare(a.key, b.key) || compare(a.bundle, b.bundle));
  const bundles = new Map<string, ZibObject[]>();
  // The limit counts notes, not groups: with a limit of 3 and two groups of 2, the second shows
  // one note.
  for (const { zib, bundle } of placed.slice(0, portal.getMaxSearchPortalResults())) {
    bundles.set(bundle, [...(bundles.get(bundle) ?? []), zib]);
  }
  return bundles;
}

async function keyOf(zib: ZibObject, document: ZibObject, portal: ZibObject): Promise<string> {
  switch (portal[Z.SEARCH_PORTAL_ORDER]) {
    // Keys are compared as text, where "999" would come after "1000" in size; filled up to 15
    // digits, the greater number is also the greater text.
    case SearchPortalOrder.DOCUMENT:
      // The same for all of a document, which stays one group.
      return String(document[Z.CREATED_AT] ?? 0).padStart(15, "0");
    case SearchPortalOrder.SLOT: {
      const column = await getZibCollection(zib.owner).findOneAsync(portal[Z.SEARCH_PORTAL_ORDER_SLOT_ID] ?? "");
      const cell = column && (await noteOfCell(zib, column));
      return RichTextStore.toStringAsync(cell?.value, {
        knowledgeBaseId: zib.owner,
        mapDateReferenceToISOString: true,
      });
    }
    default:
      // By the note's own day: one document with notes from two days gives two groups.
      return toDayText(new Date(zib[Z.CREATED_AT] ?? 0));
  }
}
