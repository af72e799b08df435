import { FIRST_ORDER_KEY } from "#client/model/order_keys.ts";
import { textOfItem } from "#client/model/rich_text/elements.ts";
import { getZibIdsFromRichText } from "#client/model/rich_text/zib_references.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { RichText } from "#client/records/rich_text.ts";
import { ZibType } from "#client/records/stored_codes.ts";
import type { ZibDocument } from "#client/records/zib_fields.ts";
import { getDatabaseCache } from "#client/storage/documents/database_cache.ts";
import { linesBelow, placeLines, wordsOf } from "../writing/known_lines.ts";
import type { Backup } from "./backup_reader.ts";

export type ListedNote = Pick<ZibDocument, "_id" | "srcZibId" | "rcrt" | "singleton_key" | "parent">;

interface MergedBackup {
  backup: Backup;
  notes: readonly ListedNote[];
  /** What notes of the backup are here, by their ids there. Those that prove to be here too are added. */
  matched: Map<string, string>;
  knowledgeBaseId: string;
}

type Texts = Partial<Pick<ZibDocument, "key" | "value" | "type_parents">>;

/** Of the backup. Without texts it is compared with none. */
interface Line {
  id: string;
  orderKey: string;
  texts?: Texts;
}

const PARENTS_AT_ONCE = 200;
/** For a folder: one of them may have moved. */
const NOTES_TO_FOLLOW = 10;
const isFromFile = ({ srcZibId }: ListedNote) => /^(anki|file):/.test(srcZibId ?? "");
const nameOf = (key: RichText | null | undefined) => (key ?? []).map((item) => textOfItem(item) ?? "").join("");
/** Of all that the note refers to, tags included. */
const idsIn = ({ key, value, type_parents }: Texts) => [
  ...getZibIdsFromRichText([...(key ?? []), ...(value ?? [])]),
  ...Object.keys(type_parents ?? {}),
];

/**
 * Answers the order keys of new lines below notes that are here already: what stands together in the backup stays together. What
 * two computers have imported from one file is the same, line by line, with its folders, its tags and the notes that it names.
 * Only within an import: memory lets go of what is read.
 */
export async function placeBesideKnown({
  backup,
  notes,
  matched,
  knowledgeBaseId,
}: MergedBackup): Promise<Map<string, string>> {
  const tree = new NoteTree(notes, matched);
  const parents = tree.parentsOfNewNotes();
  const orderKeys = new Map<string, string>();
  if (parents.size === 0) return orderKeys;

  const lines = new Map<string, Line[]>();
  const names = new Map<string, string>();
  /** By what they refer to. */
  const referring = new Map<string, string[]>();
  const noteReferences = (by: string, texts: Texts) => {
    for (const id of idsIn(texts)) {
      const known = referring.get(id);
      if (!known) referring.set(id, [by]);
      else if (known.length < NOTES_TO_FOLLOW) known.push(by);
    }
  };
  for await (const batch of backup.documents("zib.json")) {
    for (const { _id, parent, f, key, value, type, type_parents } of batch as ZibDocument[]) {
      const isFolder = tree.folders.has(_id);
      if (isFolder) names.set(_id, nameOf(key));
      if (isFolder || (matched.has(_id) && tree.isOfFile(_id))) noteReferences(_id, { key, value, type_parents });
      if (!parent || !parents.has(parent)) continue;
      const isCompared =
        !matched.has(_id) && (tree.isOfFile(parent) || (type === ZibType.PORTAL && tree.folders.has(parent)));
      const line: Line = {
        id: _id,
        orderKey: f ?? FIRST_ORDER_KEY,
        ...(isCompared && { texts: { key, value, type_parents } }),
      };
      lines.set(parent, lines.get(parent) ?? []);
      lines.get(parent)!.push(line);
    }
  }
  for (const { id, texts } of [...lines.values()].flat()) if (texts) noteReferences(id, texts);
  if (referring.size > 0) {
    for await (const batch of backup.documents("zib.json")) {
      for (const { _id, key, value } of batch as ZibDocument[]) {
        if (!referring.has(_id)) continue;
        names.set(_id, nameOf(key));
        // The other one of that name lacks the words behind it: both stay.
        if (value?.length) referring.delete(_id);
      }
    }
  }

  const collection = getZibCollection(knowledgeBaseId);
  const taken = new Set(matched.values());
  const match = (id: string, idHere: string) => {
    matched.set(id, idHere);
    taken.add(idHere);
  };
  // The innermost ones come first.
  for (const [folder, below] of tree.folders) {
    for (const { _id } of below) {
      const parent = await (await collection.findOneAsync(matched.get(_id)))?.parentZibAsync();
      if (!parent || taken.has(parent._id) || nameOf(parent.key) !== names.get(folder)) continue;
      match(folder, parent._id);
      break;
    }
  }

  const wordsHere = async (known: readonly ZibObject[]) => {
    const others = await collection.findManyAsync([...new Set(known.flatMap(idsIn))]);
    const namesHere = new Map(others.map(({ _id, key }) => [_id, nameOf(key)]));
    const wordsOfLine = (line: ZibObject) => wordsOf(line, (id) => namesHere.get(id) ?? "", false);
    return known.map((line) => (taken.has(line._id) ? undefined : wordsOfLine(line)));
  };
  const queue = [...parents].filter((id) => matched.has(id));
  const place = async (id: string) => {
    const parent = await collection.findOneAsync(matched.get(id));
    if (!parent) return;
    const arriving = lines.get(id)!.sort(byOrderKey);
    const known = await linesBelow(parent, arriving.some(({ texts }) => texts) ? wordsHere : undefined);
    const places = placeLines(
      known,
      arriving.map((line) => ({
        id: matched.get(line.id),
        words: line.texts && wordsOf(line.texts, (each) => names.get(each) ?? "", false),
      })),
    );
    for (const [i, line] of arriving.entries()) {
      const { id: idHere, orderKey } = places[i]!;
      if (orderKey !== undefined) orderKeys.set(line.id, orderKey);
      else if (!matched.has(line.id)) {
        match(line.id, idHere);
        if (lines.has(line.id)) queue.push(line.id);
      }
    }
  };
  while (queue.length > 0) {
    await Promise.all(queue.splice(0, PARENTS_AT_ONCE).map(place));
    await getDatabaseCache().releaseUnusedDocsFromMemory("placeBesideKnown");
  }
  // What has lines of its own comes with them, beside the other one.
  for (const { parent } of notes) if (parent) referring.delete(parent);
  for (const [id, by] of referring) {
    const name = names.get(id);
    if (matched.has(id) || !name) continue;
    const here = await collection.findManyAsync(by.flatMap((each) => matched.get(each) ?? []));
    const others = await collection.findManyAsync(here.flatMap(idsIn));
    const same = others.find(({ _id, key }) => !taken.has(_id) && nameOf(key) === name);
    if (same) match(id, same._id);
  }
  return orderKeys;
}

