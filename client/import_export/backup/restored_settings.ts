import type { UpcomingExam } from "#client/cards/exams/exam_dates.ts";
import { taskReminders } from "#client/model/todos/todo_reminders.ts";
import { type StoredDocument, U_LAST_UPDATE_TIME } from "#client/records/document_fields.ts";
import { isRecord } from "#client/runtime/values/records.ts";
import { coreUserSettings } from "#client/settings/core_user_settings.ts";
import { UserDataStoreUtils } from "#client/settings/user_data_store.ts";
import { accountKnowledgeBases } from "#client/storage/backend/sign_in.ts";
import type { ClientCollection } from "#client/storage/documents/client_collection.ts";
import type { DocumentCollection } from "#client/storage/documents/document_collection.ts";
import { getSettingsCollection } from "#client/storage/documents/settings_stores.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { knowledgeBaseLists } from "#client/storage/needs.ts";

/** The account's list of knowledge bases is about this computer. */
const OWN_LIST = "knowledgeBases";
/** What they have stored is in no list, and may be worth more than any setting. */
const isOfPlugin = (key: string) => key.startsWith("plugin|") || key.startsWith("pluginSetting.");

/** All of them share the settings of the account. */
export async function hasOtherKnowledgeBases(knowledgeBaseId: string): Promise<boolean> {
  await UserDataStoreUtils.waitUntilLoaded({ stores: ["Local", "Sync"] });
  const { synced, local } = knowledgeBaseLists();
  return [...accountKnowledgeBases(), ...synced(), ...local()].some(({ _id }) => _id !== knowledgeBaseId);
}

/**
 * One for each key. Two devices that wrote a new setting at the same time have made a document each: the later one counts, and where
 * values have entries, such as one for each day, they are in both.
 */
function withoutTwins(documents: readonly StoredDocument[]): StoredDocument[] {
  const hasEntries = (value: unknown): value is object =>
    isRecord(value) && Object.values(value).every((entry) => isRecord(entry) && "v" in entry);
  const timeOf = (setting: StoredDocument) => setting[U_LAST_UPDATE_TIME] ?? 0;
  const byKey = new Map<string, StoredDocument>();
  for (const setting of documents.toSorted((one, other) => timeOf(one) - timeOf(other))) {
    const [before, value] = [byKey.get(setting.key)?.value, setting.value];
    const areJoined = hasEntries(before) && hasEntries(value);
    byKey.set(setting.key, areJoined ? { ...setting, value: { ...before, ...value } } : setting);
  }
  return [...byKey.values()];
}

/** `notes`: the ids of those that the backup has brought to this knowledge base. */
export async function restoreSettingsOfAccount(
  documents: readonly StoredDocument[],
  knowledgeBaseId: string,
  notes: ReadonlySet<string>,
): Promise<void> {
  const isShared = await hasOtherKnowledgeBases(knowledgeBaseId);
  const { upcomingExams } = coreUserSettings;
  const restored = documents.flatMap((setting) => {
    if (setting.key === OWN_LIST) return [];
    if (setting.key !== upcomingExams.keyInDb) return setting;
    const ofBackup = ((setting.value ?? []) as UpcomingExam[]).filter(({ zibId }) => notes.has(zibId));
    const ofOthers = (upcomingExams.getNonReactive() as UpcomingExam[]).filter(({ owner, zibId }) =>
      owner ? owner !== knowledgeBaseId : !notes.has(zibId),
    );
    return { ...setting, value: [...ofOthers, ...ofBackup.map((exam) => ({ ...exam, owner: knowledgeBaseId }))] };
  });
  const mayRemove = (key: string) => !isShared && key !== OWN_LIST && !isOfPlugin(key);
  await restoreSettings(getSettingsCollection("Sync"), restored, mayRemove);
}

/** Of upgrades that the notes of this knowledge base have been through. */
const isMark = (key: string) => /^(hasMigratedAccountV|hasRun)/.test(key);

interface AddedSettings {
  knowledgeBaseId: string;
  /** What notes and schedulers of the backup are here. */
  idOf(id: string): string | undefined;
  /** Whether the note, by its id here, has come just now. */
  isNew(id: string): boolean;
  /** No note was here before. */
  wasEmpty: boolean;
}

/**
 * What a knowledge base has of its own, such as goals and streaks, stays as it is beside added notes: only their reminders come
 * along. Where somebody goes on with their notes in a new one, it comes with them.
 */
export async function addSettings(
  documents: readonly StoredDocument[],
  { knowledgeBaseId, idOf, isNew, wasEmpty }: AddedSettings,
): Promise<void> {
  const translated = withoutTwins(documents).map(({ key, value }) => {
    // Some keys hold an id with something behind it.
    const text = JSON.stringify(value ?? null).replace(/\w+/g, (word) => idOf(word) ?? word);
    return { key, value: JSON.parse(text) } as unknown as StoredDocument;
  });
  const settings = getSettingsCollection("SyncKB", knowledgeBaseId);
  if (wasEmpty) {
    await restoreSettings(
      settings,
      translated.filter(({ key }) => !isMark(key)),
      () => false,
    );
    return;
  }
  const reminders = translated.find(({ key }) => key === taskReminders.keyInDb)?.value ?? {};
  const added = Object.entries(reminders).filter(([key]) => isNew(key.split(":")[0]!));
  if (added.length === 0) return;
  const own = (await taskReminders.getFromDb({ owner: knowledgeBaseId })) || {};
  await taskReminders.set({ ...(Object.fromEntries(added) as typeof own), ...own }, { owner: knowledgeBaseId });
}

/** Those that the backup doesn't name are at their defaults again. A backup of one document has none at all. */
export async function restoreSettings(
  settings: DocumentCollection,
  documents: readonly StoredDocument[],
  mayRemove: (key: string) => boolean = () => true,
): Promise<void> {
  if (documents.length === 0) return;
  const collection = settings as ClientCollection;
  await collection.waitUntilReactiveStoreLoaded();
  const keys = new Set(documents.map(({ key }) => key));
  await writeGuarantee("restoreSettings", { pauseUndoRedo: true }, async () => {
    for (const { key, value } of withoutTwins(documents)) {
      const own = collection.findOne({ key }, { useIndex: "key" }) as StoredDocument | undefined;
      if (own) await collection.update(own._id, { $set: { value }, key });
      else await collection.insert({ key, value });
    }
    const others = collection.findAllNonReactive().filter(({ key }) => !keys.has(key) && mayRemove(key));
    for (const { _id } of others) await collection.remove(_id);
  });
}
