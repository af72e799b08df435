import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { columnKindOf } from "#client/records/column_kinds.ts";
import type { RichText } from "#client/records/rich_text.ts";
import { SelectSourceType, ZibType } from "#client/records/stored_codes.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { inSmallLetters } from "#client/runtime/values/texts.ts";
import { withLock } from "#client/runtime/waiting/named_locks.ts";
import { namesOf } from "../merging/aliases.ts";
import * as RichTextStore from "../rich_text/rich_text_store.ts";
import { createChildZib, idForOnly } from "../zib/new_zib.ts";
import { oldestFirst } from "../zib/oldest_first.ts";
import { asyncGetOrCreateZibWithKey, findZibWithKey } from "../zib/zib_by_key.ts";
import { getZibCollection } from "../zib/zib_lookup.ts";
import { defineZibMethods, type ZibObject } from "../zib/zib_object.ts";
import { assignUnusedHighlightColor } from "./option_colors.ts";
import { indexOfNewValue } from "./property_places.ts";

/** Writing the values that a Zib has for the properties of its tags. */
export interface PropertyWriting {
  /** A text written to a select property becomes a reference to the option of that name, made if it is missing. */
  setSlotValue(slotId: string, value: RichText): Promise<void>;
  /** Callers at the same time get the same child. `create` makes a missing one in its own way. */
  getOrCreateSlotChildAsync(slotId: string, create?: () => Promise<ZibObject>): Promise<ZibObject>;
  /** Called on a select property: a text with one reference to the option. An empty text stays empty. */
  getOrCreatePropertyOptionWithText(text: RichText): Promise<RichText>;
  /** Called on a child that began to stand for a property: it takes over what the property says of its values. */
  setZibTypeAndCardDirectionForSlotInstance(): Promise<void>;
}

declare module "../zib/zib_object.ts" {
  interface ZibObject extends PropertyWriting {}
}

const { FIELD_TYPE, GENERATE_CARDS_FOR_COLUMN, IS_NOT_SHOWN_IN_EDITOR, KEY, SELECT_SOURCE_TYPE, VALUE } = ZibFieldKeys;

export const isSelectProperty = (slot: ZibObject): boolean => columnKindOf(slot[FIELD_TYPE]).content === "options";

/** Its values are notes that stand elsewhere, and not options of its own. */
export const isNoteProperty = (slot: ZibObject): boolean =>
  isSelectProperty(slot) && (slot[SELECT_SOURCE_TYPE] ?? SelectSourceType.Enum) !== SelectSourceType.Enum;

/** What all notes have that may be values of the property. */
export const selectTagIdOf = (slot: ZibObject): string | undefined =>
  slot[SELECT_SOURCE_TYPE] === SelectSourceType.Relation
    ? slot.getPowerupPropertyReferencedZibId(BuiltInPowerupCode.Slot, PowerupSlotCodes.Slot.SelectTag)
    : undefined;

defineZibMethods<PropertyWriting>(
  {
    write: [
      "setSlotValue",
      "getOrCreateSlotChildAsync",
      "getOrCreatePropertyOptionWithText",
      "setZibTypeAndCardDirectionForSlotInstance",
    ],
  },
  {
    async setSlotValue(slotId, value) {
      const child = await this.getOrCreateSlotChildAsync(slotId);
      const slot = await getZibCollection(this.owner).findOneAsync(slotId);
      if (!slot) return;
      const wasEmpty = !child.value?.length;
      const stored = isSelectProperty(slot) ? await slot.getOrCreatePropertyOptionWithText(value) : value;
      await child.update({ [VALUE]: stored });
      // A card that somebody has switched off stays so.
      if (slot[GENERATE_CARDS_FOR_COLUMN] && wasEmpty) {
        await child.setCardDirectionFromGenerateCards(slot[GENERATE_CARDS_FOR_COLUMN]);
      }
      await child.markTemplateInstanceAsChangedAfterCreation();
    },
    getOrCreateSlotChildAsync(slotId, create) {
      return withLock(`slotChild:${this.owner}:${this._id}:${slotId}`, async () => {
        const existing = await this.getSlotChildAsync(slotId);
        if (existing) return existing;
        const key = RichTextStore.createRichTextWithSingleReferenceFromId(slotId);
        const createOnly = async () => {
          const fields = { ...(await idForOnly(this.owner, `${this._id}:${slotId}`)), [KEY]: key };
          return createChildZib(this, fields, await indexOfNewValue(this, slotId));
        };
        const child = await (create ?? createOnly)();
        const cards = (await getZibCollection(this.owner).findOneAsync(slotId))?.[GENERATE_CARDS_FOR_COLUMN];
        if (cards) await child.setCardDirectionFromGenerateCards(cards);
        return child;
      });
    },
    async getOrCreatePropertyOptionWithText(text) {
      if (RichTextStore.isRichTextZibReferenceItem(text[0])) return text;
      const name = RichTextStore.toString(text, { knowledgeBaseId: this.owner }).trim();
      if (!name) return [];
      const option = await (isNoteProperty(this) ? noteNamed(name, this) : optionOf(this, [name]));
      return RichTextStore.createRichTextWithSingleReference(option);
    },
    async setZibTypeAndCardDirectionForSlotInstance() {
      const slot = await this.getSlotThisRepresentsAsync();
      const parent = await this.parentZibAsync();
      await slot?.getAncestorsAsync();
      if (!slot || !parent?.typeParentsInclude(slot.getTagForSlot()?._id)) return;
      await this.setType(ZibType.DESCRIPTOR);
      if (parent[GENERATE_CARDS_FOR_COLUMN]) {
        await this.setCardDirectionFromGenerateCards(slot[GENERATE_CARDS_FOR_COLUMN]);
      }
    },
  },
);

