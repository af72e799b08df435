/*
 * Lists pages of the first steps as gallery samples, with handlers that do nothing. `pages` maps
 * each name to a function that renders its page, and the export turns these entries into samples
 * in the same order, so a new preview needs only a new entry.
 */
import type { ComponentType, ReactElement } from "react";
import type { GalleryPage } from "#client/ui/gallery/gallery_page.ts";
import {
  AiFlowUploadPage,
  CardCreationMethodPage,
  ClassesExamsIntroPage,
  type ExplainingPageProps,
  PracticeExplainerPage,
} from "./explaining_pages.tsx";
import { QuestionPage } from "./question_page.tsx";

/**
 * For the callbacks that the pages require: a press in the gallery leads nowhere.
 */
const nothing = () => {};
const explaining = (Page: ComponentType<ExplainingPageProps>) => <Page onContinue={nothing} />;
const upload = () => <AiFlowUploadPage onFiles={nothing} />;

/** By the names under which trials have counted them. */
const pages: Readonly<Record<string, () => ReactElement>> = {
  // Each entry is a function, so its element is made only when `show` is called. Both upload names
  // share one function and look alike.
  PracticeExplainerPage_Dec2025Experiment2_DUPE_1: () => explaining(PracticeExplainerPage),
  AiFlowUploadPage_Dec2025Experiment2_DUPE_1: upload,
  ViewPdfPage_Dec2025Experiment2_DUPE_1: upload,
  ClassesExamsIntroPage_Dec2025Experiment2_DUPE_1: () => explaining(ClassesExamsIntroPage),
  GoalSurveyPage_Dec2025Experiment2_DUPE_1: () => (
    <QuestionPage question="achievement" isBusy={false} onChoose={nothing} />
  ),
  CardCreationMethodPage_Dec2025Experiment2_DUPE_1: () => explaining(CardCreationMethodPage),
  TutorialDoneStartStudyingPage_Dec2025Experiment2_DUPE_1: () => <RetiredPage title="Start Studying" />,
  DownloadMobileAppPage_Dec2025Experiment2_DUPE_1: () => <RetiredPage title="Download Mobile App" />,
  ScheduleReminderPage_Dec2025Experiment2_DUPE_1: () => <RetiredPage title="Schedule Reminder" />,
};

/**
 * Keeps a name in the gallery with a title and a note in place of a page.
 */
function RetiredPage({ title }: { title: string }): ReactElement {
  return (
    <div className="flex min-h-80 flex-col items-center justify-center rounded-md border p-6 text-center">
      <h1 className="font-semibold text-lg">{title}</h1>
      <p className="mt-1 text-ui zq-clr-content-secondary">
        This legacy onboarding preview now routes through the current experiment 3 flow.
      </p>
    </div>
  );
}

export default {
  title: "First steps",
  samples: Object.entries(pages).map(([name, show]) => ({ name, show })),
} satisfies GalleryPage;
