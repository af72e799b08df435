import type { GradeWord } from "#client/records/grades.ts";
import { translate } from "#client/runtime/translate.ts";
import { sleep } from "#client/runtime/waiting/sleep.ts";
import type { TutorRating } from "#client/ui/registries/tutor_card.ts";

/** The card as a spoken practice sees it. */
interface SpokenCard {
  revealed: boolean;
  forgotScreen: boolean;
  answer: string;
  rate(grade?: GradeWord): TutorRating | "pick-a-grade" | undefined;
}

interface SpokenPractice {
  card(): SpokenCard | undefined;
  /** Resolves to whether it was heard. */
  say(text: string): Promise<boolean>;
  /** What the queue does when somebody only wants to go on. */
  goOn(): void;
  clearInput(): void;
  /** Whether a card is graded and left once its answer was read. */
  advancesByItself(): boolean;
}

const SUGGESTION_EVERY_MS = 200;
const MOST_SUGGESTION_TRIES = 50;
const AFTER_ANSWER_MS = 300;
/** For whoever corrects themselves: "good", "no, easy". */
const AFTER_SPOKEN_GRADE_MS = 500;
const AFTER_GRADE_WORD_MS = 600;

/**
 * Reads answers and takes grades. Each spoken action begins a turn, and whatever belongs to an earlier one is given up: only the
 * newest grades a card.
 */
export class SpokenGrading {
  private turn = 0;
  private hasAskedForGrade = false;
  /** The student has heard which grade it will be. */
  private suggested?: TutorRating;

  constructor(private readonly practice: SpokenPractice) {}

  /** Something else happens now. */
  cancel(): void {
    this.turn++;
  }

  async readAnswerAndSuggestGrade(): Promise<void> {
    const turn = ++this.turn;
    this.suggested = undefined;
    const suggestion = await this.waitForSuggestion(turn);
    const card = this.practice.card();
    if (turn !== this.turn || !card) return;
    const advances = this.practice.advancesByItself();
    const words = [
      suggestion?.word,
      withFullStop(card.answer.trim()),
      suggestion && !advances && translate("Say next."),
    ];
    const text = words.filter(Boolean).join(" ");
    this.suggested = suggestion;
    const wasHeard = text !== "" && (await this.practice.say(text));
    // Nobody loses an answer that they have not heard.
    if (!suggestion || !advances || !wasHeard) return;
    await sleep(AFTER_ANSWER_MS);
    if (turn === this.turn) suggestion.apply();
  }

  private async waitForSuggestion(turn: number): Promise<TutorRating | undefined> {
    for (let i = 0; i <= MOST_SUGGESTION_TRIES && turn === this.turn; i++) {
      const suggestion = this.practice.card()?.rate();
      if (suggestion !== "pick-a-grade") return suggestion;
      await sleep(SUGGESTION_EVERY_MS);
    }
    return undefined;
  }

  async rateCardBySpeech(grade: GradeWord | "suggested"): Promise<void> {
    const { practice, suggested } = this;
    practice.clearInput();
    const card = practice.card();
    if (!card) return;
    const isSuggested = grade === "suggested";
    if (card.forgotScreen && !isSuggested) {
      await practice.say(translate('Say "next" to go on.'));
      return;
    }
    const rating = card.revealed && !card.forgotScreen ? card.rate(isSuggested ? undefined : grade) : undefined;
    if (!rating) {
      if (isSuggested) practice.goOn();
      return;
    }
    const turn = ++this.turn;
    if (rating === "pick-a-grade") return this.askForGrade(card, turn);
    if (isSuggested && suggested) return suggested.apply();
    if (isSuggested) await this.sayWord(rating);
    else await sleep(AFTER_SPOKEN_GRADE_MS);
    if (turn === this.turn) rating.apply();
  }

  /** Once. Whoever says "next" again did not know it. */
  private async askForGrade(card: SpokenCard, turn: number): Promise<void> {
    if (!this.hasAskedForGrade) {
      this.hasAskedForGrade = true;
      await this.practice.say(translate("Say forgot, hard, good or easy."));
      return;
    }
    const rating = card.rate("forgot");
    if (typeof rating !== "object") return;
    await this.sayWord(rating);
    if (turn === this.turn) rating.apply();
  }

  private async sayWord({ word }: TutorRating): Promise<void> {
    await this.practice.say(word);
    await sleep(AFTER_GRADE_WORD_MS);
  }
}

const withFullStop = (text: string) => (text === "" || /[.!?]$/.test(text) ? text : `${text}.`);