/** Never by `localeCompare`. */
const byOrderKey = ({ orderKey: one }: Line, { orderKey: other }: Line) => (one < other ? -1 : one > other ? 1 : 0);

/** How the notes of a backup stand below each other. */
class NoteTree {
  /** Unknown notes around known ones that came from files, each with some of those. */
  readonly folders = new Map<string, ListedNote[]>();
  private readonly byId: ReadonlyMap<string, ListedNote>;
  private readonly ofFile = new Map<string, boolean>();

  constructor(
    private readonly notes: readonly ListedNote[],
    private readonly matched: ReadonlyMap<string, string>,
  ) {
    this.byId = new Map(notes.map((note) => [note._id, note]));
    let inner = notes.filter((note) => matched.has(note._id) && isFromFile(note));
    // Folders within folders. Damaged notes may stand below themselves.
    while (inner.length > 0) {
      const found = new Set<ListedNote>();
      for (const note of inner) {
        const folder = this.byId.get(note.parent ?? "");
        if (!folder || matched.has(folder._id) || isFromFile(folder)) continue;
        const below = this.folders.get(folder._id);
        if (!below) found.add(folder);
        if (!below) this.folders.set(folder._id, [note]);
        else if (below.length < NOTES_TO_FOLLOW) below.push(note);
      }
      inner = [...found];
    }
  }

  /** Those that are here, or may prove to be. */
  parentsOfNewNotes(): Set<string> {
    const mayBeHere = (id: string) => this.matched.has(id) || this.folders.has(id) || this.isOfFile(id);
    return new Set(
      this.notes.flatMap(({ _id, parent }) =>
        parent && !this.matched.has(_id) && this.byId.has(parent) && mayBeHere(parent) ? parent : [],
      ),
    );
  }

  /** Whether the note, or one that it stands in, came from a file. */
  isOfFile(id: string): boolean {
    const path: string[] = [];
    let at = this.byId.get(id);
    while (at && !this.ofFile.has(at._id)) {
      this.ofFile.set(at._id, isFromFile(at));
      path.push(at._id);
      at = isFromFile(at) ? undefined : this.byId.get(at.parent ?? "");
    }
    const answer = this.ofFile.get(at?._id ?? path.at(-1) ?? "") ?? false;
    for (const each of path) this.ofFile.set(each, answer);
    return answer;
  }
}
