import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";
import { AiFeature, enableAIFeatures } from "#client/settings/ai_features.ts";
import { enableOct2026PDFAITutorRightSidebar } from "#client/settings/experiments/feature_switches.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import type { TutorCard } from "#client/ui/registries/tutor_card.ts";
import { Env } from "#libs/shared/env.ts";
import { practiceOnScreen } from "../needs.ts";

/*
 * What practice and the tutor below it share. The tutor changes with each card; what is kept here goes on with the next one.
 */

export interface PublishedCard extends TutorCard {
  owner: object;
}

/** What stands in place of a card. */
export interface QueueTutorSlide {
  /** One for as long as it is on screen. */
  id: string;
  text: string;
}

/** Functions are made anew at each render, and change nothing that is to be seen. */
const seenFields = [
  "zib",
  "cardId",
  "question",
  "answer",
  "answerLineCount",
  "isAnswerShared",
  "revealed",
  "forgotScreen",
  "studentAnswer",
  "comparisonMode",
  "result",
] as const;

const publishedCard = new ReactiveVar<PublishedCard | undefined>(undefined, Object.is, "queueTutorCard");
const publishedSlide = new ReactiveVar<QueueTutorSlide | undefined>(undefined, Object.is, "queueTutorSlide");
const activeOwner = new ReactiveVar<object | undefined>(undefined, Object.is, "queueTutorOwner");
const isVisible = new ReactiveVar<boolean>(false, Object.is, "queueTutorVisible");
const isFooterCollapsed = new ReactiveVar<boolean>(false, Object.is, "queueTutorFooterCollapsed");
const isVoiceOn = new ReactiveVar<boolean>(false, Object.is, "queueTutorVoice");
let ownsKeyboard = false;

/** Reactive, as all that reads here. */
const isQueueTutorEnabled = (): boolean =>
  enableOct2026PDFAITutorRightSidebar() && practiceOnScreen().isRedesigned() && enableAIFeatures(AiFeature.AiTutor);

const isPhoneQueueTutorEnabled = (): boolean => Env.mobile.mode.isPhone && isQueueTutorEnabled();
const isComputerQueueTutorEnabled = (): boolean => !Env.mobile.mode.isPhone && isQueueTutorEnabled();

export const isComputerQueueTutorShown = (): boolean => practiceOnScreen().isOpen() && isComputerQueueTutorEnabled();
/** On phones it waits behind a button, which does not count as shown. */
export const doesQueueTutorFollowCards = (): boolean => practiceOnScreen().isOpen() && isQueueTutorEnabled();
export const isQueueTutorShown = (): boolean =>
  isComputerQueueTutorShown() || (practiceOnScreen().isOpen() && isPhoneQueueTutorEnabled() && isVoiceOn.get());

export const getQueueTutorCard = (): PublishedCard | undefined => publishedCard.get();

/** Of several queues the one that published last counts. Nothing takes back only what the same owner has published. */
export function publishQueueTutorCard(owner: object, card: TutorCard | undefined): void {
  const present = publishedCard.getNonReactive();
  if (!card) {
    if (present?.owner === owner) publishedCard.set(undefined);
    return;
  }
  const isSame = present?.owner === owner && seenFields.every((field) => present[field] === card[field]);
  // Who has the card calls its newest functions all the same.
  if (isSame) Object.assign(present, card);
  else publishedCard.set({ ...card, owner });
}

export const getQueueTutorSlide = (): QueueTutorSlide | undefined =>
  isComputerQueueTutorShown() ? publishedSlide.get() : undefined;

/** Without a text it is taken back, unless another one has come meanwhile. */
export function publishQueueTutorSlide(id: string, text: string | undefined): void {
  if (text) publishedSlide.set({ id, text });
  else if (publishedSlide.getNonReactive()?.id === id) publishedSlide.set(undefined);
}

export const getActiveQueueTutorOwner = (): object | undefined => activeOwner.get();
export const setActiveQueueTutorOwner = (owner: object): void => activeOwner.set(owner);
export function clearActiveQueueTutorOwner(owner: object): void {
  if (activeOwner.getNonReactive() === owner) activeOwner.set(undefined);
}

export const isQueueTutorVisible = (): boolean => isVisible.get();
export const setQueueTutorVisible = (value: boolean): void => isVisible.set(value);
export const isQueueTutorFooterCollapsed = (): boolean => isFooterCollapsed.get();
export const setQueueTutorFooterCollapsed = (value: boolean): void => isFooterCollapsed.set(value);
/** It goes on from card to card. */
export const isQueueTutorVoiceOn = (): boolean => isVoiceOn.get();
export const setQueueTutorVoiceOn = (value: boolean): void => isVoiceOn.set(value);
/** The next tutor begins as this one was. */
export function noteQueueTutorListening(isListening: boolean): void {
  if (isListening && !isVoiceOn.getNonReactive()) void recordUsage("QueueTutorVoiceStarted");
  isVoiceOn.set(isListening);
}
/** Whether keys go to the tutor's field. Not reactive. */
export const doesQueueTutorOwnKeyboard = (): boolean => ownsKeyboard;
export function setQueueTutorOwnsKeyboard(value: boolean): void {
  ownsKeyboard = value;
}
