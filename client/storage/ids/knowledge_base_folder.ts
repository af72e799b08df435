import { launchFacts } from "#libs/shared/launch_facts.ts";
import { isNotedInFormerHome } from "#libs/shared/moved_home.ts";
import { account, desktopFolders, knowledgeBaseLists } from "../needs.ts";
import { getDatabaseName } from "./database_name.ts";
import type { KnowledgeBaseRecord } from "./knowledge_base_forms.ts";
import { type KnowledgeBaseId, resolveKnowledgeBaseId } from "./knowledge_base_id.ts";

/** Holds the folders of all databases that have no other place. */
export function getDatabasesFolderPath(): string {
  const { home, separator } = desktopFolders();
  return home() + separator + launchFacts.databasesFolder;
}

/** The folder in which the desktop keeps a database, its media and its backups. */
export function getKnowledgeBaseFolderPath(databaseName: string): string {
  return getDatabasesFolderPath() + desktopFolders().separator + databaseName.replace(/[\s/]/g, "_");
}

/** The folder of a knowledge base on this computer, or nothing when no list names it. */
export function getLocalKnowledgeBaseDirectory(id: KnowledgeBaseId | undefined): string | undefined {
  const resolved = resolveKnowledgeBaseId(id);
  const { synced, local } = knowledgeBaseLists();
  const isOfAccount =
    resolved === resolveKnowledgeBaseId(account().userId()) || synced().some((record) => record._id === resolved);
  if (isOfAccount) return getKnowledgeBaseFolderPath(getDatabaseName(resolved));
  const listed = local().find((record) => record._id === resolved);
  return listed?.directory && getListedFolder(listed);
}

/** The folder of a knowledge base that is only on this computer, also after the home folder has got another name. */
export function getListedFolder(record: KnowledgeBaseRecord): string {
  const usualFolder = getKnowledgeBaseFolderPath(getDatabaseName(record._id));
  return !record.directory || isNotedInFormerHome(record, usualFolder) ? usualFolder : record.directory;
}
