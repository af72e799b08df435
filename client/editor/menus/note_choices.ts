import { getOrCreateDailyDocument } from "#client/model/daily/daily_documents.ts";
import { findDayTitled } from "#client/model/daily/titled_day.ts";
import { keepAsPage } from "#client/model/documents/where_shown.ts";
import { asyncGetOrCreateZibWithKey } from "#client/model/zib/zib_by_key.ts";
import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { incrementRecencyFrequency } from "#client/search/search_cache.ts";
import type { NewZibHit, SearchHit, ZibHit } from "#client/search/search_hits.ts";
import { editingSettings } from "#client/settings/editing_settings.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import type { EmojiHit } from "#client/ui/pickers/emojis.ts";
import { CommandLookup } from "../commands/command_lookup.ts";
import type { Lookup } from "../line/input/inline_lookup.ts";
import { showBeside } from "../outline/editing/portal_lines.ts";
import type { TextOwner } from "../outline/needs.ts";
import type { CaretMenuOptions, TextMenuOptions } from "./caret_menus.ts";
import type { DayHit } from "./days.ts";
import { PendingReference } from "./pending_reference.ts";
import { type RecentChoices, recentPortals, recentReferences, recentTags } from "./recent_choices.ts";
import type { Choice } from "./search_menu.ts";

export type ChoiceAt<Hit, Options extends TextMenuOptions = TextMenuOptions> = (options: Options) => Choice<Hit>;

export const insertReference: ChoiceAt<SearchHit> = (options) => async (typed, found, known) => {
  for (const event of ["ZibReferenceCreated", "createReference"]) void recordUsage(event);
  const { lookup, outline } = options;
  const words = lookup.selectedWords;
  const pending = new PendingReference(options, typed, known);
  const referTo = (hit: ZibHit, aliasId = hit.aliasId) => {
    noteChosen(hit, outline);
    recentReferences.add(hit.zibId);
    return { _id: hit.zibId, ...(aliasId && { aliasId }) };
  };
  if (known?.type === "zib" && !words) return pending.become(referTo(known));
  // Undo leaves the pages of days, as behind "!!". So it is made before the reference is written.
  const withDay = found.then(async (hit) => {
    const isNew = hit?.type === "newZib";
    return { hit, day: isNew ? await findDayTitled(hit.text, outline.notes.knowledgeBaseId) : undefined };
  });
  await pending.settle(withDay, async ({ hit, day }) => {
    if (!hit) return undefined;
    if (hit.type === "zib") return referTo(hit, hit.aliasId ?? (words && (await aliasOf(hit.zibId, words, outline))));
    const _id = day?._id ?? (await pending.getOrCreateNote(hit.text));
    recentReferences.add(_id);
    return { _id };
  });
};

/** The page of a day. It is made when the first reference to it is. */
export const insertDay: ChoiceAt<DayHit> = (options) => async (typed, found, known) => {
  const pending = new PendingReference(options, typed, known);
  const day = found.then((hit) => hit && getOrCreateDailyDocument(hit.date, options.outline.notes.knowledgeBaseId));
  await pending.settle(day, async (zib) => zib && { _id: zib._id });
};

/** As a sign in the text or, for users who want that, as a reference to a note that gathers its uses. */
export const insertEmoji: ChoiceAt<EmojiHit> = (options) => async (typed, found, known) => {
  const pending = new PendingReference(options, typed, known);
  const isReference = editingSettings.insertEmojisAsReferences.getNonReactive();
  if (known && !isReference) return pending.become(known.text);
  await pending.settle(found, async (hit) => {
    if (!hit || !isReference) return hit?.text;
    const zib = await asyncGetOrCreateZibWithKey([hit.text], undefined, options.outline.notes.knowledgeBaseId);
    await zib.addPowerupByCode(BuiltInPowerupCode.Emoji);
    return { _id: zib._id };
  });
};

export const addTag: ChoiceAt<SearchHit, CaretMenuOptions> =
  ({ lookup, outline }) =>
  async (typed, found) => {
    const line = new CommandLookup(outline);
    lookup.removeQuery();
    const add = async ([zib]: ZibObject[]) => {
      const hit = (await found) ?? newNote(typed);
      const aliasId = hit?.type === "zib" ? hit.aliasId : undefined;
      if (hit) await zib?.addTypeParent(await findOrCreate(hit, recentTags, outline), false, aliasId);
    };
    await line.write("addTag", add, undefined, () => found);
  };

/** Shows the note in a portal behind the line, or before an empty one, in which the user goes on. From a title, first below it. */
export const insertPortal: ChoiceAt<SearchHit, CaretMenuOptions> =
  ({ lookup, outline }) =>
  async (typed, found) => {
    const line = new CommandLookup(outline);
    const [node] = line.nodes;
    const addAsChildOfSourceId = lookup.purpose.isForChild || !node.parentNode;
    lookup.removeQuery();
    // The user types on while the rest is written.
    const offset = addAsChildOfSourceId || outline.edits.isEmpty(node) ? 0 : 1;
    const insert = async ([zib]: ZibObject[]) => {
      const hit = (await found) ?? newNote(typed);
      if (!hit) return;
      const root = line.findZib(node.portalId);
      const options = { forceAddPortal: true, addAsChildOfSourceId };
      const shown = await findOrCreate(hit, recentPortals, outline);
      await keepAsPage(shown);
      const portal = await root?.makeVisibleInDocumentOrCreatePortal(zib?._id, shown, offset, options);
      if (portal) await showBeside(portal, node, offset);
    };
    await line.write("insertPortal", insert, undefined, () => found);
  };

/** What was typed must not be lost where searching has failed. */
function newNote({ query }: Lookup): NewZibHit | undefined {
  return query ? { type: "newZib", text: query } : undefined;
}

/** Selected words stay what they are in a text that now refers to the note. */
async function aliasOf(zibId: string, words: string, outline: TextOwner): Promise<string | undefined> {
  const alias = await writeGuarantee("nameReference", async () =>
    (await readZib(outline, zibId))?.getOrCreateAliasWithText([words]),
  );
  return alias?.aliasId;
}

async function findOrCreate(hit: SearchHit, recent: RecentChoices, outline: TextOwner): Promise<ZibObject | undefined> {
  if (hit.type === "zib") noteChosen(hit, outline);
  const zib =
    hit.type === "zib"
      ? await readZib(outline, hit.zibId)
      : await asyncGetOrCreateZibWithKey([hit.text], undefined, outline.notes.knowledgeBaseId);
  if (zib) recent.add(zib._id);
  return zib;
}

/** Searches also find what this window has never shown. */
function readZib({ notes }: TextOwner, zibId: string): Promise<ZibObject | undefined> {
  return getZibCollection(notes.knowledgeBaseId).findOneAsync(zibId);
}

/** It is found earlier from now on. */
function noteChosen({ zibId }: ZibHit, { notes }: TextOwner): void {
  void incrementRecencyFrequency(zibId, notes.knowledgeBaseId);
}
