export interface UpgradeContext {
  knowledgeBaseId: string;
}

/** What a step answers when it has met data that only a feature can change which this version lacks. */
export const LATER = "later";

export type UpgradeAction = (context: UpgradeContext) => Promise<unknown>;

export interface GlobalUpgrade {
  name: string;
  action: UpgradeAction;
}
