import { createSetting } from "#client/settings/setting_definition.ts";
import { SettingSyncType } from "#client/storage/documents/settings_stores.ts";

/** The user may want every letter to count, or an AI to judge what differs. */
export type Fuzziness = "none" | "fuzzy_match" | "ai";

const syncType = SettingSyncType.Sync;
const flag = (key: string, defaultValue: boolean) => createSetting<boolean>({ key, syncType, defaultValue });

/** What the user has chosen for practice. */
export const queueSettings = {
  /** Which relations bring cards together. Without any, they come in a mixed order. */
  clusterReferences: flag("clusterReferences", true),
  clusterTypeParents: flag("clusterTypeParents", true),
  clusterDocuments: flag("clusterDocuments", true),
  clusterHierarchies: flag("clusterHierarchies", false),
  /** What a card refers to is asked before it. */
  injectDependenciesFirstInQueue: flag("injectDependenciesFirstInQueue", true),

  numTimesUsedPracticeInOrder: createSetting<number>({ key: "numTimesUsedPracticeInOrder", syncType, defaultValue: 0 }),

  /** For all cards. Notes can ask for it too. */
  queueTypeAnswer: flag("queueTypeAnswer", false),
  typeInAnswerFuzziness: createSetting<Fuzziness>({
    key: "typeInAnswerFuzziness",
    syncType,
    defaultValue: "fuzzy_match",
    validateFn: (value) => value === "none" || value === "fuzzy_match" || value === "ai",
  }),

  /** Whose pictures stand in the messages of the compact practice: several of a kind, such as "dogs", or "none". */
  GIFsInQueue: createSetting<string>({ key: "GIFsInQueue", syncType, defaultValue: "none" }),

  /** Only on the first of April. */
  aprilFoolsAutoTypeAnswer: flag("aprilFoolsAutoTypeAnswer", false),
  aprilFoolsAutoTypeAnswerAcknowledgedPrompt: flag("aprilFoolsAutoTypeAnswerAcknowledgedPrompt", false),

  /** Of what an AI has to say about a card. */
  enableFlashcardInsightsInQueue: createSetting<"disableForAll" | "enable" | "enableForForgottenCards">({
    key: "enableFlashcardInsightsInQueue",
    syncType,
    defaultValue: "enable",
  }),

  /** Without a choice it depends on the account: ask `getBeautifulQueueContent`. */
  beautifulQueueContent: createSetting<boolean>({ key: "beautifulQueueContent", syncType }),
  hasSeenBeautifulQueueIntroPopup: flag("hasSeenBeautifulQueueIntroPopup", false),
  hasSeenSwipeToAnswerInstructions: flag("hasSeenSwipeToAnswerInstructions", false),
  /** The learning day, by its date bucket. */
  examWarningsSkippedOn: createSetting<string>({ key: "examWarningsSkippedOn", syncType: SettingSyncType.Local }),
  hasChosenBeautifulQueueGradingButtons: flag("hasChosenBeautifulQueueGradingButtons", false),
};

export function allClustersDisabled(): boolean {
  const { clusterDocuments, clusterHierarchies, clusterReferences, clusterTypeParents } = queueSettings;
  const kinds = [clusterDocuments, clusterHierarchies, clusterReferences, clusterTypeParents];
  return !kinds.some((kind) => kind.getNonReactive());
}
