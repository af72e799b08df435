/*
 * Carries stored settings from older keys and value shapes over to those in use now, one exported
 * step for each change. Steps that move a choice to a new setting first ask whether that setting
 * was stored at all, because its value alone could be the default. Steps that change a value in
 * place test its shape instead, so a second run finds nothing left to convert. Merging duplicates
 * works on the settings documents themselves, and taking over the knowledge base list needs a
 * signed-in account and an answer from the backend.
 */
import { isRecord } from "#client/runtime/values/records.ts";
import { createSetting, type SettingDefinition } from "#client/settings/setting_definition.ts";
import { findSettingDocuments, type SettingDocument } from "#client/settings/setting_documents.ts";
import { UserDataStore, UserDataStoreUtils } from "#client/settings/user_data_store.ts";
import { callServerApi } from "#client/storage/backend/backend_request.ts";
import { SignInStore } from "#client/storage/backend/sign_in.ts";
import type { DocumentCollection } from "#client/storage/documents/document_collection.ts";
import { getSettingsCollection, SettingSyncType } from "#client/storage/documents/settings_stores.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import type { UpgradeAction, UpgradeContext } from "./upgrade_step.ts";

/**
 * Many of these settings belong to the account or to this computer, while each knowledge base runs the steps: a step must
 * find nothing to do when another one has run it, and never replace what the user has chosen since.
 */

const { Sync } = SettingSyncType;
/**
 * Asks for the stored object rather than comparing values: someone who deliberately chose the
 * default has an object too, and that choice must not be overwritten.
 */
const wasNeverStored = (setting: SettingDefinition<any>, { knowledgeBaseId }: UpgradeContext) =>
  !setting.getObject({ owner: knowledgeBaseId });

export const migrateDarkMode: UpgradeAction = async (context) => {
  const { darkMode, migradeDarkModeToDropdown, oldDarkMode } = UserDataStore;
  const options = { owner: context.knowledgeBaseId };
  // The flag is read and set with the knowledge base as owner, so another knowledge base still
  // gets past this line. There the check on `darkMode` below protects the choice.
  if (migradeDarkModeToDropdown.getNonReactive(options)) return;
  // The old switch only knew dark or not dark, so false becomes "system" and not a light theme.
  if (wasNeverStored(darkMode, context)) await darkMode.set(oldDarkMode.getNonReactive() ? "dark" : "system");
  // Set last: if the write above throws, the flag stays unset and the next run tries again.
  await migradeDarkModeToDropdown.set(true, options);
};

/** Two windows or devices that write a new setting at the same moment make a document each. The newest one counts. */
export const mergeDupeUserDatItems: UpgradeAction = async ({ knowledgeBaseId }) => {
  for (const type of Object.values(SettingSyncType)) {
    const collection = getSettingsCollection(type, knowledgeBaseId) as DocumentCollection<SettingDocument>;
    // A set, because a key stored twice would otherwise be merged twice.
    const keys = new Set(collection.findAllNonReactive().map(({ key }) => key));
    for (const key of keys) {
      const documents = findSettingDocuments(collection, key);
      if (documents.length > 1) await mergeIntoNewest(collection, documents);
    }
  }
};

/**
 * Expects the documents from oldest to newest and takes the last one out of the caller's array, so
 * that `documents` then holds just those to remove.
 */
async function mergeIntoNewest(collection: DocumentCollection, documents: SettingDocument[]): Promise<void> {
  // Collected before `pop`, so the newest value takes part in the merge as well.
  const values = documents.map(({ value }) => value);
  const newest = documents.pop()!;
  await writeGuarantee("mergeDupeUserDatItems", { pauseUndoRedo: true }, async () => {
    // Entries by day or device add up.
    if (values.every((value) => isRecord(value) && Object.values(value).every(isEntry))) {
      // Later values win for each entry: {monday: 1, tuesday: 2} followed by {tuesday: 3} gives
      // monday 1 and tuesday 3. Nothing is summed.
      await collection.update(newest._id, { $set: { value: Object.assign({}, ...values) } });
    }
    // Comes after the update, so older entries are not removed before the newest document holds
    // them. For values of another shape, such as a string, the newest simply stays as it is.
    for (const { _id } of documents) await collection.remove(_id);
  });
}
const isEntry = (value: unknown) => isRecord(value) && "v" in value;