/** What a property can have as its value. Of several, the first one counts. */
class OptionsByName {
  private readonly exact = new Map<string, ZibObject>();
  private readonly inSmallLetters = new Map<string, ZibObject>();
  private readonly byFurtherName = new Map<string, ZibObject>();

  constructor(options: readonly ZibObject[]) {
    for (const option of options) this.add(option);
  }

  add(option: ZibObject): void {
    const [name = "", ...further] = namesOf(option);
    const enter = (names: Map<string, ZibObject>, each: string) => names.has(each) || names.set(each, option);
    enter(this.exact, name);
    enter(this.inSmallLetters, inSmallLetters(name));
    for (const each of further) enter(this.byFurtherName, inSmallLetters(each));
  }

  /** The one that is written so: to others capital letters don't matter, and their further names count. */
  find(name: string): ZibObject | undefined {
    const wanted = inSmallLetters(name);
    return this.exact.get(name) ?? this.inSmallLetters.get(wanted) ?? this.byFurtherName.get(wanted);
  }
}

export type ReadOptions = (slot: ZibObject) => Promise<OptionsByName>;

const readOptions: ReadOptions = async (slot) =>
  new OptionsByName(isNoteProperty(slot) ? await notesFor(slot) : await optionsOf(slot));

/** For who writes many values: looks through the options of each property once. */
export function readingOptionsOnce(): ReadOptions {
  const known = new Map<string, OptionsByName>();
  return async (slot) => {
    const options = known.get(slot._id) ?? (await readOptions(slot));
    known.set(slot._id, options);
    return options;
  };
}

export const findOptionNamed = async (
  name: string,
  slot: ZibObject,
  read = readOptions,
): Promise<ZibObject | undefined> => (await read(slot)).find(name);

/** Behind them those that stand below others. */
async function optionsOf(slot: ZibObject): Promise<ZibObject[]> {
  const options = (await slot.allDescendantsAsync()).filter((zib) => !zib[IS_NOT_SHOWN_IN_EDITOR]);
  const depthOf = ({ parent }: ZibObject) => Number(parent !== slot._id);
  return options.sort((a, b) => depthOf(a) - depthOf(b));
}

async function notesFor(slot: ZibObject): Promise<ZibObject[]> {
  const tag = await getZibCollection(slot.owner).findOneAsync(selectTagIdOf(slot));
  return (await tag?.typeChildrenZibAsync()) ?? [];
}

/** For what was written elsewhere: "done" is the option "Done". A text with one reference to it. */
export async function findOrCreateOption(text: RichText, slot: ZibObject, read = readOptions): Promise<RichText> {
  const isChosen = RichTextStore.isRichTextZibReferenceItem(text[0]);
  const name = isChosen ? "" : RichTextStore.toString(text, { knowledgeBaseId: slot.owner }).trim();
  if (!name) return slot.getOrCreatePropertyOptionWithText(text);
  const options = await read(slot);
  const known = options.find(name);
  if (known) return RichTextStore.createRichTextWithSingleReference(known);
  const reference = await slot.getOrCreatePropertyOptionWithText(text);
  const [madeId] = RichTextStore.getZibIdsFromRichText(reference);
  const made = await getZibCollection(slot.owner).findOneAsync(madeId);
  if (made) options.add(made);
  return reference;
}

async function noteNamed(name: string, slot: ZibObject): Promise<ZibObject> {
  const known = await findOptionNamed(name, slot);
  if (known) return known;
  const tag = await getZibCollection(slot.owner).findOneAsync(selectTagIdOf(slot));
  const made = await asyncGetOrCreateZibWithKey([name], undefined, slot.owner);
  await made.addTypeParent(tag);
  return made;
}

function optionOf(slot: ZibObject, name: RichText): Promise<ZibObject> {
  return withLock(`option:${slot.owner}:${slot._id}`, async () => {
    const isNew = !(await findZibWithKey(name, slot._id, slot.owner));
    const found = await asyncGetOrCreateZibWithKey(name, slot._id, slot.owner, { onlyOne: true });
    const options = (await slot.childrenZibAsync()).filter((option) => RichTextStore.equals(option.key, name));
    const [oldest, ...others] = oldestFirst(options);
    if (others.length > 0) await oldest!.mergeAll(others, { askAboutValues: false });
    const option = oldest ?? found;
    // From one that is there already somebody has taken it.
    if (isNew) await assignUnusedHighlightColor(slot, option);
    return option;
  });
}
