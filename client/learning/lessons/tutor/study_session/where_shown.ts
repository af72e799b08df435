/** What else is on screen. */
export interface StudyPageState {
  route: string;
  session?: { id: string; stage: string };
  isLessonOpen: boolean;
  isPracticeOpen: boolean;
  /** Beside a PDF stands a tutor already. */
  isPdfTutorOpen: boolean;
  isPhone: boolean;
}

export interface StudySessionTutorOptions {
  /** Another session has another tutor. */
  tutorId: string;
  home: boolean;
  onStudyPage: boolean;
  aboveTabBar: boolean;
}

const HOME = "Next.home";
const PAGES_WITH_OWN_TUTOR = ["Next.quiz", "Next.aiTutor"];
const BEGINNINGS = [HOME, "Next.course"];

/** Whether the tutor of the study session shows. Nothing where another tutor does. */
export function whereStudySessionTutorShows({
  route,
  session,
  isLessonOpen,
  isPhone,
  isPracticeOpen,
  isPdfTutorOpen,
}: StudyPageState): StudySessionTutorOptions | undefined {
  const isRunning = session !== undefined && session.stage !== "ended";
  const hasOtherTutor = isLessonOpen || isPracticeOpen || isPdfTutorOpen || PAGES_WITH_OWN_TUTOR.includes(route);
  const isFinishing = route === "Next.learningSession" && session?.stage === "finishing";
  if (hasOtherTutor || isFinishing || /interactive|practice/i.test(route)) return undefined;
  if (!isRunning && !BEGINNINGS.includes(route)) return undefined;
  return {
    tutorId: isRunning ? session.id : "idle",
    home: route === HOME,
    onStudyPage: route.startsWith("Next."),
    aboveTabBar: isPhone && BEGINNINGS.includes(route),
  };
}
