import { getDateBucket } from "#client/cards/learning_days.ts";
import { studySession } from "#client/cards/needs.ts";
import { reportErrorToSentry } from "#client/diagnostics/error_reporter.ts";
import { sharedName } from "#client/model/zib/shared_text.ts";
import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import { isGradeScore, RepetitionScore } from "#client/records/repetition_scores.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { Accounts } from "#client/settings/account/accounts.ts";
import type { QueueControllerPlugin } from "../controller/queue_ports.ts";
import type { QueueProps } from "../controller/queue_props.ts";

/** By card, whether the last answer in the session was remembered. */
let results = { key: "", rememberedByCard: new Map<string, boolean>() };

/** Cards that have earned their point on the day, outside of a session. */
let rewarded = { key: "", cardIds: new Set<string>() };

/** The first answer to a card earns a point: once in the study session that is going on, or else once a day. */
export function recordFlashcardPracticeResult(cardId: string, score: RepetitionScore): void {
  if (!isGradeScore(score)) return;
  if (currentSession()) {
    if (!results.rememberedByCard.has(cardId)) studySession().awardXP();
    results.rememberedByCard.set(cardId, score !== RepetitionScore.AGAIN);
  } else rewardOncePerDay(cardId);
}

function rewardOncePerDay(cardId: string): void {
  const key = `${Accounts.userId()}:${getDateBucket()}`;
  if (rewarded.key !== key) rewarded = { key, cardIds: new Set() };
  if (rewarded.cardIds.has(cardId)) return;
  rewarded.cardIds.add(cardId);
  const answer = globalThis.document?.querySelector("[data-queue-fullscreen-bottom-controls]") ?? null;
  studySession()
    .awardXPFromAnswer(answer)
    .catch((error) => reportErrorToSentry("Flashcard reward animation failed", { extra: { error, cardId } }));
}

interface PracticeSummary {
  /** Nothing for all cards. */
  deckName?: string;
  deckId?: string;
  stoppedEarly?: boolean;
}

/** One line in the session's log for what was practised since the last one. */
export function flushFlashcardPracticeSummary({ deckId, deckName, stoppedEarly = false }: PracticeSummary): void {
  const session = currentSession();
  const remembered = [...results.rememberedByCard.values()];
  results.rememberedByCard.clear();
  if (!session || remembered.length === 0) return;
  const line = stoppedEarly
    ? "{{deck}} (stopped early): practiced {{count, number}} flashcards, {{remembered, number}} remembered."
    : "{{deck}}: practiced {{count, number}} flashcards, {{remembered, number}} remembered.";
  const counts = { count: remembered.length, remembered: remembered.filter(Boolean).length };
  const details = { kind: "flashcards", zibId: deckId, ...(stoppedEarly && { stoppedEarly }) };
  studySession().appendActivity(translate(line, { deck: deckName ?? translate("Flashcards"), ...counts }), details);
}

/** What was counted for another session, or another user, is of no use to this one. */
function currentSession() {
  const session = Tracker.nonreactive(() => studySession().current());
  const key = session ? [Accounts.userId(), session.knowledgeBaseId, session.id].join(":") : "";
  if (results.key !== key) results = { key, rememberedByCard: new Map() };
  return session;
}

export interface PracticeResults extends QueueControllerPlugin {
  /** The queue is closed. At its end there is nothing left to tell. */
  close(): void;
}

export function practiceResults({ knowledgeBaseId, subQueueId: deckId }: QueueProps): PracticeResults {
  const flush = (stoppedEarly: boolean) => {
    const deck = deckId ? getZibCollection(knowledgeBaseId).findOne(deckId, { reactive: false }) : undefined;
    flushFlashcardPracticeSummary({ deckId, deckName: (deck && sharedName(deck)) || undefined, stoppedEarly });
  };
  return {
    onLeaveCard({ countAsPracticedCard, currentCard, extraBackData }) {
      if (countAsPracticedCard) recordFlashcardPracticeResult(currentCard.cardId, extraBackData.score);
    },
    onCurrentCardChanged(item) {
      if (!item) flush(false);
    },
    close: () => flush(true),
  };
}
