/*
 * Builds the table of addresses for learning. Screens that come from the service learningScreens
 * are described in a list, and toDefinition turns each entry into a route: it checks for
 * redirects, asks the entry's switch, lets the entry draw from its parameters, and shows the
 * result or leads to the notes. Routes with behaviour of their own are written out directly, and
 * those of the curriculum are merged in last. The service is asked when a route is checked or
 * visited, not when the table is built.
 */
import type { ComponentType, ReactElement } from "react";
import { translate } from "#client/runtime/translate.ts";
import {
  enableOct2026PDFAITutorRightSidebar,
  isInteractiveLearnOn,
} from "#client/settings/experiments/feature_switches.ts";
import { currentKnowledgeBaseId, getKnowledgeBaseOrGuestForURL } from "#client/storage/ids/current_knowledge_base.ts";
import { lazyComponent } from "#client/ui/controls/lazy_component.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { openRightSidebar, RightSidebarTabId } from "#client/ui/registries/right_sidebar_tabs.ts";
import { router } from "#client/window/routes/page_router.ts";
import { makeRouteDefinitionTable, type RouteDefinition, type RouteParams } from "#client/window/routes/route_table.ts";
import { showScreen } from "#client/window/screen/show_screen.tsx";
import { Env } from "#libs/shared/env.ts";
import { learningScreens } from "../needs.ts";
import { curriculumRoutes } from "./curriculum_routes.tsx";
import { readIndex, readOralExam, readSourceSection } from "./learning_parameters.ts";
import { switchKBOrShowMissingKBErrorWithLoader } from "./other_knowledge_base.tsx";
import { checkRedirects } from "./required/check_redirects.ts";

const CalendarPage = lazyComponent<object>(
  async () => (await import("#client/calendar/calendar_page.tsx")).CalendarPage,
);
const TutorialsPage = lazyComponent(
  async () => (await import("#client/onboarding/tutorials/tutorials_page.tsx")).TutorialsPage,
);
const LearningHub = lazyComponent(async () => (await import("#client/courses/hub/learning_hub.tsx")).LearningHub);

type Screens = ReturnType<typeof learningScreens>;

/**
 * One entry of the list below. Three things can keep its screen away: the screen is not provided,
 * isOn says no, or draw gives nothing for the parameters.
 */
interface LearningRoute {
  name: string;
  path: string;
  title?: string;
  /**
   * Also the key under which toDefinition finds the component in the service.
   */
  screen: keyof Screens;
  isOn(): boolean;
  /** Nothing for parameters that lead nowhere. */
  draw(Screen: ComponentType<any>, params: RouteParams, query: RouteParams): ReactElement | undefined;
  /** Otherwise the screen has no right sidebar. */
  options?(): ScreenOptions;
}

type ScreenOptions = Parameters<typeof showScreen>[1];

const withoutTutor = (): ScreenOptions => ({ hideRightSidebar: true });
const plain = (Screen: ComponentType) => <Screen />;
const usesTutor = { isOn: enableOct2026PDFAITutorRightSidebar };

const screens: readonly LearningRoute[] = [
  { name: "Next.home", path: "/next", screen: "NextHomePage", isOn: isInteractiveLearnOn, draw: plain },
  {
    name: "Next.course",
    path: "/next/course/:zibId",
    screen: "NextCoursePage",
    isOn: isInteractiveLearnOn,
    // The key makes React build the screen anew for another zibId, so state of one course does not
    // carry over to the next. A new eventId or scheduleDate alone only arrives as changed
    // properties.
    draw: (Screen, { zibId }, { eventId, scheduleDate }) => (
      <Screen key={zibId} zibId={zibId} eventId={eventId} scheduleDate={scheduleDate} />
    ),
  },
  {
    name: "LearningExamPage",
    path: "/next/exam/:examId",
    screen: "LearningExamPage",
    isOn: isInteractiveLearnOn,
    draw: (Screen, { examId }) => <Screen key={examId} examId={examId} />,
  },
  {
    name: "Next.aiTutor",
    path: "/next/ai_tutor",
    title: "Study with Zibby",
    screen: "AiTutorPage",
    ...usesTutor,
    draw: plain,
  },
  {
    name: "Next.startLearningSession",
    path: "/next/start_session",
    screen: "StartLearningSessionPage",
    ...usesTutor,
    draw: (Screen, _, { courseId }) => <Screen key={courseId} courseId={courseId} />,
  },
  { name: "Next.learningSession", path: "/next/session", screen: "LearningSessionPage", ...usesTutor, draw: plain },
  {
    name: "Next.feynmanSection",
    path: "/next/feynman",
    title: "In your own words",
    screen: "FeynmanPdfSectionPage",
    ...usesTutor,
    draw: drawSection,
  },
  {
    name: "Next.interactiveLesson",
    path: "/next/lesson",
    title: "Lesson",
    screen: "InteractiveLearnPage",
    isOn: isInteractiveLearnOn,
    draw: drawSection,
    // These options replace withoutTutor, so hideRightSidebar is not set for lessons.
    // LessonBarPlace may be missing, and then actions is undefined.
    options() {
      const { LessonBarPlace } = learningScreens();
      return { actions: LessonBarPlace && <LessonBarPlace /> };
    },
  },
  {
    name: "Next.oralExam",
    path: "/next/oral_exam",
    title: "Oral exam",
    screen: "OralExamPage",
    ...usesTutor,
    draw(Screen, _, query) {
      const exam = readOralExam(query);
      if (!exam) return undefined;
      // "a,b" without a section gives the key "a,b:". Another list or section begins a new exam,
      // while a change of another parameter, such as mode, keeps the screen and its state.
      // query.sources is there at this point, since readOralExam refuses a missing list.
      const key = `${query.sources}:${exam.sectionId ?? ""}`;
      // sources goes in as the checked array from exam; setupParams hands on the query as it came,
      // with sources still one text.
      return <Screen key={key} knowledgeBaseId={currentKnowledgeBaseId()} {...exam} setupParams={query} />;
    },
  },
];

