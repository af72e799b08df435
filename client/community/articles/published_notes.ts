import { z } from "zod";
import type { ArticleVersion } from "#client/cards/article_cards.ts";
import { nameOfStoredFile } from "#client/model/files/stored_files.ts";
import {
  isBuiltInPowerupCode,
  powerupAllowsImportFromArticle,
  powerupSlotDefinitions,
  powerupSlotKey,
} from "#client/model/powerups/registry.ts";
import { textToPublish } from "#client/model/zib/shared_text.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { type ImageElement, type RichText, RichTextElementKind, type RichTextItem } from "#client/records/rich_text.ts";
import { type ZibDocument, type ZibField, ZibFieldKeys, ZibFieldSchema } from "#client/records/zib_fields.ts";
import { addressOfUserFile } from "#client/storage/backend/file_uploads.ts";

const {
  AI_DATA,
  APPLIED_POWERUPS,
  ARTICLE,
  KEY,
  PARENT,
  PORTAL_DIRECTLY_INCLUDED_ZIB,
  PORTAL_EXPANDED_ZIB,
  POWERUP_SLOTS,
  SHARED_ARTICLE_SOURCE_TEXT,
  TYPE_PARENT_DICT,
  VALUE,
} = ZibFieldKeys;

/** About the person who wrote it. */
const kept: readonly string[] = [AI_DATA, ARTICLE, SHARED_ARTICLE_SOURCE_TEXT];
/** By the ids of other notes: those that are not in the article fall away. */
const namingNotes: readonly string[] = [PORTAL_DIRECTLY_INCLUDED_ZIB, PORTAL_EXPANDED_ZIB, TYPE_PARENT_DICT];
const published = new Set<string>([
  "_id",
  PARENT,
  KEY,
  VALUE,
  ...namingNotes,
  ...Object.values<ZibField>(ZibFieldSchema)
    .filter(({ importConfig, isDerived, key }) => importConfig?.directlyImport && !isDerived && !kept.includes(key))
    .map(({ key }) => key),
]);

const DOCUMENT_STATUS = `${BuiltInPowerupCode.Document}_${PowerupSlotCodes.Document.Status}`;

/** Styles would apply to the whole window of whoever reads it. */
const isPublishedPowerup = (code: string) =>
  isBuiltInPowerupCode(code) && code !== BuiltInPowerupCode.CustomCSS && powerupAllowsImportFromArticle(code) !== false;

/** Such as whether they practise it now. */
const isOfAuthor = (slot: string) => {
  const end = slot.lastIndexOf("_");
  const definition = powerupSlotDefinitions.get(powerupSlotKey(slot.slice(0, end), slot.slice(end + 1)));
  return definition?.dontPublishToSharedArticle === true;
};

type Entries = Record<string, unknown>;
const pickEntries = (entries: unknown, isKept: (key: string) => boolean): Entries =>
  Object.fromEntries(Object.entries((entries ?? {}) as Entries).filter(([key]) => isKept(key.split(",", 1)[0]!)));

/** What of a note goes into an article, and what of an article's note is taken from it: both ends keep to it. */
function publishedFieldsOf(document: Entries, isInArticle: (zibId: string) => boolean): Entries {
  const fields = pickEntries(document, (field) => published.has(field));
  for (const field of namingNotes) if (fields[field]) fields[field] = pickEntries(fields[field], isInArticle);
  const slots = Object.keys((fields[POWERUP_SLOTS] ?? {}) as Entries);
  // A document becomes a deck when its author chooses how to practise it.
  const isOwnDeck = (code: string) =>
    code === BuiltInPowerupCode.Deck && slots.every((slot) => !slot.startsWith(`${code}_`) || isOfAuthor(slot));
  const isPublic = (code: string) => isPublishedPowerup(code) && !isOwnDeck(code);
  const codes = Object.keys((fields[APPLIED_POWERUPS] ?? {}) as Entries).filter(isPublic);
  if (fields[APPLIED_POWERUPS]) fields[APPLIED_POWERUPS] = pickEntries(fields[APPLIED_POWERUPS], isPublic);
  if (fields[POWERUP_SLOTS]) {
    const isPublicSlot = (slot: string) => codes.some((code) => slot.startsWith(`${code}_`)) && !isOfAuthor(slot);
    const publicSlots = pickEntries(fields[POWERUP_SLOTS], isPublicSlot);
    // Pinned or finished it is for its author.
    if (publicSlots[DOCUMENT_STATUS]) publicSlots[DOCUMENT_STATUS] = { v: { v: ["Draft"], s: "Draft" } };
    fields[POWERUP_SLOTS] = publicSlots;
  }
  return fields;
}

