/*
 * Follows one video as it plays and pauses it at the ends of groups of sections, so that questions
 * can be asked there. `init` loads the words, then the outline, and `planPauses` makes ranges and
 * triggers of them. After that the reports of the player drive everything: `onProgress` moves the
 * current sentence, notices jumps and fires the trigger that was reached. What a page shows lies
 * in `state`, while the position and the last fired pause are private fields that have to change
 * together on a seek. Commands do nothing until `connect` has been given a player.
 */
import { isMcatLessonSource } from "#client/ai_calls/calls/ai_call.ts";
import type { Card } from "#client/cards/card/card_object.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { isGradeScore, RepetitionScore } from "#client/records/repetition_scores.ts";
import { failures } from "#client/runtime/needs.ts";
import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { PromiseMap } from "#client/runtime/waiting/promise_map.ts";
import { AiFeature, enableAIFeatures } from "#client/settings/ai_features.ts";
import { createNestedSetting, createSetting, NOT_FOR_UNDO } from "#client/settings/setting_definition.ts";
import { SettingSyncType } from "#client/storage/documents/settings_stores.ts";
import { backendBaseUrl } from "#libs/shared/env.ts";
import { VideoTextError, type VideoTextFailure } from "../../plan/source_text/video_transcript.ts";
import type { AnswersByQuestion, GuidedAnswer, GuidedQuestion } from "../summary/questions/guided_questions.ts";
import { endOfSentence, type SentenceNumber, sentenceAt, startOfSentence, type VideoText } from "./sentences.ts";
import { loadVideoOutline, loadVideoQuestions, loadVideoText } from "./video_calls.ts";
import {
  type AutoPauseFrequency,
  computeAllSectionRanges,
  findReachedTrigger,
  pauseControls,
  type SectionRange,
  type TimestampTrigger,
  type VideoSection,
} from "./video_sections.ts";
import type { VideoPlayer } from "./youtube_player.ts";

export const autoPauseFrequency = createSetting<AutoPauseFrequency>({
  key: "videoAutoPauseFrequency",
  syncType: SettingSyncType.Sync,
  defaultValue: "occasionally",
});

/** What somebody has answered at the pauses of a video, by question. */
const answersOf = ({ _id }: ZibObject) =>
  createNestedSetting<GuidedAnswer>({ key: `videoAnswers.${_id}`, syncType: SettingSyncType.SyncKB });

/**
 * The shared prefix matters: `isUnplayable` recognises these kinds by it, so a new kind has to
 * begin in the same way.
 */
export type UnplayableKind =
  "video_unplayable_not_found" | "video_unplayable_embed_restricted" | "video_unplayable_unknown";

interface VideoState {
  errorType?: VideoTextFailure | UnplayableKind | "ai_off" | "no_backend";
  /** Nothing while it is loaded, or when it cannot be. */
  text?: VideoText;
  sections?: readonly VideoSection[];
  isPlaying: boolean;
  rate: number;
  sentence?: SentenceNumber;
  /** The farthest that has been said. */
  revealedSentence?: SentenceNumber;
  /** Covers the video: what was watched since the last pause. */
  pausedAfter?: SectionRange;
}

/** Somebody learns from a video: it pauses where there is something to be asked. */
export class VideoLearningPageController {
  /**
   * Replaced as a whole by `change`. Since a new object differs under `Object.is`, each call
   * counts as a change even if the values are equal, which is why the handlers below compare
   * first.
   */
  readonly state = new ReactiveVar<VideoState>({ isPlaying: false, rate: 1 }, Object.is, "videoLearningPage");
  private player?: VideoPlayer;
  private ranges: readonly SectionRange[] = [];
  private triggers: readonly TimestampTrigger[] = [];
  /**
   * An index into `triggers`, and by the same numbering into `ranges`; -1 before the first pause.
   * Triggers up to this index do not fire again until a seek back lowers it.
   */
  private mostRecentTimestampIndexTriggered = -1;
  /**
   * A trigger has to lie more than its buffer, 3 seconds by default, behind this place. Starting
   * at 0, it also keeps a pause from coming within the first 3 seconds.
   */
  private mostRecentSecondSeekedTo = 0;
  /**
   * Kept out of `state`, so that a progress report within the same sentence notifies nobody.
   */
  private currentSecond = 0;
  private goBack2SecondsOnNextPlay = false;
  private readonly questions = new PromiseMap<SectionRange, GuidedQuestion[]>();

  constructor(
    readonly source: ZibObject,
    readonly videoId: string,
  ) {}

