import { isSpokenTextMatch } from "#client/ai_agent/voice/spoken_match.ts";
import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";

interface QuestionInput {
  id: string;
  value: string;
  /** What stands there is being checked. */
  busy: boolean;
  change(text: string): void;
}

interface DictationTarget {
  value: string;
  change(text: string, options: { final: boolean }): void;
}

interface LessonWords {
  /** Nothing when none was on screen. */
  slideId: string | undefined;
  id: string;
  text: string;
  final: boolean;
}

/** Where spoken words can go. The first that is there gets them. */
export interface SpokenWordTargets {
  question?(): QuestionInput | undefined;
  checkAnswer?(questionId: string): void;
  dictation?(): DictationTarget | undefined;
  lesson?(): { slideId?: string; hear(words: LessonWords): void } | undefined;
  /** What the tutor is saying now, other than as an answer of the model. */
  ownSpeech?(): { text: string; stop(): void };
}

export interface SpokenWords {
  /** One for each turn of the student. */
  id: string;
  text: string;
  final: boolean;
  /** The application has done what they say. */
  claimed?: boolean;
}

/** Where a turn began. It goes on there, whatever the student has moved to meanwhile. */
interface Anchor {
  question?: { id: string; prefix: string };
  dictation?: { prefix: string; change: DictationTarget["change"] };
  slideId?: string;
}

const CAPTION_MS = 2500;

/** Brings what the student says to where it belongs. */
export class TranscriptRouting {
  /** What was heard last. */
  readonly caption = new ReactiveVar<string>("", Object.is, "spokenCaption");
  private readonly anchors = new Map<string, Anchor>();
  private pending?: SpokenWords;
  private captionTimer?: ReturnType<typeof setTimeout>;
  private sessionId = "";

  constructor(private readonly targets: SpokenWordTargets) {}

  begin(): void {
    this.sessionId = crypto.randomUUID();
    this.anchors.clear();
    this.pending = undefined;
  }

  /** The microphone is off. Half a sentence counts too. */
  end(): void {
    if (this.pending) this.routeVoiceInputTranscript({ ...this.pending, final: true });
  }

  routeVoiceInputTranscript(words: SpokenWords): void {
    const { id, text, final, claimed = false } = words;
    const { text: own = "", stop } = this.targets.ownSpeech?.() ?? {};
    if (own.trim() !== "") {
      if (isSpokenTextMatch(text, own)) return;
      stop?.();
    }
    clearTimeout(this.captionTimer);
    this.pending = final || claimed ? undefined : words;
    if (claimed) {
      this.takeBack(id);
      return;
    }
    this.caption.set(text);
    if (final) this.captionTimer = setTimeout(() => this.caption.set(""), CAPTION_MS);
    const anchor = this.anchors.get(id) ?? this.anchorNow();
    this.anchors.set(id, anchor);
    if (anchor.question) {
      const { id: questionId, prefix } = anchor.question;
      const question = this.openQuestion(questionId);
      question?.change(join(prefix, text));
      if (question && final) this.targets.checkAnswer?.(questionId);
    } else if (anchor.dictation) {
      anchor.dictation.change(join(anchor.dictation.prefix, text), { final });
    } else {
      const wordId = `${this.sessionId}:${id}`;
      this.targets.lesson?.()?.hear({ slideId: anchor.slideId, id: wordId, text, final });
    }
  }

  private anchorNow(): Anchor {
    const question = this.targets.question?.();
    if (question) return { question: { id: question.id, prefix: question.value } };
    const dictation = this.targets.dictation?.();
    if (dictation) return { dictation: { prefix: dictation.value, change: dictation.change } };
    return { slideId: this.targets.lesson?.()?.slideId };
  }

  private takeBack(id: string): void {
    this.caption.set("");
    const { question, dictation } = this.anchors.get(id) ?? {};
    if (question) this.openQuestion(question.id)?.change(question.prefix);
    dictation?.change(dictation.prefix, { final: false });
  }

  private openQuestion(id: string): QuestionInput | undefined {
    const question = this.targets.question?.();
    return question?.id === id && !question.busy ? question : undefined;
  }
}

const join = (prefix: string, text: string) => [prefix.trimEnd(), text].filter(Boolean).join(" ");
