import { getOrCreateDailyDocument } from "#client/model/daily/daily_documents.ts";
import { dayOfTitle } from "#client/model/daily/day_title.ts";
import { keyOfMoment } from "#client/model/order_keys.ts";
import { createChildZib, createZib } from "#client/model/zib/new_zib.ts";
import { asyncGetOrCreateZibWithKey, findZibWithKey } from "#client/model/zib/zib_by_key.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { groupedBy } from "#client/runtime/values/records.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { findNotesNamed } from "#client/search/search.ts";
import { getDateFormatFromDb } from "#client/settings/date_format.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import type { ImportOptions } from "../import_options.ts";
import { FOOTNOTE } from "../line_kind.ts";

/** For who makes many documents in a row: by the id of the given folder and the names below it. */
export type FoundFolders = Map<string, ZibObject>;

/**
 * The document for a file of an import, in folders like its own, below the one that is given. A loose file named after a day is that
 * day's page.
 */
export async function makeDocumentForImportedFile(
  path: string,
  { NoBulletMode, NotionMode }: ImportOptions = {},
  knowledgeBaseId = currentKnowledgeBaseId(),
  given?: ZibObject,
  folders: FoundFolders = new Map(),
  emptyNote?: ZibObject,
): Promise<ZibObject> {
  const names = namesIn(path).map((name) => (NotionMode ? name.replace(/ [\da-f]{32}$/, "") : name));
  const title = names.pop() ?? "";
  await given?.setIsFolder(true);
  const folder = await folderOf(names, knowledgeBaseId, given, folders);
  const day = folder ? undefined : await dayNamed(title);
  const daily = day && (await getOrCreateDailyDocument(day, knowledgeBaseId));
  const fields = { key: [title] };
  const atTop = { ...fields, [ZibFieldKeys.PARENT_FRACTIONAL_INDEX]: keyOfMoment(currentTimeMs()) };
  const empty = daily ? undefined : emptyNote;
  const isOwnFolder = empty !== undefined && empty._id === folder?._id;
  // The folder of other files stays where it is.
  const named = isOwnFolder || !empty?.isFolder() ? empty : undefined;
  if (folder && !isOwnFolder) await named?.setParent(folder);
  await named?.update(folder ? fields : atTop);
  const document =
    daily ?? named ?? (await (folder ? createChildZib(folder, fields) : createZib(knowledgeBaseId, atTop)));
  if (!NotionMode) await document.addPowerupByCode(BuiltInPowerupCode.ImportedDocument);
  await document.setIsDocument(true);
  if (NoBulletMode && !daily) await document.setDocumentLevelNoBulletMode(true);
  await document.update({ [ZibFieldKeys.IS_COLLAPSED]: true });
  return document;
}

const namesIn = (path: string) =>
  path
    .replace(/\.[a-z\d]+$/i, "")
    .split(/[\\/]/)
    .filter((name) => name !== "" && name !== ".");

/** Links may say in which folder a file is: "Methods/Funnel". */
const namesInLinks = (path: string) =>
  namesIn(path).map((_, i, names) => names.slice(i).join("/").trim().toLowerCase());

/** By their paths, what links to these files have made before the files came. */
export async function findEmptyNotes(
  paths: readonly string[],
  knowledgeBaseId: string,
): Promise<Map<string, ZibObject>> {
  const names = new Set(paths.flatMap(namesInLinks));
  const ids: string[] = [];
  // To look each of them up by its key would make the import of thousands take twice as long.
  await findNotesNamed(names, knowledgeBaseId, (_, zibId) => ids.push(zibId));
  const found = new Map<string, ZibObject>();
  for (const zib of await getZibCollection(knowledgeBaseId).findManyAsync(ids)) {
    const hasPowerups = Object.values(zib[ZibFieldKeys.APPLIED_POWERUPS] ?? {}).some((applied) => applied?.v);
    if (zib.parent || hasPowerups || zib.value?.length || (await zib.childrenZibAsync()).length > 0) continue;
    found.set(zib.getKeyAsString().toLowerCase(), zib);
  }
  const byPath = new Map<string, ZibObject>();
  const take = (path: string, name: string) => {
    const zib = byPath.has(path) ? undefined : found.get(name);
    if (zib && found.delete(name)) byPath.set(path, zib);
  };
  // Most links have the name alone. Only of several files with one name, the folder tells which is meant.
  for (const [name, files] of groupedBy(paths, (path) => namesInLinks(path).at(-1) ?? "")) {
    if (files.length === 1) take(files[0]!, name);
    const names = files.map(namesInLinks);
    for (let at = 0; at < Math.max(...names.map(({ length }) => length)); at++)
      for (const [i, file] of files.entries()) take(file, names[i]![at] ?? "");
  }
  return byPath;
}

async function folderOf(
  names: readonly string[],
  knowledgeBaseId: string,
  given: ZibObject | undefined,
  folders: FoundFolders,
): Promise<ZibObject | undefined> {
  let folder = given;
  for (const [depth, name] of names.entries()) {
    const place = JSON.stringify([given?._id, ...names.slice(0, depth + 1)]);
    const known = folders.get(place);
    if (known) {
      folder = known;
      continue;
    }
    folder = await asyncGetOrCreateZibWithKey([name], folder?._id, knowledgeBaseId);
    const orderKey = ZibFieldKeys.PARENT_FRACTIONAL_INDEX;
    if (!folder.parent && !folder[orderKey]) await folder.update({ [orderKey]: keyOfMoment(currentTimeMs()) });
    await folder.setIsFolder(true);
    folders.set(place, folder);
  }
  return folder;
}

/** As programs name the files of their daily notes. */
const dayFormats = ["MMMM D, YYYY", "MMM D, YYYY", "D MMMM YYYY", "YYYY-MM-DD", "YYYY_MM_DD"];

async function dayNamed(title: string): Promise<Date | undefined> {
  const withoutOrdinal = title.replace(/(\d)(?:st|nd|rd|th)\b/, "$1");
  const own = (await getDateFormatFromDb()).replace("Do", "D");
  return [own, ...dayFormats].map((format) => dayOfTitle(withoutOrdinal, format)).find((day) => day !== undefined);
}

/** Gathers the footnotes of a document at its end. Answers them. */
export async function moveFootnotesUnderFootnotesZib(document: ZibObject): Promise<ZibObject[]> {
  const tag = await findZibWithKey([FOOTNOTE], undefined, document.owner);
  const footnotes = tag ? await taggedBelow(document, tag._id) : [];
  if (footnotes.length === 0) return [];
  const place = await asyncGetOrCreateZibWithKey(["Footnotes"], document._id, document.owner);
  for (const [index, footnote] of footnotes.entries()) await footnote.setParent(place, index);
  return footnotes;
}

/** In the order of the text. */
async function taggedBelow(zib: ZibObject, tagId: string): Promise<ZibObject[]> {
  const found: ZibObject[] = [];
  for (const child of await zib.childrenZibAsync()) {
    if (child.typeParentIds().includes(tagId)) found.push(child);
    else found.push(...(await taggedBelow(child, tagId)));
  }
  return found;
}
