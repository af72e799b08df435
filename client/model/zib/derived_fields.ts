import { builtInPowerupOptions } from "#client/records/builtin_powerups.ts";
import { type RichText, RichTextElementKind, type RichTextItem } from "#client/records/rich_text.ts";
import { ZibType } from "#client/records/stored_codes.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { inSlices } from "#client/runtime/waiting/time_slices.ts";
import { type BackgroundJob, BackgroundJobManager } from "#client/storage/jobs/background_job_manager.ts";
import { getZibBackgroundJobManager } from "#client/storage/jobs/background_jobs.ts";
import { registerConsumer } from "#client/storage/locks/consumer_runner.ts";
import { powerupSlotStoreKey } from "../powerups/registry.ts";
import * as RichTextStore from "../rich_text/rich_text_store.ts";
import { getZibCollection } from "./zib_lookup.ts";
import type { ZibObject } from "./zib_object.ts";

const {
  APPLIED_POWERUPS,
  CONCEPT_DUPLICATE_KEY_STRING,
  DUPLICATE_KEY_STRING,
  KEY,
  NORMALIZED_CONCEPT_DUPLICATE_KEY_STRING,
  PARENT,
  POWERUP_SLOTS,
  SINGLETON_KEY,
  TYPE,
} = ZibFieldKeys;

interface DerivedField {
  field: string;
  dependsOn: string[];
  derive(zib: ZibObject): string | undefined;
}

/** Fields by which Zibs are looked up in the database. Each follows from other fields of the same Zib. */
const derivedFields: DerivedField[] = [
  {
    field: DUPLICATE_KEY_STRING,
    dependsOn: [KEY, PARENT],
    derive: (zib) => duplicateKeyStringFor(zib.key, zib.parent),
  },
  {
    field: CONCEPT_DUPLICATE_KEY_STRING,
    dependsOn: [KEY, TYPE],
    derive: (zib) => (zib.type === ZibType.CONCEPT ? comparableText(zib.key) : undefined),
  },
  {
    field: NORMALIZED_CONCEPT_DUPLICATE_KEY_STRING,
    dependsOn: [KEY, TYPE],
    derive: (zib) => (zib.type === ZibType.CONCEPT ? comparableText(zib.key)?.toLowerCase() : undefined),
  },
  { field: SINGLETON_KEY, dependsOn: [APPLIED_POWERUPS, POWERUP_SLOTS], derive: singletonKeyOf },
];

/** Equal for Zibs with the same key under the same parent. Nothing for an empty key. */
export function duplicateKeyStringFor(
  key: RichText | null | undefined,
  parentId: string | null | undefined,
): string | undefined {
  const text = comparableText(key);
  return text && `${parentId ?? ""}.${text}`;
}

/** At most one Zib with the powerup has this text in the slot that tells them apart. */
export const singletonKey = (powerupCode: string, text: string) => `p.${powerupCode}.${text}`;

/** The jobs that bring the derived fields of changed Zibs up to date. Whoever looks one up flushes them first. */
export async function createZibBackgroundJobManager(): Promise<BackgroundJobManager> {
  return new BackgroundJobManager("quanta", derivedFields.map(jobFor));
}

function jobFor(derivedField: DerivedField): BackgroundJob<undefined, undefined> {
  const { field, dependsOn } = derivedField;
  return {
    properties: dependsOn,
    jobMergeKey: `derive.${field}`,
    runInFirstWave: true,
    updatesExternalZib: false,
    upgradeVersion: 0,
    snapshotDataBeforeZibChange: () => undefined,
    getDataBeforeAddToQueue: (_, zibId, after) => (after ? [{ zibId, data: undefined }] : []),
    async runJob([{ knowledgeBaseId, objectId }]) {
      const zib = await getZibCollection(knowledgeBaseId).findOneAsync(objectId, { reactive: false });
      if (zib) await bringUpToDate(zib, [derivedField]);
    },
  };
}

/**
 * The same for notes that came from elsewhere, and for those whose window was closed before anybody looked: a few seconds
 * after each write, where the database is written.
 */
export function keepDerivedFieldsUpToDate(): void {
  registerConsumer({
    topic: "derivedFieldsOfNotes",
    collectionName: "quanta",
    async run({ knowledgeBaseId, ids }) {
      const changed = await getZibCollection(knowledgeBaseId).findManyAsync(ids, { reactive: false });
      await inSlices(changed, recomputeDerivedFieldsOfZib);
      // The jobs for the same changes have nothing left to do, and nobody else would end them here.
      await (await getZibBackgroundJobManager()).flushAllBackgroundJobsInner();
    },
  });
}

export const recomputeDerivedFieldsOfZib = (zib: ZibObject): Promise<void> => bringUpToDate(zib, derivedFields);

async function bringUpToDate(zib: ZibObject, fields: readonly DerivedField[]): Promise<void> {
  const values = fields.map(({ field, derive }) => [field, derive(zib)] as const);
  const differing = values.filter(([field, value]) => (zib[field as keyof ZibObject] ?? undefined) !== value);
  if (differing.length === 0) return;
  const changes = { $set: Object.fromEntries(differing) };
  await getZibCollection(zib.owner).update(zib._id, changes, { dontAddToUndoRedo: true });
}

/** References count by id, so that the text does not change when another Zib is renamed. */
function comparableText(key: RichText | null | undefined): string | undefined {
  const items = (key ?? []).map((item) =>
    typeof item === "object" && item.i === RichTextElementKind.ZIB ? `[[${item._id}]]` : (mediaName(item) ?? item),
  );
  return RichTextStore.toString(items).trim() || undefined;
}

/** Two pictures from the clipboard share their name, "image.png". What they show is told by the address. */
function mediaName(item: RichTextItem): string | undefined {
  if (typeof item === "string") return undefined;
  const { AUDIO, DRAWING, IMAGE, PLUGIN } = RichTextElementKind;
  if (item.i === IMAGE || item.i === PLUGIN) return `[${item.i}:${item.url}]`;
  if (item.i === DRAWING) return `[${item.i}:${item.imgId}]`;
  // A recording has no address while it is made.
  return item.i === AUDIO ? `[${item.i}:${item.url ?? item.elementId ?? ""}]` : undefined;
}

function singletonKeyOf(zib: ZibObject): string | undefined {
  for (const [code, { singletonKeySlotCode }] of builtInPowerupOptions) {
    if (!singletonKeySlotCode || !zib[APPLIED_POWERUPS]?.[code]?.v) continue;
    const text = zib[POWERUP_SLOTS]?.[powerupSlotStoreKey(code, singletonKeySlotCode)]?.v?.s;
    if (text) return singletonKey(code, text);
  }
  return undefined;
}
