/*
 * Recognises the spoken wish to go on with the lesson and offers it as a voice intent. The phrase
 * lists are joined into one pattern, which asksToContinue tests on the tidied utterance. The
 * intent asks that first, then isEnabled, and its run calls goOn.
 */
import type { VoiceIntent } from "#client/ui/registries/voice_intents.ts";

const oneOf = (...choices: string[]) => `(?:${choices.join("|")})`;

const fillers = oneOf(
  ...["yes", "yeah", "yep", "yup", "sure", "ok", "okay", "alright", "all right", "great", "cool"],
  ...["thanks", "thank you", "got it", "perfect"],
);
const asking = oneOf("let's", "lets", "can we", "could we", "can you", "could you", "you can");
const goingOn = oneOf(
  ...["continue", "resume", "keep going", "go on", "carry on"],
  "pick (?:it|this|the lesson)(?: back)? up",
);
const what = "(?: with)?(?: (?:the|this|my))? (?:lesson|narration|explanation|video|slide)";
const from = oneOf(" to(?: the)? questions", " where (?:we|you|i) left off", " from here");

/**
 * Anchored at both ends, so words left over make it fail: "continue reading chapter two" breaks
 * off at "reading", while "sure thanks carry on" passes as two fillers and a phrase.
 */
const goOnPattern = new RegExp(
  `^(?:${fillers} )*(?:please )?(?:${asking} )?${goingOn}(?:${what})?${from}?(?: (?:please|now|then))*$`,
);

/** Whether somebody who says this only wants the lesson to go on. */
export function asksToContinue(utterance: string): boolean {
  // Curly apostrophes turn straight before other signs become spaces, or "let’s" would end as "let
  // s" and miss the pattern.
  const words = utterance
    .toLowerCase()
    .replace(/[’`]/g, "'")
    .replace(/[^\p{L}\p{N}'\s]/gu, " ")
    .replace(/\s+/g, " ")
    .trim();
  return goOnPattern.test(words);
}

const RESUME_LESSON = "resume_lesson";

/** `goOn` does what a press on the lesson's button does. */
export function makeResumeLessonIntent(goOn: () => void, isEnabled: () => boolean = () => true): VoiceIntent {
  return {
    id: RESUME_LESSON,
    description: 'Continue the lesson, as its Continue button does ("continue", "go on", "keep going", "resume").',
    examples: ["continue", "continue the lesson", "keep going", "go on"],
    textMatch: (utterance) => asksToContinue(utterance) && isEnabled(),
    run() {
      goOn();
      return { summary: "Continued the lesson for the student, as its Continue button does. Don't reply to it." };
    },
  };
}
