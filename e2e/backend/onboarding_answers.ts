import { smallestLesson } from "#client/records/lessons/test_lesson.ts";
import type { Answers } from "./answers.ts";

/** The site has one lesson for people who bring nothing of their own. */
export const onboardingAnswers = (): Answers => ({
  "GET /data/interactive_onboarding/:file": ({ params }) =>
    params.file === "cells.json" ? { body: { output: smallestLesson, pageImages: {} } } : { refuse: "NOT_FOUND" },
});
