/*
 * Leads both quiz addresses to one action, which turns the strings of the query into typed props
 * and shows the exam page, loaded on demand. The page and the bar of actions are drawn side by
 * side and share `place`: the bar's ref stores its element there, and `ExamScreen` reads it
 * through a hook, so it draws again once the element exists.
 */
import type { ReactElement } from "react";
import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";
import { lazyComponent } from "#client/ui/controls/lazy_component.ts";
import { router } from "#client/window/routes/page_router.ts";
import { makeRouteDefinitionTable, type RouteParams } from "#client/window/routes/route_table.ts";
import { showScreen } from "#client/window/screen/show_screen.tsx";
import { readIndex } from "./learning_parameters.ts";

const PracticeExamPage = lazyComponent(
  async () => (await import("#client/learning/quizzes/screen/practice_exam_page.tsx")).PracticeExamPage,
);

/** Quizzes on a source. `learnPdfZibId` is that source. */
export const routes = makeRouteDefinitionTable()
  .route({ name: "Next.quiz", path: "/next/quiz/:examId", title: "Quiz", action: showExam })
  .route({ name: "OneByOneTextPracticeExamPDF", path: "/practice_exam/:examId", title: "Quiz", action: showExam });

function showExam({ examId = "" }: RouteParams, query: RouteParams): void {
  const { forceInitialQuestionIndex, fromEmail, initialQuestionIndex, learnPdfZibId, session } = query;
  // An empty string counts as missing too. Returning here matters, as the page would otherwise be
  // shown without its source.
  if (!learnPdfZibId) {
    router.redirect(router.pathFor("Notes"));
    return;
  }
  // The bar is drawn beside the page, whose buttons belong into it.
  const place = new ReactiveVar<Element | null>(null, Object.is, "quizActions");
  const page = {
    ...{ examId, learnPdfZibId, place },
    initialQuestionIndex: readIndex(initialQuestionIndex),
    forceInitialQuestionIndex: forceInitialQuestionIndex === "1",
    fromEmail: fromEmail === "1",
    isSession: session === "1",
  };
  // The key makes another `examId` mount a new page, so no React state passes from one exam to the
  // next.
  showScreen(<ExamScreen key={examId} {...page} />, {
    actions: (
      <span className="flex min-w-0 flex-wrap items-center justify-end gap-2" ref={(element) => place.set(element)} />
    ),
  });
}

interface ExamScreenProps {
  examId: string;
  learnPdfZibId: string;
  initialQuestionIndex: number;
  forceInitialQuestionIndex: boolean;
  fromEmail: boolean;
  isSession: boolean;
  place: ReactiveVar<Element | null>;
}

/**
 * `place` is split off so that the page receives the element itself, which is null until the bar
 * is mounted, and not the variable.
 */
function ExamScreen({ place, ...exam }: ExamScreenProps): ReactElement {
  return <PracticeExamPage {...exam} actionsPlace={place.useHook()} onClose={() => router.back()} />;
}
