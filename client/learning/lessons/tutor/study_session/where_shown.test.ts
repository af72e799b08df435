/*
 * Checks in a table which tutor id, if there is one, comes out for a route, a session and what
 * else is open. Undefined stands for no tutor at all.
 */
import { expect, test } from "vitest";
import { whereStudySessionTutorShows } from "./where_shown.ts";

const alone = { isLessonOpen: false, isPracticeOpen: false, isPdfTutorOpen: false, isPhone: false };
const active = { id: "s1", stage: "active" };

test.each([
  { route: "Next.home", tutorId: "idle" },
  { route: "Notes", tutorId: undefined },
  { route: "Notes", session: active, tutorId: "s1" },
  { route: "Next.course", session: { id: "s1", stage: "ended" }, tutorId: "idle" },
  { route: "Next.learningSession", session: active, tutorId: "s1" },
  { route: "Next.learningSession", session: { id: "s1", stage: "finishing" }, tutorId: undefined },
  { route: "Next.interactiveLesson", session: active, tutorId: undefined },
  { route: "Next.home", isPracticeOpen: true, tutorId: undefined },
  { route: "Next.aiTutor", session: active, tutorId: undefined },
])("$route with a session that is $session.stage", ({ tutorId, ...state }) => {
  // The row is spread last, so its isPracticeOpen replaces the false in `alone`. A session that
  // has ended expects "idle" and not its own id.
  expect(whereStudySessionTutorShows({ ...alone, ...state })?.tutorId).toBe(tutorId);
});
