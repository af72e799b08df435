import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import { Y_LAST_LOCAL_TIME } from "#client/records/document_fields.ts";
import { ZibFieldKeys as Z } from "#client/records/zib_fields.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { NamedTimer } from "#client/runtime/waiting/named_timer.ts";
import { topLevelField } from "#client/storage/documents/nested_fields.ts";

const seenFields: ReadonlySet<string> = new Set([
  Z.KEY,
  Z.VALUE,
  Z.PARENT,
  Z.TYPE,
  Z.TYPE_PARENT_DICT,
  Z.APPLIED_POWERUPS,
  Z.POWERUP_SLOTS,
  Z.IS_NOT_SHOWN_IN_EDITOR,
]);
/** After the last edit: nobody reads the graph while writing. */
const REST_MS = 800;
/** Edits of other windows arrive a moment after they were made. */
const ON_THE_WAY_MS = 60_000;
/** Nobody notices a shorter pause while typing. */
const UNNOTICED_MS = 30;

interface GraphFollower {
  /** Shows the graph as it is now, and anew the names of these notes. False while somebody holds a part of it. */
  renew(zibIds: ReadonlySet<string>): Promise<boolean>;
  /** Of reading the whole graph, when it was last read. */
  readingMs(): number;
  /** Where somebody who looks at the graph has the pointer. */
  ground: HTMLElement;
}

/**
 * Lets the graph view follow the edits of all windows. Reading a million notes takes a moment in which nobody could type: then
 * it waits until the pointer comes to the graph.
 */
export function followEdits(knowledgeBaseId: string, { renew, readingMs, ground }: GraphFollower): () => void {
  const collection = getZibCollection(knowledgeBaseId);
  const since = currentTimeMs() - ON_THE_WAY_MS;
  let changed = new Set<string>();
  const renewNow = async () => {
    if (changed.size === 0) return;
    const ids = changed;
    changed = new Set();
    if (await renew(ids)) return;
    changed = new Set([...ids, ...changed]);
    timer.startOrRestart();
  };
  const renewUnasked = () => {
    if (readingMs() < UNNOTICED_MS || ground.matches(":hover")) return renewNow();
  };
  const timer = new NamedTimer("followEditsInGraph", () => void renewUnasked(), REST_MS);
  /** Stored notes are told of too when they come into memory. */
  const isOnlyRead = (id: string) => (collection.findOneRaw(id)?.[Y_LAST_LOCAL_TIME] ?? 0) < since;
  const stop = collection.ReactiveStore.changes.addListener(({ _id, paths, isRemoved, isSame }) => {
    if (isSame) return;
    if (paths ? !paths.some((path) => seenFields.has(topLevelField(path))) : !isRemoved && isOnlyRead(_id)) return;
    changed.add(_id);
    timer.startOrRestart();
  });
  const onEnter = () => void renewNow();
  ground.addEventListener("pointerenter", onEnter);
  return () => {
    stop();
    timer.cancel();
    ground.removeEventListener("pointerenter", onEnter);
  };
}
