import { getTinyGraph, getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { type CardFields, MasteryLevelKind, type RepetitionInteraction } from "#client/records/card_fields.ts";
import {
  computeStaleTime,
  historySinceLastForget,
  isNewHistory,
  isShownAsStruggling,
  isStaleCard,
  isStrugglingHistory,
  masteryLevelOfCard,
} from "#client/records/card_rules.ts";
import { type StoredDocument, X_NUMBER_ID } from "#client/records/document_fields.ts";
import { RepetitionScore } from "#client/records/repetition_scores.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { coreUserSettings } from "#client/settings/core_user_settings.ts";
import { getCardCollection } from "#client/storage/documents/collection_accessors.ts";
import type { FindOptions, WriteOptions } from "#client/storage/documents/document_collection.ts";
import { getQueueCutoffSeconds } from "../learning_days.ts";

const millisecondsByUnit = { minutes: 60_000, hours: 3_600_000, days: 86_400_000 };

/**
 * A card with the questions that it can answer itself. It is the stored document, so whoever holds one sees each change.
 * How answers change it stands in `answers.ts` and `card_history.ts`.
 */
// biome-ignore lint/suspicious/noUnsafeDeclarationMerging: the stored document has the fields.
export class Card {
  get history(): readonly RepetitionInteraction[] {
    return this.h ?? [];
  }

  update(changes: Partial<CardFields>, options?: WriteOptions): Promise<void> {
    return getCardCollection(this.owner).update(this._id, { $set: changes }, options);
  }

  /** The card as its collection has it now, nothing once it is removed. */
  refind(options?: FindOptions): Card | undefined {
    return getCardCollection(this.owner).findOne(this._id, options);
  }

  getZib(options?: FindOptions): ZibObject | undefined {
    return getZibCollection(this.owner).findOne(this.zibId, options);
  }

  getZibAsync(): Promise<ZibObject | undefined> {
    return getZibCollection(this.owner).findOneAsync(this.zibId);
  }

  /** Its note was not removed. Asks the graph index, so the note need not be in memory. */
  hasPresentLinkedZib(): boolean {
    const numberId = this[X_NUMBER_ID];
    return !!numberId && getTinyGraph(this.owner).cardHasPresentLinkedZib(numberId);
  }

  /** Practised now, and its time has come. */
  isDue(): boolean {
    return !!this.activeNextTime && this.nextTime <= getQueueCutoffSeconds() * 1000;
  }

  /** Never answered successfully, or not since it was reset. */
  isNew(): boolean {
    return isNewHistory(this.history);
  }

  isNewOrJustForgot(): boolean {
    return isNewHistory(historySinceLastForget(this.history));
  }

  isStale(): boolean {
    return isStaleCard(this, currentTimeMs());
  }

  isNotYetLearned(): boolean {
    return !!this.notYetLearned;
  }

  /** Forgotten so often that the user should write it anew. */
  isLeech(): boolean {
    return this.isStruggling(coreUserSettings.leechThreshold.get()) || isShownAsStruggling(this.history);
  }

  /** What `isLeech` would say after one more answer, which may take the place of the newest one. */
  isLeechAfterScore(score: RepetitionScore, replaceLast = false): boolean {
    // The user has been shown that already.
    if (replaceLast && this.history.at(-1)?.score === RepetitionScore.VIEWED_AS_LEECH) return false;
    const before = replaceLast ? this.history.slice(0, -1) : this.history;
    return isStrugglingHistory([...before, { date: currentTimeMs(), score }], coreUserSettings.leechThreshold.get());
  }

  isStruggling(threshold = 2): boolean {
    return isStrugglingHistory(this.history, threshold);
  }

  masteryLevel(canBeStale = true): MasteryLevelKind {
    if (canBeStale && !this.notYetLearned && this.isStale()) return MasteryLevelKind.Stale;
    return masteryLevelOfCard(this.history, this.nextTime, this.lastRepetitionTime, this.notYetLearned);
  }

  /** Whole units from the newest entry of the history to the next time. */
  lastInterval(unit: keyof typeof millisecondsByUnit = "days"): number {
    const newest = this.history.at(-1);
    return newest ? Math.trunc((this.nextTime - newest.date) / millisecondsByUnit[unit]) : 0;
  }

  recomputeStaleTime(): number {
    return computeStaleTime(this.nextTime, this.lastRepetitionTime);
  }
}
export interface Card extends CardFields {}

/** What collections make of a stored document: the document itself, with the methods. */
export function MakeCardObject(document: StoredDocument): Card {
  return Object.setPrototypeOf(document, Card.prototype);
}
