import { z } from "zod";
import type { ArticleVersion } from "#client/cards/article_cards.ts";
import { marksOnTextItem } from "#client/editor/line/items/items.ts";
import { nameOfStoredFile } from "#client/model/files/stored_files.ts";
import { withoutErasedItems } from "#client/model/payloads/erased_items.ts";
import {
  isBuiltInPowerupCode,
  powerupAllowsImportFromArticle,
  powerupSlotDefinitions,
  powerupSlotKey,
} from "#client/model/powerups/registry.ts";
import { loadReferencedZibs } from "#client/model/rich_text/plain_text.ts";
import { textToPublish } from "#client/model/zib/shared_text.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { RichTextElementKind, RichTextMark, type ZibElement } from "#client/records/rich_text.ts";
import { type ZibDocument, type ZibField, ZibFieldKeys, ZibFieldSchema } from "#client/records/zib_fields.ts";
import { isRecord } from "#client/runtime/values/records.ts";
import { addressOfUserFile } from "#client/storage/backend/file_uploads.ts";

const {
  AI_DATA,
  APPLIED_POWERUPS,
  ARTICLE,
  DISABLE_FORWARD_CARD,
  GENERATE_CARDS_FOR_COLUMN,
  KEY,
  PARENT,
  PORTAL_DIRECTLY_INCLUDED_ZIB,
  PORTAL_EXPANDED_ZIB,
  POWERUP_SLOTS,
  QUEUE_IS_EXPANDED_RAW,
  SHARED_ARTICLE_SOURCE_TEXT,
  SOURCE_SENTENCE,
  TYPE_PARENT_DICT,
  VALUE,
} = ZibFieldKeys;

/** About the person who wrote it. */
const kept: readonly string[] = [AI_DATA, ARTICLE, QUEUE_IS_EXPANDED_RAW, SHARED_ARTICLE_SOURCE_TEXT, SOURCE_SENTENCE];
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

/** Of pictures, sounds and links. */
export const addressFields: readonly string[] = ["url", RichTextMark.INLINE_LINK_URL];

/** Of a stroke: a full canvas has megabytes of them. */
const POINTS = "p";

/** Styles would apply to the whole window of whoever reads it. */
const isPublishedPowerup = (code: string) =>
  isBuiltInPowerupCode(code) && code !== BuiltInPowerupCode.CustomCSS && powerupAllowsImportFromArticle(code) !== false;

const { Class, Document, EditLater } = PowerupSlotCodes;
const DOCUMENT_STATUS = `${BuiltInPowerupCode.Document}_${Document.Status}`;
/** Of a course, what was found in its files and recordings, and who attends it; and what the author still means to change. */
const notesToSelf = new Set<string>([
  ...Object.values(Class).map((code) => `${BuiltInPowerupCode.Class}_${code}`),
  ...[Document.FolderClassId, Document.FolderClassName].map((code) => `${BuiltInPowerupCode.Document}_${code}`),
  `${BuiltInPowerupCode.EditLater}_${EditLater.Message}`,
]);

/** Such as whether they practise it now. */
const isOfAuthor = (slot: string) => {
  if (notesToSelf.has(slot)) return true;
  const end = slot.lastIndexOf("_");
  const definition = powerupSlotDefinitions.get(powerupSlotKey(slot.slice(0, end), slot.slice(end + 1)));
  return definition?.dontPublishToSharedArticle === true;
};

type Entries = Record<string, unknown>;