/**
 * The parts of the first path are optional, so that a cut-off link still reaches
 * openStudyEmailQuestion and gets its message.
 */
export const routes = makeRouteDefinitionTable()
  .route({
    name: "StudyEmailQuestion",
    path: "/study_question/:learnPdfZibId?/:quizId?/:questionIndex?/:answerIndex?",
    disabled: () => !learningScreens().openStudyEmailQuestionFromEmail,
    action: openStudyEmailQuestion,
  })
  .route({
    name: "Calendar",
    path: "/calendar",
    title: "Calendar",
    action: () => showScreen(<CalendarPage />, { hideRightSidebar: true }),
  })
  .route({
    name: "Tutorials",
    path: "/tutorials",
    title: "Tutorials",
    action: () => showScreen(<TutorialsPage />, { hideRightSidebar: true }),
  })
  .route({
    name: "LearningHub",
    path: "/learning/:page?",
    title: "How learning works",
    disabled: () => Env.mobile.mode.isPhone,
    action: ({ page }) => showScreen(<LearningHub page={page} />, { hideRightSidebar: true }),
  });
/** A source with its sections beside it. Quizzes lead back there. */
routes.route({
  name: "LearnPDFSidebar",
  path: "/learn/:zibId",
  action({ zibId: windowString = "" }) {
    const knowledgeBaseId = getKnowledgeBaseOrGuestForURL() ?? "";
    // The id of the source travels as windowString, the parameter that the route of the document
    // tree takes.
    router.redirect(router.pathFor("WithoutTabIdDocumentTree.show", { knowledgeBaseId, windowString }));
    openRightSidebar(RightSidebarTabId.LearnTools);
  },
});
// route adds to the table itself, so its result can be dropped here.
for (const screen of screens) routes.route(toDefinition(screen));
routes.merge(curriculumRoutes);

/**
 * Source and section are both required, and both make up the key: "pdf" and "s1" give "pdf:s1", so
 * another section starts anew. This has to stay a function declaration, because the list above
 * refers to it while the module loads; a const down here would not be set yet.
 */
function drawSection(Screen: ComponentType<any>, _: RouteParams, query: RouteParams): ReactElement | undefined {
  const section = readSourceSection(query);
  if (!section) return undefined;
  const key = `${section.zibId}:${section.sectionId}`;
  return <Screen key={key} knowledgeBaseId={currentKnowledgeBaseId()} {...section} />;
}

/**
 * Used by the loop above while the module loads, so it too has to remain a function declaration.
 */
function toDefinition({
  draw,
  isOn,
  name,
  options = withoutTutor,
  path,
  screen,
  title = "Courses",
}: LearningRoute): RouteDefinition {
  return {
    name,
    path,
    title,
    // Asked at each call, so a screen provided after this module has loaded still counts.
    disabled: () => !learningScreens()[screen],
    action(params, query) {
      if (checkRedirects()) return;
      // With the switch off, main is false and draw is not called; with unfit parameters it is
      // undefined. Both lead to the notes.
      const main = isOn() && draw(learningScreens()[screen] as ComponentType<any>, params, query);
      if (main) showScreen(main, options());
      else router.redirect(router.pathFor("Notes"));
    },
  };
}

async function openStudyEmailQuestion(params: RouteParams, { knowledgeBaseId }: RouteParams): Promise<void> {
  const { answerIndex, learnPdfZibId, questionIndex, quizId } = params;
  // Only the answer index may be missing. A question index that is present but unreadable, such as
  // "abc", passes here and becomes 0 below.
  if (!learnPdfZibId || !quizId || questionIndex === undefined) {
    router.redirect(router.pathFor("Notes"));
    toast.error(translate("Study email question not found."));
    return;
  }
  // The window begins anew at the same address.
  if (knowledgeBaseId && knowledgeBaseId !== getKnowledgeBaseOrGuestForURL())
    return switchKBOrShowMissingKBErrorWithLoader(knowledgeBaseId);
  // Reached only when the address names no knowledge base or the one that is open. The ! relies on
  // disabled of the route, which asks for this same function.
  const open = learningScreens().openStudyEmailQuestionFromEmail!;
  await open(learnPdfZibId, quizId, readIndex(questionIndex), readIndex(answerIndex));
}
