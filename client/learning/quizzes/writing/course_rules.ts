import { reportErrorToSentry } from "#client/diagnostics/error_reporter.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { type CourseRulesForQuiz, courseScope } from "#client/ui/registries/course_scope.ts";

/** What the course does not ask for. A quiz goes on without it. */
export async function loadCourseRulesForQuiz(source: ZibObject): Promise<CourseRulesForQuiz | undefined> {
  try {
    const rules = await courseScope().rulesForQuiz?.(source);
    return rules?.matchTexts.length ? rules : undefined;
  } catch (error) {
    reportErrorToSentry("Loading course rules for a quiz failed", { extra: { error } });
    return undefined;
  }
}
