import { getOrCreateDailyDocument } from "#client/model/daily/daily_documents.ts";
import { asyncGetOrCreateZibWithKey } from "#client/model/zib/zib_by_key.ts";
import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { incrementRecencyFrequency } from "#client/search/search_cache.ts";
import type { SearchHit, ZibHit } from "#client/search/search_hits.ts";
import { editingSettings } from "#client/settings/editing_settings.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import type { EmojiHit } from "#client/ui/pickers/emojis.ts";
import { CommandLookup } from "../commands/command_lookup.ts";
import type { HierarchyEditorTreeController as Outline } from "../outline/controller.ts";
import { showBeside } from "../outline/editing/portal_lines.ts";
import type { CaretMenuOptions } from "./caret_menus.ts";
import type { DayHit } from "./days.ts";
import { PendingReference } from "./pending_reference.ts";
import { type RecentChoices, recentPortals, recentReferences, recentTags } from "./recent_choices.ts";
import type { Choice } from "./search_menu.ts";

export type ChoiceAt<Hit> = (options: CaretMenuOptions) => Choice<Hit>;

export const insertReference: ChoiceAt<SearchHit> = (options) => (typed, likely) => {
  for (const event of ["ZibReferenceCreated", "createReference"]) void recordUsage(event);
  const words = options.lookup.selectedWords;
  const pending = new PendingReference(options, words ?? likely?.text ?? typed.query);
  return async (hit) => {
    if (hit?.type === "newZib") return recentReferences.add(await pending.makeNote(hit.text));
    if (!hit) return pending.becomeText(typed.trigger + typed.query);
    noteChosen(hit, options.outline);
    recentReferences.add(hit.zibId);
    const aliasId = hit.aliasId ?? (words && (await aliasOf(hit.zibId, words, options.outline)));
    await pending.settle({ _id: hit.zibId, ...(aliasId && { aliasId }) });
  };
};

/** The page of a day. It is made when the first reference to it is. */
export const insertDay: ChoiceAt<DayHit> = (options) => (typed, likely) => {
  const pending = new PendingReference(options, likely?.text ?? typed.query);
  return async (hit) => {
    const day = hit && (await getOrCreateDailyDocument(hit.date, options.outline.notes.knowledgeBaseId));
    if (day) await pending.settle({ _id: day._id });
    else await pending.becomeText(typed.trigger + typed.query);
  };
};

/** As a sign in the text or, for users who want that, as a reference to a note that gathers its uses. */
export const insertEmoji: ChoiceAt<EmojiHit> = (options) => (typed, likely) => {
  const pending = new PendingReference(options, likely?.text ?? typed.query);
  return async (hit) => {
    if (!hit || !editingSettings.insertEmojisAsReferences.getNonReactive()) {
      return pending.becomeText(hit?.text ?? typed.trigger + typed.query);
    }
    const zib = await writeGuarantee("insertEmoji", async () => {
      const found = await asyncGetOrCreateZibWithKey([hit.text], undefined, options.outline.notes.knowledgeBaseId);
      await found.addPowerupByCode(BuiltInPowerupCode.Emoji);
      return found;
    });
    await pending.settle({ _id: zib._id });
  };
};

export const addTag: ChoiceAt<SearchHit> =
  ({ lookup, outline }) =>
  () => {
    const line = new CommandLookup(outline);
    const taken = lookup.take();
    return async (hit) => {
      await taken;
      const aliasId = hit?.type === "zib" ? hit.aliasId : undefined;
      if (!hit) return;
      await line.write("addTag", async ([zib]) =>
        zib?.addTypeParent(await findOrCreate(hit, recentTags, outline), false, aliasId),
      );
    };
  };

/** Shows the note in a portal behind the line, or before an empty one, in which the user goes on. From a title, first below it. */
export const insertPortal: ChoiceAt<SearchHit> =
  ({ lookup, outline }) =>
  () => {
    const line = new CommandLookup(outline);
    const [node] = line.nodes;
    const addAsChildOfSourceId = lookup.purpose.isForChild || line.isInTitle;
    const taken = lookup.take();
    // The user types on while the rest is written.
    const offset = addAsChildOfSourceId || outline.edits.isEmpty(node) ? 0 : 1;
    return async (hit) => {
      await taken;
      if (!hit) return;
      await line.write("insertPortal", async ([zib]) => {
        const root = line.findZib(node.portalId);
        const options = { forceAddPortal: true, addAsChildOfSourceId };
        const shown = await findOrCreate(hit, recentPortals, outline);
        const portal = await root?.makeVisibleInDocumentOrCreatePortal(zib?._id, shown, offset, options);
        if (portal) await showBeside(portal, node, offset);
      });
    };
  };

/** Selected words stay what they are in a text that now refers to the note. */
async function aliasOf(zibId: string, words: string, outline: Outline): Promise<string | undefined> {
  const alias = await writeGuarantee("nameReference", async () =>
    (await readZib(outline, zibId))?.getOrCreateAliasWithText([words]),
  );
  return alias?.aliasId;
}

async function findOrCreate(hit: SearchHit, recent: RecentChoices, outline: Outline): Promise<ZibObject | undefined> {
  if (hit.type === "zib") noteChosen(hit, outline);
  const zib =
    hit.type === "zib"
      ? await readZib(outline, hit.zibId)
      : await asyncGetOrCreateZibWithKey([hit.text], undefined, outline.notes.knowledgeBaseId);
  if (zib) recent.add(zib._id);
  return zib;
}

/** Searches also find what this window has never shown. */
function readZib({ notes }: Outline, zibId: string): Promise<ZibObject | undefined> {
  return getZibCollection(notes.knowledgeBaseId).findOneAsync(zibId);
}

/** It is found earlier from now on. */
function noteChosen({ zibId }: ZibHit, { notes }: Outline): void {
  void incrementRecencyFrequency(zibId, notes.knowledgeBaseId);
}