/** The document with everything below it, as others may have it. */
export async function notesToPublish(root: ZibObject): Promise<Entries[]> {
  const notes = [root, ...(await root.allDescendantsAsync())];
  const ids = new Set(notes.map(({ _id }) => _id));
  const isInArticle = (id: string) => ids.has(id);
  const named = notes.flatMap(({ key, value }) => [...(key ?? []), ...(value ?? [])].flatMap(namedNoteOf));
  await getZibCollection(root.owner).findManyAsync(named.filter((id) => !ids.has(id)));
  const textFor = (text: RichText | null | undefined) =>
    text?.map((item): RichTextItem => {
      const [id] = namedNoteOf(item);
      // Others can't open it: they get its name, unless it is private.
      if (id && !ids.has(id)) return textToPublish(root, [item]);
      return withPublicAddress(item);
    });
  return notes.map((note) => {
    const fields = publishedFieldsOf(getZibCollection(root.owner).findOneRaw(note._id) as Entries, isInArticle);
    return {
      ...fields,
      [KEY]: textFor(note.key) ?? [],
      ...(note.value && { [VALUE]: textFor(note.value) }),
      [PARENT]: note === root ? null : note.parent,
    };
  });
}

const namedNoteOf = (item: RichTextItem): string[] =>
  typeof item === "object" && item.i === RichTextElementKind.ZIB ? [item._id] : [];

/** Files of the account are to be had by whoever knows their address. */
function withPublicAddress(item: RichTextItem): RichTextItem {
  if (typeof item !== "object" || !("url" in item) || !item.url) return item;
  const name = nameOfStoredFile(item.url);
  const { uploadDevice: _, ...element } = item as ImageElement;
  return name ? { ...element, url: addressOfUserFile(name) } : element;
}

const richText = z.array(z.union([z.string(), z.looseObject({ i: z.string() })]));
const strangersNote = z.looseObject({
  _id: z.string().min(1),
  [PARENT]: z.string().nullish(),
  f: z.string().nullish(),
  [KEY]: richText.nullish(),
  [VALUE]: richText.nullish(),
});

/** Strangers wrote it: only what is below its first note is taken, and of that only what a note of an article can have. */
export function notesOfArticle({
  rootZibId,
  zib,
}: Pick<ArticleVersion, "rootZibId"> & { zib?: unknown }): ZibDocument[] {
  const found = new Map<string, Entries>();
  for (const each of Array.isArray(zib) ? zib : []) {
    const { data } = strangersNote.safeParse(each);
    if (data) found.set(data._id, data);
  }
  const childIds = new Map<unknown, string[]>();
  for (const [id, { [PARENT]: parent }] of found) {
    const siblings = childIds.get(parent);
    if (siblings) siblings.push(id);
    else childIds.set(parent, [id]);
  }
  const below = new Set<string>();
  const waiting = found.has(rootZibId) ? [rootZibId] : [];
  for (let id = waiting.pop(); id !== undefined; id = waiting.pop()) {
    if (below.has(id)) continue;
    below.add(id);
    for (const child of childIds.get(id) ?? []) waiting.push(child);
  }
  return [...below].map((id) => {
    const fields = publishedFieldsOf(found.get(id)!, (other) => below.has(other));
    return { ...fields, [PARENT]: id === rootZibId ? null : fields[PARENT] } as unknown as ZibDocument;
  });
}
