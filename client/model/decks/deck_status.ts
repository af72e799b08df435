/*
 * Gives each Zib the methods that read and change its standing as a deck. That state lives in the
 * Deck powerup and its Status slot: choosing No Priority takes the powerup away, other statuses
 * store a value and make the Zib a document. A change first settles what happens to an exam date,
 * then writes, then tells the listeners of deckStatusChanged. What the surrounding decks make of a
 * Zib's cards is read from the graph index instead.
 */
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { DeckStatus } from "#client/records/deck_status.ts";
import { X_NUMBER_ID } from "#client/records/document_fields.ts";
import type { RichText } from "#client/records/rich_text.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { EventHub } from "#client/runtime/signals/event_hub.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { DeckActiveStatus } from "#client/storage/tinygraph/graph_codes.ts";
import { Env } from "#libs/shared/env.ts";
import { questions } from "../card_settings/needs.ts";
import * as RichTextStore from "../rich_text/rich_text_store.ts";
import { getZibCollection } from "../zib/zib_lookup.ts";
import { defineZibMethods, type ZibObject } from "../zib/zib_object.ts";
import { examPlans } from "./needs.ts";

/** A deck is a document whose cards, with those of everything in it, are practised and counted together. */
export interface DeckStatuses {
  isDeck(): boolean;
  getDeckStatus(): DeckStatus;
  /** Asks first where an exam would be lost. "No Priority" makes it a plain document again. */
  setDeckStatus(status: DeckStatus, skipExamCheck?: boolean): Promise<void>;
  /** What the decks around the Zib make of its cards. */
  getDeckActiveStatusRecursiveSlow(): DeckActiveStatus;
  isExpandedOnFlashcardHome(): boolean;

  getDeckTopicsRichText(): RichText;
  getDeckTopicsAsync(): Promise<ZibObject[]>;

  /** The decks of the shared curriculum come in three groups. */
  setMcatGroup(group: string): Promise<void>;
  isMCATLesson(): boolean;
}

declare module "../zib/zib_object.ts" {
  interface ZibObject extends DeckStatuses {}
}

export const deckStatusChanged = new EventHub<{ deck: ZibObject; from: DeckStatus; to: DeckStatus }>(
  "deckStatusChanged",
);

const { Deck, MCAT, MCATGroup1, MCATGroup2, MCATGroup3 } = BuiltInPowerupCode;
const { Status, Topics } = PowerupSlotCodes.Deck;
/**
 * Typed as unknown so that includes accepts a stored string that may not be a DeckStatus.
 */
const statuses: readonly unknown[] = Object.values(DeckStatus);
const powerupByGroup = new Map<string, string>([
  ["group1", MCATGroup1],
  ["group2", MCATGroup2],
  ["group3", MCATGroup3],
]);

// A change of status may ask the user, so it is no write as a whole.
defineZibMethods<DeckStatuses>(
  { write: ["setMcatGroup"] },
  {
    isDeck() {
      return this.hasPowerup(Deck);
    },
    getDeckStatus() {
      const status = this.getPowerupProperty(Deck, Status);
      if (!status) return DeckStatus.NoPriority;
      // A stored value outside the known statuses reads as Maintaining, so the Zib doesn't drop to
      // No Priority because of it.
      return statuses.includes(status) ? (status as DeckStatus) : DeckStatus.Maintaining;
    },
    async setDeckStatus(status, skipExamCheck = false) {
      const before = this.getDeckStatus();
      // With skipExamCheck the exam date is neither asked about nor removed here.
      const losesExam = !skipExamCheck && status !== DeckStatus.UpcomingExam && !!this.getDeckExamData();
      if (losesExam) {
        const text = translate("Changing deck status to {{newStatus}} will remove the exam date.", {
          newStatus: status,
        });
        // Declining leaves before any write, so the status stays and no event is sent.
        if (!(await questions().confirm(text, { title: translate("Remove exam date") }))) return;
      }
      await writeGuarantee(`setDeckStatus.${this._id}`, async () => {
        if (losesExam) await examPlans().removeExamDate(this);
        // This return ends only the inner callback: the event below is sent for a removed deck,
        // too. It is also sent when the status was the same before, with equal from and to.
        if (status === DeckStatus.NoPriority) return this.removePowerupByCode(Deck);
        await this.setIsDocument(true);
        await this.setPowerupPropertyAsEnum(Deck, Status, status);
      });
      deckStatusChanged.dispatchEvent({ deck: this, from: before, to: status });
    },
    getDeckActiveStatusRecursiveSlow() {
      // The graph index wakes nobody. The decks above do, in whichever window they were changed.
      if (Tracker.active) {
        const above = this.getAncestorsAsyncReactive({ fields: { [ZibFieldKeys.PARENT]: 1 } });
        // The results are thrown away; reading each status is what makes the running computation
        // depend on it.
        for (const zib of [this, ...above]) zib.getDeckStatus();
      }
      const numberId = this[X_NUMBER_ID];
      const status = numberId ? this.getTinyGraph().getAllDeckStatuses()[numberId] : undefined;
      return (status ?? DeckActiveStatus.NoPriority) as DeckActiveStatus;
    },
    isExpandedOnFlashcardHome() {
      const isCollapsed = this[ZibFieldKeys.COLLAPSED_ON_FLASHCARDS_HOME];
      const isClosedAtFirst = Env.mobile.mode.isPhone || this.getDeckStatus() === DeckStatus.NoPriority;
      // A value that was never stored follows the default: undefined gives closed on a phone or
      // without a priority, and open elsewhere. Only an explicit false opens what is closed at
      // first.
      return isClosedAtFirst ? isCollapsed === false : !isCollapsed;
    },

    getDeckTopicsRichText() {
      const value = this.getPowerupPropertyAsRichText(Deck, Topics) ?? [];
      return value.filter(RichTextStore.isRichTextZibReferenceItem);
    },
    getDeckTopicsAsync() {
      const ids = RichTextStore.getZibIdsFromRichText(this.getDeckTopicsRichText());
      return getZibCollection(this.owner).findManyAsync(ids);
    },

    async setMcatGroup(group) {
      const chosen = powerupByGroup.get(group);
      if (!chosen) return;
      await this.addPowerupByCode(chosen);
      // With "group2", MCATGroup2 is added first and the other two are removed after it, so one
      // group remains. An unknown group has already returned and changes nothing.
      for (const code of powerupByGroup.values()) if (code !== chosen) await this.removePowerupByCode(code);
    },
    isMCATLesson() {
      // Decided by where the Zib stands in the tree, not by a powerup it bears.
      return !!this.firstAncestorMatchingPredicate((zib) => zib.representsPowerup(MCAT));
    },
  },
);