const notesOfLearning = [BuiltInPowerupCode.LearnPDFContent, BuiltInPowerupCode.InteractiveLearnSectionLesson];
/** A hidden note with somebody's quizzes or lessons. */
const isOfLearning = (document: Entries) =>
  notesOfLearning.some((code) => (document[APPLIED_POWERUPS] as ZibDocument["applied_powerups"])?.[code]?.v);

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
  const collection = getZibCollection(root.owner);
  const storedOf = ({ _id }: ZibObject) => collection.findOneRaw(_id) as Entries;
  const hidden = new Set<string>();
  const below = (await root.allDescendantsAsync()).filter((note) => {
    const isHidden = isOfLearning(storedOf(note)) || hidden.has(note.parent!);
    if (isHidden) hidden.add(note._id);
    return !isHidden;
  });
  const notes = [root, ...below];
  const ids = new Set(notes.map(({ _id }) => _id));
  const columns = await Promise.all(notes.map((note) => note.getSlotThisRepresentsAsync()));
  const published = notes.map((note, i) => {
    const fields = publishedFieldsOf(storedOf(note), (id) => ids.has(id));
    const texts = { [KEY]: note.key ?? [], ...(note.value && { [VALUE]: note.value }) };
    const column = columns[i];
    // Without its column, the value of a property is a front and a back, which readers would be asked for.
    const isOnlyValue = column && !ids.has(column._id) && !column[GENERATE_CARDS_FOR_COLUMN];
    const settings = isOnlyValue ? { [DISABLE_FORWARD_CARD]: true } : {};
    return withoutErasedItems({ ...fields, ...texts, ...settings, [PARENT]: note === root ? null : note.parent });
  });
  const named = new Set<string>();
  for (const fields of published) addNamedNotes(fields, named);
  const elsewhere = [...named].filter((id) => !ids.has(id));
  const references = elsewhere.map((_id) => ({ i: RichTextElementKind.ZIB, _id }));
  await loadReferencedZibs(references, root.owner);
  return published.map((fields) => forOthers(fields, root, new Set(elsewhere)) as Entries);
}

const namedNoteOf = (value: unknown): string | undefined =>
  isRecord(value) && value.i === RichTextElementKind.ZIB ? (value._id as string) : undefined;

/** Also in drawings, on pictures and in properties. */
function addNamedNotes(value: unknown, named: Set<string>): void {
  if (typeof value !== "object" || value === null) return;
  const id = namedNoteOf(value);
  if (id) named.add(id);
  for (const [key, part] of Object.entries(value)) if (key !== POINTS) addNamedNotes(part, named);
}

/** Without what only its author's computer can open, and without the times at which it was written. */
function forOthers(value: unknown, root: ZibObject, elsewhere: ReadonlySet<string>): unknown {
  if (Array.isArray(value)) return value.map((part) => forOthers(part, root, elsewhere));
  if (!isRecord(value)) return value;
  if (elsewhere.has(namedNoteOf(value) ?? "")) {
    const item = value as unknown as ZibElement;
    // They get its name, unless it is private.
    const text = textToPublish(root, [item], { pinsAsSeen: true });
    // It may stand in a cloze.
    const marks = text ? marksOnTextItem(item) : {};
    return Object.keys(marks).length > 0 ? { i: RichTextElementKind.TEXT, text, ...marks } : text;
  }
  const fields: Entries = {};
  for (const [key, part] of Object.entries(value)) {
    if (key.endsWith(",u") || key === "uploadDevice") continue;
    const given = key === POINTS ? part : forOthers(part, root, elsewhere);
    // Such as a property that was emptied, or a canvas on which all is erased.
    if (!isRecord(given) || Object.keys(given).length > 0) fields[key] = given;
  }
  // Files of the account are to be had by whoever knows their address.
  for (const field of addressFields) {
    const address = value[field];
    const file = typeof address === "string" ? nameOfStoredFile(address) : undefined;
    if (file) fields[field] = addressOfUserFile(file);
  }
  const { s, v } = value;
  // The value of a property as plain text.
  if (s && Array.isArray(v) && v.some(isRecord)) fields.s = textToPublish(root, v, { pinsAsSeen: true });
  return fields;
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
    for (const child of childIds.get(id) ?? []) if (!isOfLearning(found.get(child)!)) waiting.push(child);
  }
  return [...below].map((id) => {
    const fields = publishedFieldsOf(found.get(id)!, (other) => below.has(other));
    return { ...fields, [PARENT]: id === rootZibId ? null : fields[PARENT] } as unknown as ZibDocument;
  });
}
