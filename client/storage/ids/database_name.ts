import type { KnowledgeBaseId } from "./knowledge_base_forms.ts";

export const databaseNamePrefix = "kessaro";
const LEGACY_DATABASE_NAME = "zivado";
const OWNERLESS = "default";

/**
 * What database names depend on besides the owner. Workers cannot read local storage: whoever starts one hands it the
 * window's values. `runPrefix` keeps the databases of automated runs apart.
 */
export const databaseNaming = {
  runPrefix: "",
  legacyDatabaseUserId: readLegacyDatabaseUserId(),
};

export function getDatabaseName(
  owner: KnowledgeBaseId | null | undefined,
  prefix: string = databaseNamePrefix,
): string {
  // Without a legacy user both sides read "null" for the owner "null". Stored files rely on that name.
  if (String(owner) === String(databaseNaming.legacyDatabaseUserId)) return LEGACY_DATABASE_NAME;
  return `${databaseNaming.runPrefix}${prefix}-${owner || OWNERLESS}`;
}

export function getKnowledgeBaseIdFromDatabaseName(databaseName: string): KnowledgeBaseId {
  return databaseName.replace(`${databaseNamePrefix}-`, "");
}

function readLegacyDatabaseUserId(): string | null {
  return typeof window === "undefined" ? null : (window.localStorage?.getItem("legacyDBUserId") ?? null);
}
