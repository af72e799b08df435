/*
 * Connects exams to the document screens and to practice by filling in services that those parts
 * ask for. Opening an exam and making one in a folder both end in the same setup call. The checks
 * and the wizard are imported on demand, so registering them at the start loads none of their
 * code.
 */
import { openExamSetup } from "#client/exams/provide_exams.ts";
import { examProgress, flashcardScreens } from "#client/queue/needs.ts";
import { inBackground } from "#client/storage/documents/in_background.ts";
import { lazyComponent } from "#client/ui/controls/lazy_component.ts";
import { provide } from "#libs/shared/service.ts";
import { examScreens } from "../documents/needs.ts";

/**
 * The import runs at the first call; later calls get the module that is already loaded.
 */
const checks = () => import("#client/cards/exams/exam_check_call.ts");
const dates = () => import("#client/cards/exams/exam_dates.ts");

/** Where other screens lead to exams, and practice keeps their plans in step. */
export function provideExamScreens(): void {
  provide(examScreens, {
    openExam: (exam) => void openExamSetup(exam),
    openCreateChildExamDeckPopup: (folder) => void openExamSetup(folder),
  });
  provide(examProgress, {
    // Returns without waiting for the check, which is handed to the background; practice does not
    // stand still for it.
    checkIfBehindOnExams: () =>
      inBackground(checks().then((module) => module.checkIfBehindOnExams({ throttled: true }))),
    removeExamDateFromDecksIfItHasPassed: () =>
      inBackground(dates().then((module) => module.removeExamDateFromDecksIfItHasPassed())),
  });
  // The entries provided so far are spread first, so that this one is added to them and does not
  // displace them.
  provide(flashcardScreens, {
    ...flashcardScreens(),
    DeckExamScheduleConfig: lazyComponent(async () => (await import("#client/exams/setup/exam_wizard.tsx")).ExamWizard),
  });
}
