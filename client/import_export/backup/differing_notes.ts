import { dequal } from "dequal/lite";
import { withoutErasedItems } from "#client/model/payloads/erased_items.ts";
import { powerupSlotStoreKey } from "#client/model/powerups/registry.ts";
import { toStringAsync } from "#client/model/rich_text/plain_text.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { type ZibDocument, ZibFieldKeys } from "#client/records/zib_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { truncateTitle } from "#client/runtime/values/texts.ts";
import { EDIT_TIME } from "#client/storage/documents/merging/edit_times.ts";
import type { SqliteCollectionStore } from "#client/storage/local_store/sqlite_collection_store.ts";

const { DRAWING, IS_NOT_SHOWN_IN_EDITOR, KEY, POWERUP_SLOTS, VALUE } = ZibFieldKeys;
const TODO_STATUS = powerupSlotStoreKey(BuiltInPowerupCode.Todo, PowerupSlotCodes.Todo.Status);
/** Nothing else leads to them. */
const MOST_NAMED = 10;

/** An import changes no note that is here. Whoever wanted to have it as it was, or as it is elsewhere, has to hear of it. */
export class DifferingNotes {
  private readonly shownIds = new Set<string>();
  /** Of the first ones. */
  readonly names: string[] = [];

  constructor(
    private readonly knowledgeBaseId: string,
    private readonly store: SqliteCollectionStore,
  ) {}

  get count(): number {
    return this.shownIds.size;
  }

  /** `notes`: of the backup, with the ids that they have here. */
  async lookIn(notes: readonly ZibDocument[]): Promise<void> {
    const stored = (await this.store.bulkGet(notes.map(({ _id }) => _id))) as ZibDocument[];
    const here = new Map(stored.map((note) => [note._id, note]));
    const differing = notes.filter((note) => here.has(note._id) && !saySame(note, here.get(note._id)!));
    for (const zib of await getZibCollection(this.knowledgeBaseId).findManyAsync(differing.map(({ _id }) => _id))) {
      // Strokes on a picture lie on notes below its line.
      const shown = (await zib.getAncestorsAsync()).findLast((each) => !each[IS_NOT_SHOWN_IN_EDITOR]) ?? zib;
      if (this.shownIds.has(shown._id)) continue;
      this.shownIds.add(shown._id);
      if (this.names.length < MOST_NAMED) this.names.push(await nameOf(shown));
    }
  }
}

/** What was done here since then is no loss, and the dates of to-dos move on by themselves. */
const saySame = (inBackup: ZibDocument, here: ZibDocument) =>
  dequal(contentOf(inBackup), contentOf(here)) && (!isDone(inBackup) || isDone(here));

const contentOf = (note: ZibDocument) => [KEY, VALUE, DRAWING].map((field) => plain(withoutErasedItems(note[field])));
const isDone = (note: ZibDocument) => note[POWERUP_SLOTS]?.[TODO_STATUS]?.v?.s === "Finished";

/** Backups of single documents lack what was recognised in pictures. */
function plain(value: unknown): unknown {
  const text = JSON.stringify(value, (key, part) => (key === "textData" || key === EDIT_TIME ? undefined : part));
  return !text || text === "[]" || text === "{}" || text === "null" ? null : JSON.parse(text);
}

async function nameOf(zib: ZibObject): Promise<string> {
  // Whoever looks at the screen at that moment may not be meant to read it.
  if (zib.getHasAncestorWithPrivatePowerup()) return translate("Private note");
  const text = await toStringAsync(zib.getText(), { knowledgeBaseId: zib.owner, pinsAsSeen: true });
  return truncateTitle(text.trim()) || translate("Untitled");
}