  /**
   * The words go into the state before the outline is awaited, so they can be read meanwhile and
   * remain if the outline fails. The video may already be playing during all this, hence the
   * sentence is looked up at the current second.
   */
  async init(): Promise<void> {
    // Has to come first on another attempt: an old unplayable kind would make `isUnplayable` true
    // and silence the errors of this one.
    this.change({ errorType: undefined });
    if (!backendBaseUrl) return this.change({ errorType: "no_backend" });
    if (!Tracker.nonreactive(() => enableAIFeatures(AiFeature.VideoSummary)))
      return this.change({ errorType: "ai_off" });
    try {
      const text = await loadVideoText(this.source, this.videoId, () => this.isUnplayable);
      this.change({ text, sentence: sentenceAt(text, this.currentSecond) });
      this.change({ sections: await loadVideoOutline(this.source, this.videoId, text) });
      this.planPauses();
    } catch (error) {
      // `onError` has already stored why the video cannot be played. A failed transcript that
      // follows must not replace that reason.
      if (this.isUnplayable) return;
      if (error instanceof VideoTextError) this.change({ errorType: error.type });
      // The words are there, without their parts.
      else failures().report(error, "Video outline failed");
    }
  }

  private get isUnplayable(): boolean {
    return this.state.getNonReactive().errorType?.startsWith("video_unplayable") === true;
  }

  private change(changes: Partial<VideoState>): void {
    this.state.set({ ...this.state.getNonReactive(), ...changes });
  }

  /** Also when the user wants other pauses. */
  planPauses(): void {
    // Needs both, so a change of the setting during loading does nothing here; `init` calls this
    // again once the outline is in the state, and reads the setting then.
    const { sections, text } = this.state.getNonReactive();
    if (!sections || !text) return;
    const frequency = autoPauseFrequency.getNonReactive();
    // With "occasionally", a section closes a range once the bullets since the last pause make 8
    // cards, two for each bullet, and 180 seconds have passed. The last section closes one in any
    // case.
    this.ranges = computeAllSectionRanges(sections, text, pauseControls[frequency]);
    const pauses = frequency === "never" ? [] : this.ranges;
    // One trigger for each range, in the same order, since `preloadInteractiveTutorQuestions` uses
    // a trigger's index to find a range.
    this.triggers = pauses.map((range) => ({
      timestamp: endOfSentence(text, range.sections.at(-1)!.biggestSentenceNumberInSection),
      action: () => this.pauseAfter(range),
    }));
    // Pauses already passed count as fired. With pauses at 60 and 120 and the video at 70, this
    // gives 0; with -1, the next progress report would stop the video for the pause at 60.
    this.mostRecentTimestampIndexTriggered = this.triggers.findLastIndex(
      ({ timestamp }) => timestamp <= this.currentSecond,
    );
    this.preloadInteractiveTutorQuestions();
  }

  // The player

  connect(player: VideoPlayer): void {
    this.player = player;
  }

  onError(code: number): void {
    const restricted = [101, 150, 153].includes(code);
    const notFound = code === 100 || code === 2;
    const kind = restricted ? "embed_restricted" : notFound ? "not_found" : "unknown";
    this.change({ errorType: `video_unplayable_${kind}` });
  }

  onRate(rate: number): void {
    if (rate !== this.state.getNonReactive().rate) this.change({ rate });
  }

  onPlaying(isPlaying: boolean): void {
    if (isPlaying === this.state.getNonReactive().isPlaying) return;
    if (isPlaying) this.onPlay();
    else this.change({ isPlaying });
  }

  private onPlay(): void {
    // After a pause at 60 this resumes at 58, to repeat the last words. The pause does not fire
    // again, because its index is still noted as fired. The flag makes this happen once for each
    // pause, not when somebody merely stops and resumes.
    if (this.goBack2SecondsOnNextPlay && this.currentSecond > 4) {
      this.goBack2SecondsOnNextPlay = false;
      this.player?.seekTo(this.currentSecond - 2);
    }
    this.change({ isPlaying: true, pausedAfter: undefined });
    this.preloadInteractiveTutorQuestions();
  }

  onProgress({ seconds, duration }: { seconds: number; duration: number }): void {
    // Whoever jumps does so in the player too.
    if (Math.abs(seconds - this.currentSecond) > 2 * Math.max(1, this.state.getNonReactive().rate)) {
      this.noteSeek(seconds);
    }
    // Read after `noteSeek`, which may just have changed both. Otherwise a jump over several
    // pauses would fire the first of them.
    const { mostRecentSecondSeekedTo: lastSeekedTo, mostRecentTimestampIndexTriggered: lastFired } = this;
    const reached = findReachedTrigger(this.triggers, { seconds, duration, lastFired, lastSeekedTo });
    this.currentSecond = seconds;
    const { revealedSentence = -1, sentence, text } = this.state.getNonReactive();
    const now = text && sentenceAt(text, seconds);
    if (now !== undefined && now !== sentence) {
      // Going back leaves the farthest sentence as it is. Jumping ahead moves it too, so
      // everything before the new place then counts as revealed.
      this.change({ sentence: now, revealedSentence: Math.max(now, revealedSentence) as SentenceNumber });
    }
    if (reached < 0) return;
    // Noted before the action, because reports that still arrive at or after this time would
    // otherwise pause again.
    this.mostRecentTimestampIndexTriggered = reached;
    this.triggers[reached]!.action();
  }

