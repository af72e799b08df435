import { createSetting } from "#client/settings/setting_definition.ts";
import { SettingSyncType } from "#client/storage/documents/settings_stores.ts";
import type { Fuzziness } from "./card/typed_answer.ts";

const flag = (key: string, defaultValue: boolean) =>
  createSetting<boolean>({ key, syncType: SettingSyncType.Sync, defaultValue });

/** What the user has chosen for practice. */
export const queueSettings = {
  /** Which relations bring cards together. Without any, they come in a mixed order. */
  clusterReferences: flag("clusterReferences", true),
  clusterTypeParents: flag("clusterTypeParents", true),
  clusterDocuments: flag("clusterDocuments", true),
  /** What a card refers to is asked before it. */
  injectDependenciesFirstInQueue: flag("injectDependenciesFirstInQueue", true),

  numTimesUsedPracticeInOrder: createSetting<number>({
    key: "numTimesUsedPracticeInOrder",
    syncType: SettingSyncType.Sync,
    defaultValue: 0,
  }),

  /** For all cards. Notes can ask for it too. */
  queueTypeAnswer: flag("queueTypeAnswer", false),
  typeInAnswerFuzziness: createSetting<Fuzziness>({
    key: "typeInAnswerFuzziness",
    syncType: SettingSyncType.Sync,
    defaultValue: "fuzzy_match",
    validateFn: (value) => value === "none" || value === "fuzzy_match",
  }),
};
