/*
 * Runs a practice question in a foreign language, from the typed answer to the compared result.
 * While there is no result, the answer field is shown, with a hint above it after a first mistake.
 * A result replaces the field with the student's words marked against the right answer, a button
 * that reads the answer aloud, and other words of the same pattern. Both stages live in one
 * activity state under the given key, and completing the slide goes along with storing the result.
 */
import type { ReactElement } from "react";
import type { CheckOf } from "#client/records/lessons/lesson_check.ts";
import { translate } from "#client/runtime/translate.ts";
import { trackClick } from "#client/settings/usage/click_counts.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { TextToSpeechIcon } from "#client/ui/icons/icons.ts";
import { readingAloud } from "#client/ui/needs.ts";
import { useActivity, useCompletion, useLessonInPlay } from "../player/lesson_in_play.tsx";
import { AnswerField, AnswerResult, type LessonFieldResult } from "./answer_field.tsx";
import type { CheckActivity } from "./check_answers.ts";
import { colourOf } from "./item_colours.ts";
import { findUnmatchedWords, splitLanguageMarks } from "./language_words.ts";
import { LessonText } from "./lesson_text.tsx";
import type { AnswerProps } from "./question.tsx";
import { languageOfAnswer } from "./spoken_language.ts";

/** A sentence or a form in a language that is being learnt. A first mistake brings a hint, and another try. */
export function LanguagePractice({
  slide,
  check,
  activityKey,
  isActive,
}: AnswerProps<"language_practice">): ReactElement {
  // An empty object means that nothing was tried yet. The state goes from there to hasHint, if
  // there is a hint, and then to result.
  const [{ result, hasHint }, setState] = useActivity<CheckActivity["language_practice"]>(activityKey, {});
  const { complete } = useCompletion(slide);
  // The state is replaced as a whole, so hasHint is dropped once there is a result. Nothing reads
  // it from then on.
  const finish = (given: LessonFieldResult) => {
    setState({ result: given });
    complete();
  };
  if (!result) {
    return (
      <div className="my-4 flex flex-col gap-3">
        {hasHint && check.hint && (
          <div role="status" className="rounded-md bg-(--warning-soft) px-4 py-3 text-base">
            <p className="font-semibold text-ui">{translate("Not yet. Think about it:")}</p>
            <LessonText>{check.hint}</LessonText>
            <p className="mt-1 text-ui zq-clr-content-secondary">{translate("Try again, or see the answer.")}</p>
          </div>
        )}
        <AnswerField
          question={check.question}
          correctAnswer={check.answer}
          isActive={isActive}
          onResult={finish}
          onMistake={() => {
            // True is returned only when this mistake has just brought up the hint. A second
            // mistake, or a first one on a check without a hint, returns false.
            if (hasHint || !check.hint) return false;
            setState({ hasHint: true });
            return true;
          }}
        />
      </div>
    );
  }
  return (
    <div className="my-4 flex flex-col gap-3 text-base">
      <AnswerResult
        question={check.question}
        result={result}
        correctAnswer={check.answer}
        studentAnswer={<ComparedAnswer given={result.studentAnswer} reference={check.answer} />}
      />
      <ListenButton check={check} />
      <SamePatternRows samePattern={check.samePattern} />
      <LessonText>{check.explanation ?? ""}</LessonText>
    </div>
  );
}

/**
 * Words keep the student's order and spelling. For "La celda es rojo." against "la celda es roja"
 * only "rojo." turns red. Words that the student left out are not shown here; the right answer is
 * passed to the result view separately.
 */
const ComparedAnswer = ({ given, reference }: { given: string; reference: string }): ReactElement[] =>
  findUnmatchedWords(given, reference).map(({ text, isWrong }, i) => (
    // biome-ignore lint/suspicious/noArrayIndexKey: words of one answer
    <span key={i} className={isWrong ? "text-(--danger)" : ""}>{`${text} `}</span>
  ));

function ListenButton({ check }: { check: CheckOf<"language_practice"> }): ReactElement {
  const { source } = useLessonInPlay();
  const listen = trackClick(
    "activity",
    "LanguagePracticeListenButton",
    "Interactive Learn Language Practice Listen",
    async () => {
      const { canRead, read } = readingAloud();
      // Whether reading is possible is asked at each click, not when the button is drawn. If it is
      // not, the click ends here.
      if (!(await canRead())) return;
      const { answer, explanation, question } = check;
      // An answer can be a single word, which says little about its language, so the texts around
      // it are passed along.
      const languageIso = languageOfAnswer(answer, [question, source.zib.getKeyAsString(), explanation]);
      read({ key: answer, label: translate("Listen"), texts: [answer], languageIso, about: [source.zib] });
    },
  );
  return (
    <Button size="small" className="self-start" startEnhancer={TextToSpeechIcon} onClick={() => void listen()}>
      {translate("Listen")}
    </Button>
  );
}

/** Words that change in the same way. */
function SamePatternRows({ samePattern }: Pick<CheckOf<"language_practice">, "samePattern">): ReactElement | null {
  // Without this the heading would stand above nothing.
  if (samePattern.length === 0) return null;
  // Forms are joined before their marks are split, so the commas stay plain. In "[[yo]] habl{o}"
  // the trigger "yo" gets the colour of place 1, orange, and the form "o" that of place 0, blue.
  // The word serves as key, so it should occur once per check.
  return (
    <div>
      <p className="font-semibold text-ui">{translate("Same pattern")}</p>
      {samePattern.map(({ word, forms }) => (
        <p key={word}>
          <em>{word}</em> <MarkedLanguageText text={forms.join(", ")} />
        </p>
      ))}
    </div>
  );
}

/** What changes stands out, and what it changes after. */
const MarkedLanguageText = ({ text }: { text: string }): ReactElement[] =>
  splitLanguageMarks(text).map(({ text: piece, role }, i) => (
    // biome-ignore lint/suspicious/noArrayIndexKey: pieces of one text
    <span key={i} className={role && "font-semibold"} style={role && { color: colourOf(role === "form" ? 0 : 1).ink }}>
      {piece}
    </span>
  ));