/** The backend knows which knowledge bases the account has. Its list is taken over once on each device. */
export async function fixKBList(): Promise<void> {
  await UserDataStoreUtils.waitUntilLoaded();
  const { fixedKBListMarch2024, knowledgeBases } = UserDataStore;
  // Without a sign-in the flag stays unset, so a later call can still fetch the list.
  if (!SignInStore.get() || fixedKBListMarch2024.getNonReactive()) return;
  const list = await callServerApi("/knowledgebases/fix_kb_list", { method: "POST", data: {} });
  // An account has at least its own.
  if (!Array.isArray(list) || list.length === 0) return;
  // The list goes before the flag: if storing it fails, the next call asks the backend again.
  await knowledgeBases.set(list);
  await fixedKBListMarch2024.set(true);
}

export const swapAIEnablementBoolean: UpgradeAction = async (context) => {
  const { enableAIFeatures, UNSAFE_DEPRECATED_optOutOfAIFeatures: optOut } = UserDataStore;
  // Needs an old choice to carry over and no new one to spare. The old setting is negative and the
  // new one positive, so opting out (true) becomes false.
  if (wasNeverStored(optOut, context) || !wasNeverStored(enableAIFeatures, context)) return;
  await enableAIFeatures.set(!optOut.getNonReactive());
};

export const migratePreviewZibOnHover: UpgradeAction = async () => {
  // Read as unknown because a boolean may still be stored where a string is now expected. Strings
  // are left alone, which makes a second run harmless.
  const value: unknown = UserDataStore.previewZibOnHover.getNonReactive();
  if (typeof value === "boolean") await UserDataStore.previewZibOnHover.set(value ? "queue-and-editor" : "never");
};

const emptyList =
  (setting: SettingDefinition<any[]>): UpgradeAction =>
  async () => {
    // A missing list compares as undefined > 0, which is false, so neither it nor an empty list
    // causes a write.
    if (setting.getNonReactive()?.length > 0) await setting.set([]);
  };
export const clearAiCallLogs = emptyList(UserDataStore.aiCallLogs);
export const clearDeprecatedUserDebugInfo = emptyList(UserDataStore.userDebugInfo);

/** By quiz and question. An answer was once the number of what was chosen. */
export const changeMcqAnswersType: UpgradeAction = async () => {
  const answersByQuiz = UserDataStore.mcqAnswers.getNonReactive();
  if (!isRecord(answersByQuiz)) return;
  const toRecord = (value: unknown): unknown => {
    if (typeof value === "number") return { answerIndex: value, timeTaken: 0, flaggedForReview: false };
    return value;
  };
  // A quiz's answers may be wrapped in `v`. The wrapper keeps its other fields and the inside is
  // converted: {v: {q1: 2}} becomes {v: {q1: {answerIndex: 2, timeTaken: 0, flaggedForReview:
  // false}}}. Answers that are no longer numbers pass through unchanged.
  const convert = (answers: unknown): unknown => {
    if (!isRecord(answers)) return answers;
    if (isRecord(answers.v)) return { ...answers, v: convert(answers.v) };
    return Object.fromEntries(Object.entries(answers).map(([question, answer]) => [question, toRecord(answer)]));
  };
  await UserDataStore.mcqAnswers.set(
    Object.fromEntries(Object.entries(answersByQuiz).map(([quiz, answers]) => [quiz, convert(answers)])),
  );
};

