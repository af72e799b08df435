/*
 * Draws the state of a plan run according to its type: a question when the run waits for a
 * language, an alert when it has failed, and otherwise a spinner with a few words. Nothing is
 * stored here. The states that need an answer bring their own callbacks, `choose` for the question
 * and `tryAgain` for the failure, so the answer goes straight back to the run. Closing a failure
 * goes through `forgetFailedRun` instead, with the id of the source.
 */
import type { ReactElement } from "react";
import { AiLanguages } from "#client/ai_calls/calls/ai_languages.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { Spinner } from "#client/ui/controls/spinner.tsx";
import { forgetFailedRun, type PlanRunState } from "../../plan/pipeline/plan_runs.ts";
import { getEffectiveStudyLanguage } from "../../plan/pipeline/source_profile.ts";
import type { PlanStep } from "../../plan/pipeline/study_plan.ts";

/** What goes on with a plan: its step, a question, or why it has ended. */
export function RunStatus({ source, run }: { source: ZibObject; run: PlanRunState }): ReactElement {
  // These two returns also narrow `run`: `wordsOf` accepts only the states that are left, so
  // calling it any earlier would not type-check.
  if (run.type === "asking_language") return <LanguageQuestion {...run} />;
  if (run.type === "error") return <FailedRun source={source} run={run} />;
  return (
    <p role="status" className="flex items-center justify-center gap-2 text-ui zq-clr-content-secondary">
      <Spinner size={16} />
      {wordsOf(run)}
    </p>
  );
}

/**
 * There is no default on purpose of the types: under strict null checks a new state without words
 * fails to compile instead of leaving the spinner without a text.
 */
function wordsOf({ type }: Exclude<PlanRunState, { type: "asking_language" | "error" }>): string {
  switch (type) {
    case "loading":
    case "extracting_text":
      return translate("Extracting text…");
    case "detecting_language":
      return translate("Detecting language…");
    case "classifying_content":
      return translate("Classifying content…");
    case "generating_outline":
      return translate("Generating the outline…");
    case "filtering_outline":
      return translate("Filtering the outline…");
    case "organizing_sections":
      return translate("Organizing sections…");
    case "regenerating":
      return translate("Writing the study guide again…");
    case "elsewhere":
      return translate("The study plan is being made in another window…");
  }
}

/** What was being done when it failed. */
function wordsOfFailedStep(step: PlanStep): string {
  // The record must have an entry for each `PlanStep`, so a new step without words is a type
  // error. The words are fragments for the middle of a sentence, hence the small letters:
  // `generating_outline` gives "The study plan failed while generating the outline."
  const words: Record<PlanStep, string> = {
    loading: translate("loading"),
    extracting_text: translate("extracting text"),
    detecting_language: translate("detecting language"),
    classifying_content: translate("classifying content"),
    generating_outline: translate("generating the outline"),
    filtering_outline: translate("filtering the outline"),
    organizing_sections: translate("organizing sections"),
  };
  return words[step];
}

interface FailedRunProps {
  source: ZibObject;
  run: Extract<PlanRunState, { type: "error" }>;
}

function FailedRun({ source, run }: FailedRunProps): ReactElement {
  // `failedStep` can be missing, and for an empty source it is passed over even when it is known.
  // In both cases the heading names no step and `message` has to tell the rest.
  const { failedStep, isSourceEmpty, message } = run;
  return (
    <div role="alert" className="flex flex-col items-center gap-2 text-ui">
      <p className="font-semibold">
        {failedStep && !isSourceEmpty
          ? translate("The study plan failed while {{step}}.", { step: wordsOfFailedStep(failedStep) })
          : translate("The study plan failed.")}
      </p>
      <p className="zq-clr-content-secondary">{message}</p>
      <div className="mt-1 flex gap-2">
        <Button onClick={() => void run.tryAgain()}>{translate("Try Again")}</Button>
        <Button kind="quiet" onClick={() => forgetFailedRun(source._id)}>
          {translate("Close")}
        </Button>
      </div>
    </div>
  );
}

function LanguageQuestion({ detected, choose }: Extract<PlanRunState, { type: "asking_language" }>): ReactElement {
  const current = getEffectiveStudyLanguage();
  // A code that isn't in the list is shown as it stands, so that the button still has a label.
  const nameOf = (code: string) => AiLanguages.find(({ iso }) => iso === code)?.name ?? code;
  return (
    <div className="flex flex-col items-stretch gap-2">
      <h2 className="text-balance font-semibold text-base">{translate("What language do you want to study in?")}</h2>
      <p className="mb-3 text-balance text-ui zq-clr-content-secondary">
        {translate("Your flashcards, quizzes, summaries, etc. will be written in this language.")}
      </p>
      <Button kind="primary" size="large" onClick={() => choose(detected)}>
        {nameOf(detected)}
      </Button>
      <Button size="large" onClick={() => choose(current)}>
        {nameOf(current)}
      </Button>
    </div>
  );
}
