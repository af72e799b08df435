import { isAiTutorEnabled } from "#client/settings/ai_features.ts";
import { isUserInInteractiveLearnExperiment } from "#client/settings/experiments/feature_switches.ts";
import { createSetting } from "#client/settings/setting_definition.ts";
import { SettingSyncType } from "#client/storage/documents/settings_stores.ts";

const { Sync } = SettingSyncType;

/** Reactive. Some accounts talk about a summary with the tutor, where others are asked questions about it. */
export const isTutorBesideSummary = (): boolean => isAiTutorEnabled() && isUserInInteractiveLearnExperiment();

/** How people like to read summaries. */
export const summarySettings = {
  mode: createSetting<"compact" | "long">({ key: "learnSummaryMode", syncType: Sync, defaultValue: "compact" }),
  fontFamily: createSetting<"sans" | "serif">({
    key: "learnSummaryFontFamily",
    syncType: Sync,
    defaultValue: "sans",
  }),
  /** In pixels. */
  fontSize: createSetting<number>({
    key: "learnSummaryFontSize",
    syncType: Sync,
    defaultValue: 15,
    validateFn: (size) => size >= 10 && size <= 30,
  }),
  /** Times the size of the letters. */
  lineHeight: createSetting<number>({
    key: "learnSummaryLineHeight",
    syncType: Sync,
    defaultValue: 1.6,
    validateFn: (height) => height >= 1 && height <= 3,
  }),
};
