import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import type { ListedNote } from "./known_places.ts";

/* What is private in a backup stays so among the notes that are here. */

const { SuperPrivate } = BuiltInPowerupCode;
const GROUP = 1000;

/** Tells of a note of the backup whether it stood in something private. `hidden`: the notes that are private themselves. */
export function findHiddenPlaces(notes: readonly ListedNote[], hidden: ReadonlySet<string>): (id: string) => boolean {
  const parents = new Map(hidden.size > 0 ? notes.map(({ _id, parent }) => [_id, parent]) : []);
  return (id) => {
    const met = new Set<string>();
    // Damaged notes may stand below themselves.
    for (let at: string | null | undefined = id; at && !met.has(at); at = parents.get(at)) {
      if (hidden.has(at)) return true;
      met.add(at);
    }
    return false;
  };
}

/** What became private on another computer does so here, unless that was taken back here: lines that come along stand below it. */
export async function keepPrivate(knowledgeBaseId: string, ids: string[]): Promise<void> {
  for (const zib of await getZibCollection(knowledgeBaseId).findManyAsync(ids))
    if (!zib[ZibFieldKeys.APPLIED_POWERUPS]?.[SuperPrivate]) await zib.setIsPrivate(true);
}

/** What they stood in may have moved into something private there, and be open here. */
export async function hideInOpenPlaces(knowledgeBaseId: string, ids: string[]): Promise<void> {
  for (let at = 0; at < ids.length; at += GROUP) {
    for (const zib of await getZibCollection(knowledgeBaseId).findManyAsync(ids.slice(at, at + GROUP))) {
      await zib.getAncestorsAsync();
      if (!zib.getHasAncestorWithPrivatePowerup()) await zib.setIsPrivate(true);
    }
  }
}
