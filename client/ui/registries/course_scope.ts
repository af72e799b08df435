import type { ComponentType } from "react";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { service } from "#libs/shared/service.ts";

export type AskedQuestion = { question: string; answer: string };
export type AskedField = AskedQuestion & { id: string };

/** What a course does not ask for. Questions about it are skipped. */
export interface CourseScopeRule {
  categoryId?: string;
  text: string;
  /** From which it was made. */
  sourceQuestion: string;
  /** The lesson in which it was made. */
  lessonKey?: string;
  source?: "quiz";
}

export interface CourseScopeMenuProps {
  /** What the question is about. */
  sourceId: string;
  question: string;
  answer: string;
  lessonKey?: string;
  ruleSource?: CourseScopeRule["source"];
  /** Without a label. */
  compact?: boolean;
  onSkip(): void;
  onRuleSaved?(rule: CourseScopeRule): void;
  /** Says in place that the rule was saved. Without it a toast does. */
  tellSaved?(saved: { scopeName: string; rule: string; undo(): void }): void;
}

export interface ScopeFieldMatches {
  /** Questions that the user need not see. */
  autoSkipIds: ReadonlySet<string>;
  /** Covered only by what was said in this lesson: the user may still want them. */
  lessonRuleByFieldId: ReadonlyMap<string, CourseScopeRule>;
}

/** A row of questions, one after the other. */
export interface SkippableTest {
  phase: string;
  activeField?: { id: string };
  activeResult?: unknown;
  recordResult(fieldId: string, result: { studentAnswer: ""; isRight?: undefined; skipped: true }): void;
  next(): void;
}

export interface CourseScopeMatchesProps {
  sourceId: string;
  fields: readonly AskedField[];
  lessonKey?: string;
  enabled: boolean;
  /** While its phase is "testing", covered questions are skipped. */
  test?: SkippableTest;
  onAutoSkip?(fieldId: string): void;
  /** Called anew when more is known. */
  onMatches?(matches: ScopeFieldMatches): void;
}

/** What whoever writes a quiz has to leave out. Without texts there is nothing to check. */
export interface CourseRulesForQuiz {
  promptText: string;
  matchTexts: readonly string[];
  /** For each question, whether a rule covers it. One that can't be checked stays. */
  check(questions: readonly AskedQuestion[]): Promise<boolean[]>;
}

/** For lessons and quizzes: what the course of a source does not ask for. Without it everything is asked. */
// Filled in client/courses/provide_courses.ts
export const courseScope = service<{
  /** "Don’t need to know this for my course", beside a question. */
  Menu?: ComponentType<CourseScopeMenuProps>;
  /** Draws nothing, and tells which of the questions on screen can be skipped. */
  Matches?: ComponentType<CourseScopeMatchesProps>;
  rulesForQuiz?(source: ZibObject): Promise<CourseRulesForQuiz>;
}>("courseScope", {});
