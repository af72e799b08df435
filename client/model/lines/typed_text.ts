/*
 * Writes what the user typed into a line and carries out what follows from it. updateZibProperties
 * compares the given texts with the stored ones and saves the differences in one update. A new key
 * then goes to followNewKey and a new value to noteValue, which raise the tutorial flags and
 * record usage. Slot, template and card upkeep come last and run even if no text has changed.
 * Whatever describes the former state is read before the update, since afterwards the Zib holds
 * the new texts.
 */
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import type { RichText } from "#client/records/rich_text.ts";
import { PlaceholderType, PortalType, ZibType } from "#client/records/stored_codes.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { WaitableFlag } from "#client/runtime/waiting/waitable_flag.ts";
import { FastSession } from "#client/settings/fast_session.ts";
import { getStoredUsageDataItem, recordUsage } from "#client/settings/usage/record_usage.ts";
import { Trackables } from "#client/settings/usage/trackables.ts";
import type { ChangeSet } from "#client/storage/documents/made_changes.ts";
import { cardUpkeep } from "../card_settings/needs.ts";
import { clozeIdentifiersInText } from "../rich_text/clozes.ts";
import * as RichTextStore from "../rich_text/rich_text_store.ts";
import { hasQueryOfItsOwn, isInQueryLanguage } from "../search_portals/queries.ts";
import { defineZibMethods, type ZibObject } from "../zib/zib_object.ts";

/** Where the text of a line is written, and what follows from a new one. */
export interface TypedText {
  /**
   * What the user typed into the line. A text that is not named stays; an absent value takes the back away. `writtenOn` is
   * what the user saw there, if others may have written meanwhile.
   */
  updateZibProperties(
    texts: { key?: RichText | null; value?: RichText | null },
    writtenOn?: { key: RichText; value?: RichText },
  ): Promise<void>;
}

declare module "../zib/zib_object.ts" {
  interface ZibObject extends TypedText {}
}

/** What the user has done since the page loaded. Tutorials wait for it. */
const hasTypedFrontOfCardFlag = new WaitableFlag("hasTypedFrontOfCardFlag");
const hasCreatedCardFlag = new WaitableFlag("hasCreatedCardFlag");

/**
 * A text has to be longer than this: 250 does not count, 251 does.
 */
const LONG_TEXT = 250;
/**
 * Both sides must reach this length. "ab" with "c" is no definition yet, "ab" with "cd" is one.
 */
const SHORTEST_DEFINED_TEXT = 2;
const { AI_DATA, GENERATE_CARDS_FOR_COLUMN, KEY, PORTAL_TYPE, SPECIAL_PLACEHOLDER_TYPE, VALUE } = ZibFieldKeys;
const { MultiLineCard, SearchPortal } = BuiltInPowerupCode;

defineZibMethods<TypedText>(
  { write: ["updateZibProperties"] },
  {
    async updateZibProperties(texts, writtenOn) {
      FastSession.currentZibBeingEdited.set(this._id);
      // Must be read before the update, because a new key can make the line represent another
      // slot.
      const slotBefore = this.getSlotThisRepresentsId();
      // undefined means that the key does not change, whereas null is a change to no text. The
      // checks below therefore compare with undefined and don't test for truth.
      const newKey = texts.key !== undefined && !RichTextStore.equals(texts.key, this.key) ? texts.key : undefined;
      // Looking for the name tells { value: undefined }, which takes the back away, from a call
      // that says nothing about the back.
      const hasNewValue = "value" in texts && !RichTextStore.equals(texts.value, this.value);
      if (newKey !== undefined || hasNewValue) {
        const isCardItem = this.hasPowerup(MultiLineCard);
        const hadDefinition = hasDefinition(this);
        // A new key also clears the AI data of the line, except on a card item. A new value alone
        // leaves that data in place.
        const changes: ChangeSet = {
          ...(newKey !== undefined && { [KEY]: newKey }),
          ...(newKey !== undefined && !isCardItem && this[AI_DATA] && { [AI_DATA]: undefined }),
          ...(hasNewValue && { [VALUE]: texts.value ?? undefined }),
        };
        await this.update(changes, writtenOn && { writtenOn: { [KEY]: writtenOn.key, [VALUE]: writtenOn.value } });
        if (newKey !== undefined) await followNewKey(this, newKey, isCardItem);
        if (hasNewValue) noteValue(texts.value);
        // Counts the step from no definition to one. Further edits of a line that already has both
        // sides record nothing here.
        if (!hadDefinition && hasDefinition(this)) recordTrackablesOnSetDefinition(this);
        // Recorded only while the count is still 0, so it marks the user's first cloze and not
        // each one.
        if (hasCloze(texts) && getStoredUsageDataItem(Trackables.createCloze).getNonReactive().count === 0) {
          void recordUsage(Trackables.createCloze);
        }
      }
      const slot = await this.getSlotThisRepresentsAsync();
      // Type and card direction are set anew only if the line now represents a different slot than
      // before, and one that generates cards. The call is not awaited, so the rest goes on
      // meanwhile.
      if (slot?.[GENERATE_CARDS_FOR_COLUMN] && slot._id !== slotBefore) {
        void this.setZibTypeAndCardDirectionForSlotInstance();
      }
      await this.markTemplateInstanceAsChangedAfterCreation();
      await cardUpkeep().ensureCardsExistForZib(this);
    },
  },
);