export const fixBadAiLanguageSetting: UpgradeAction = async () => {
  // Turns a stored object such as {value: "de"} into the plain string "de".
  const language: unknown = UserDataStore.overrideAiGenerationLanguage.getNonReactive();
  if (isRecord(language) && language.value)
    await UserDataStore.overrideAiGenerationLanguage.set(String(language.value));
};

export const ensureNoUndefinedAiLanguage: UpgradeAction = async () => {
  const language = UserDataStore.overrideAiGenerationLanguage;
  if (!language.getNonReactive()) await language.set("follow");
};

export const convertMcpModelKindToModel: UpgradeAction = async () => {
  const options = UserDataStore.magicCopyPasteUserOptions.getNonReactive() as Record<string, unknown> | null;
  // `modelKind` is kept by the spread below, so the presence of `model` is what stops a second
  // run.
  if (!options?.modelKind || options.model) return;
  await UserDataStore.magicCopyPasteUserOptions.set({ ...options, model: "gemini-2.5-flash-lite" } as any);
};

export const migrateStreamingTranscriptionLanguagePreference: UpgradeAction = async (context) => {
  const { hasExplicitlySetStreamingTranscriptionLanguage: target, useMultilingualStreamingTranscription } =
    UserDataStore;
  if (wasNeverStored(target, context)) await target.set(useMultilingualStreamingTranscription.getNonReactive());
};

const DEMO_HISTORY_LENGTH = 20;

export const trimDemoHistoryPluginZibData: UpgradeAction = async () => {
  const history = UserDataStore.pluginDemoHistoryZibData;
  const entries = history.getNonReactive();
  // Keeps the entries at the front: of 25, the last 5 go.
  if (entries?.length > DEMO_HISTORY_LENGTH) await history.set(entries.slice(0, DEMO_HISTORY_LENGTH));
};

export const clearCardCacheForStreakEmails: UpgradeAction = () => UserDataStore.cardCacheForStreakEmails.set(null);

export const migrateTextToSpeechVoiceToLocal: UpgradeAction = async (context) => {
  const { textToSpeechVoice, textToSpeechVoiceSynced__DEPRECATED__: synced } = UserDataStore;
  const voice = synced.getNonReactive();
  // An old voice equal to its default says nothing about a choice, so it is not copied.
  if (voice && voice !== synced.defaultValue && wasNeverStored(textToSpeechVoice, context)) {
    await textToSpeechVoice.set(voice);
  }
};

const enableAIImageOcclusion = createSetting({ key: "enableAIImageOcclusion", syncType: Sync, defaultValue: true });

export const migrateAiImageOcclusionFlag: UpgradeAction = async (context) => {
  const { disabledAiFeatures } = UserDataStore;
  // The default is true, so only a stored false counts as switched off. It becomes an entry in the
  // list of disabled features.
  if (enableAIImageOcclusion.getNonReactive() !== false || !wasNeverStored(disabledAiFeatures, context)) return;
  await disabledAiFeatures.set(["ai_image_occlusion"]);
};

const enableConceptHoverUnderlines = createSetting<string>({
  key: "enableConceptHoverUnderlines2",
  syncType: Sync,
  defaultValue: "queue-and-imported-zib",
});

/** One choice of places became a switch for each. */
export const migrateConceptUnderlineLocationSettings: UpgradeAction = async (context) => {
  // "everywhere" turns all three on, "nowhere" turns all three off, and the default
  // "queue-and-imported-zib" leaves just the editor off.
  const places = enableConceptHoverUnderlines.getNonReactive();
  const isSomewhere = places !== "nowhere";
  for (const [setting, isOn] of [
    [UserDataStore.showConceptUnderlinesInEditor, places === "everywhere"],
    [UserDataStore.showConceptUnderlinesInQueue, isSomewhere],
    [UserDataStore.showConceptUnderlinesInAITutor, isSomewhere],
  ] as const) {
    // Stores only what differs from the new default, so the other switches remain unstored.
    if (isOn !== setting.defaultValue && wasNeverStored(setting, context)) await setting.set(isOn);
  }
};