  /**
   * Pauses before the new place count as fired, later ones may fire again. After a jump to 58 the
   * pause at 60 is not marked, but `findReachedTrigger` passes over it, as it lies only 2 seconds
   * ahead.
   */
  private noteSeek(seconds: number): void {
    this.mostRecentSecondSeekedTo = seconds;
    this.mostRecentTimestampIndexTriggered = this.triggers.findLastIndex(({ timestamp }) => timestamp < seconds);
  }

  private pauseAfter(range: SectionRange): void {
    this.player?.pause();
    this.goBack2SecondsOnNextPlay = true;
    this.change({ pausedAfter: range });
  }

  goToSentence(sentence: SentenceNumber): void {
    const { text } = this.state.getNonReactive();
    if (text) this.seekTo(startOfSentence(text, sentence));
  }

  seekTo(seconds: number): void {
    // Whoever chose a place should start exactly there, not 2 seconds earlier.
    this.goBack2SecondsOnNextPlay = false;
    this.noteSeek(seconds);
    // Set at once, so that the next report from the new place is not taken for another jump.
    this.currentSecond = seconds;
    this.player?.seekTo(seconds);
    this.player?.play();
  }

  play = (): void => this.player?.play();
  setRate = (rate: number): void => this.player?.setRate(rate);

  // What is asked

  /** They take a while to be written. */
  private preloadInteractiveTutorQuestions(): void {
    // With "never" there is still one range over the whole video, but no pause at which its
    // questions would be needed.
    if (this.triggers.length === 0) return;
    const range = this.ranges[this.mostRecentTimestampIndexTriggered + 1];
    if (range) void this.questionsOf(range);
  }

  /**
   * A failure is reported and becomes an empty list, so callers need no error handling and the
   * preloading can drop the promise. Requests go through a map by range, so what was preloaded can
   * be used at the pause.
   */
  questionsOf(range: SectionRange): Promise<GuidedQuestion[]> {
    // The curriculum has a quiz of its own on each of its videos.
    if (isMcatLessonSource(this.source)) return Promise.resolve([]);
    const load = () => loadVideoQuestions(this.source, this.videoId, range.sections);
    return this.questions.getOrAsk(range, load).catch((error) => {
      failures().report(error, "Video questions failed");
      return [];
    });
  }

  /** Those that were given, not the ones that were only looked at. */
  getAnswers(): AnswersByQuestion {
    const stored = Object.entries(answersOf(this.source).getNestedDict() ?? {});
    return new Map(stored.map(([question, { v }]) => [question, v]));
  }

  /**
   * Stored under the question itself: a second answer to the same question replaces the first.
   */
  storeAnswer({ question }: GuidedQuestion, answer: GuidedAnswer): void {
    void answersOf(this.source).setNested(question, answer, NOT_FOR_UNDO);
  }

  /** Of the parts that have been said: new ones, and those that were forgotten. Cards of a part stand below its title. */
  async getCramItems(overrideRevealedSentenceNumber?: SentenceNumber): Promise<Card[]> {
    // A section counts once its last sentence is revealed: one that spans sentences 2 to 5 is left
    // out at 4. With nothing revealed, -1 matches no section. An override of 0 is respected.
    const { revealedSentence = -1, sections = [] } = this.state.getNonReactive();
    const revealed = overrideRevealedSentenceNumber ?? revealedSentence;
    const titles = new Set(
      sections.flatMap((each) => (each.biggestSentenceNumberInSection <= revealed ? each.title : [])),
    );
    // Parts are found by their trimmed title, so one that has been renamed no longer matches its
    // section.
    const parts = (await this.source.childrenZibAsync()).filter((part) => titles.has(part.getKeyAsString().trim()));
    const cards = await Promise.all(
      parts.map((part) => part.allCardsInDeck({ onlyDueCards: false, includeNeedToLearnCards: true })),
    );
    return cards.flat().filter((card) => card.history.length === 0 || isForgotten(card));
  }
}

const { AGAIN, VIEWED_AS_LEECH } = RepetitionScore;

/** Not known again since it was forgotten. */
function isForgotten({ history }: Pick<Card, "history">): boolean {
  if (!history.some(({ score }) => score === AGAIN)) return false;
  const last = history.findLastIndex(({ score }) => score === AGAIN || score === VIEWED_AS_LEECH);
  const since = history.slice(last + 1).filter(({ score }) => isGradeScore(score));
  return since.reduce((sum, { score }) => sum + score, 0) < 2;
}