const hasCloze = ({ key, value }: { key?: RichText | null; value?: RichText | null }): boolean =>
  [key, value].some((text) => clozeIdentifiersInText(text).length > 0);

async function followNewKey(zib: ZibObject, key: RichText | null, isCardItem: boolean): Promise<void> {
  // The title becomes the query if it is written in the query language itself, or if the portal
  // has no query of its own. The update is done by now, so getText gives the new title.
  if (zib[PORTAL_TYPE] === PortalType.SEARCH_PORTAL && (isInQueryLanguage(key ?? []) || !hasQueryOfItsOwn(zib))) {
    await zib.setPowerupProperty(SearchPortal, PowerupSlotCodes.SearchPortal.Query, zib.getText());
  }
  if (zib.typeParentIds().length > 0) {
    for (const child of await zib.childrenZibAsync()) {
      // Children that represent slots lose their AI data along with the key above them. The field
      // is checked first, so that the slot is looked up only for children that have such data.
      if (child[AI_DATA] && (await child.getSlotThisRepresentsAsync())) await child.update({ [AI_DATA]: undefined });
    }
  }
  if (!RichTextStore.empty(key)) {
    raise(hasTypedFrontOfCardFlag);
    if (isCardItem) raise(hasCreatedCardFlag);
  }
  if (RichTextStore.length(key) > LONG_TEXT) {
    void recordUsage(Trackables.typingLongParagraph, undefined, { onlyRecordOnce: true });
  }
}

function noteValue(value: RichText | null | undefined): void {
  if (!RichTextStore.empty(value)) raise(hasCreatedCardFlag);
  if (RichTextStore.length(value) > LONG_TEXT) {
    void recordUsage(Trackables.typeLongBackOfCard, undefined, { onlyRecordOnce: true });
  }
}

function hasDefinition({ key, value }: ZibObject): boolean {
  return [key, value].every((text) => RichTextStore.length(text) >= SHORTEST_DEFINED_TEXT);
}

function recordTrackablesOnSetDefinition(zib: ZibObject): void {
  if (zib[SPECIAL_PLACEHOLDER_TYPE] === PlaceholderType.BasicCard) {
    void recordUsage(Trackables.changeBasicCardWorksheetZibValue);
  }
  void recordUsage(Trackables.changeZibValue);
  if (zib.type === ZibType.DESCRIPTOR) {
    void recordUsage(Trackables.changeDescriptorZibValue);
    const indents = [Trackables.indentZib, Trackables.indentZibUnderConcept];
    // A descriptor counts as a made property only if one of the two indent events has been
    // recorded before and the line has a parent.
    const hasIndented = indents.some((event) => getStoredUsageDataItem(event).getNonReactive().count > 0);
    if (hasIndented && zib.parent) void recordUsage(Trackables.makeProperty);
  }
  if (zib.type !== ZibType.CONCEPT) return;
  void recordUsage(Trackables.changeConceptZibValue);
  if (zib.parentZib()?.type === ZibType.CONCEPT) void recordUsage(Trackables.changeNestedConceptZibValue);
}

function raise(flag: WaitableFlag): void {
  // Later edits come through here again, and a flag that is already raised is left alone.
  if (!flag.triggered) flag.set(true);
}
