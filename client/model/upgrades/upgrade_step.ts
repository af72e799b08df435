export interface UpgradeContext {
  knowledgeBaseId: string;
}

export type UpgradeAction = (context: UpgradeContext) => Promise<unknown>;

export interface GlobalUpgrade {
  name: string;
  action: UpgradeAction;
}
