/*
 * Holds the two onboarding versions as plain data: flows by key, each an ordered list of pages
 * with their component, usage names and buttons. Small builders make the kinds of page that recur,
 * and both versions share the quiz and notes pages. Buttons know nothing of places; they get the
 * step when pressed and ask it to go on. Since moving is by count, the order of a list is part of
 * how it works, and a page put in or taken out may shift where a jump lands.
 */
import type { OnboardingAction, OnboardingPage, PhoneOnboardingDefinition } from "./onboarding_step.ts";
import { DeviceChoiceSlide, FirstTopicSlide, QuizSourceSlide, type Topic, TopicsSlide } from "./slides/choices.tsx";
import { AnkiImportSlide, FreeSyncingSlide, StartOnComputerSlide } from "./slides/computer_slides.tsx";
import { downloadLinkEmail, importEmail, signInLinkEmail } from "./slides/emails.tsx";
import { FeatureSlide, WorkflowPreviewSlide, WorkflowResultSlide } from "./slides/feature_slide.tsx";
import { featureSlides } from "./slides/feature_slides.tsx";
import { GpaGoalStep } from "./slides/gpa_goal.tsx";
import {
  everyMorning,
  ReminderTimeSlide,
  StudyReminderScheduleSlide,
  StudyRemindersSlide,
} from "./slides/reminders.tsx";
import { SwipeDemoStep } from "./slides/swipe_demo.tsx";
import { UploadPdfSlide } from "./slides/upload_slide.tsx";
import { WelcomeVideoStep } from "./slides/welcome_film.tsx";

/* Which pages there are, and in which order. Begin here to change what new people see on a phone. */

const goOn: OnboardingAction = { label: "Continue", run: (step) => step.advanceOnboardingPage() };
/**
 * Shares run with goOn, so putting something off simply leads to the next page.
 */
const later: OnboardingAction = { ...goOn, label: "Maybe Later", isQuiet: true };

/**
 * The key type turns a misspelled name into a type error. The component is made here, once for
 * each call while the module loads; made anew during rendering, it would be a new type to React
 * each time, and the slide would lose its state.
 */
function feature(componentName: keyof typeof featureSlides): OnboardingPage {
  const content = featureSlides[componentName];
  return { componentName, component: () => <FeatureSlide {...content} />, actions: [goOn] };
}

/**
 * The topics offered have to be keys of flows in the same definition, because pageAfter looks up
 * the first page of whatever was chosen under that name.
 */
const choiceOf = (offered: readonly Topic[]): OnboardingPage => ({
  componentName: "TopicsSlide",
  component: () => <TopicsSlide offered={offered} />,
  actions: [goOn],
});

/** Has no button: a choice leads on. */
const beginningOf = (offered: readonly Topic[]): OnboardingPage => ({
  componentName: "FirstTopicSlide",
  component: () => <FirstTopicSlide offered={offered} />,
});

/**
 * V2 uses this list as its whole quiz flow, while March puts two more pages behind it.
 */
const quizPages: readonly OnboardingPage[] = [
  { componentName: "QuizSourceSlide", component: QuizSourceSlide, actions: [goOn] },
  { componentName: "WorkflowPreviewSlide", component: WorkflowPreviewSlide, actions: [goOn] },
  { componentName: "WorkflowResultSlide", component: WorkflowResultSlide, actions: [goOn] },
];

/** Whoever comes to the slide about syncing has just seen four others: that is where it copies the way to the computer. */
function notesPages(sendLink: OnboardingAction): OnboardingPage[] {
  // The syncing slide has to stay fifth: copiesDownloadLink recognises it by the flow "Notes" and
  // place 4, not by its name. Spreading sendLink makes a quiet copy and leaves the action passed
  // in as it was.
  return [
    feature("BulletsSlide"),
    feature("FoldersSlide"),
    feature("SourceMaterialsSlide"),
    feature("QuickCaptureSlide"),
    { componentName: "FreeSyncingSlide", component: FreeSyncingSlide, actions: [goOn, { ...sendLink, isQuiet: true }] },
  ];
}

/**
 * Goes to both the topics slide and the last page of the general flow, so the two offer the same
 * choice. Each entry has a flow of its own below.
 */
const marchTopics: readonly Topic[] = ["Record", "Capture", "SharedNotes", "Pdf", "Quizzes", "Notes"];

/**
 * With generalEvents set, every recorded page view and press counts under these two names, and a
 * `trackable` is sent as an event of its own besides. The GPA page is marked recordsItself, so
 * PhoneOnboarding leaves out the automatic record for it.
 */
export const march2026Onboarding: PhoneOnboardingDefinition = {
  generalEvents: {
    seen: "SawAnyPage_MobileV2_March2026Exp1",
    clicked: "ClickedAnyButton_MobileV2_March2026Exp1",
  },
  flows: {
    general: {
      pages: [
        {
          componentName: "WelcomeVideoStep",
          component: WelcomeVideoStep,
          trackable: "SawPageWelcomeVideo_MobileV2",
          actions: [{ ...goOn, trackable: "ClickedWelcomeVideoContinue_MobileV2" }],
        },
        // Those who study with a phone go on behind the next two pages.
        {
          componentName: "DeviceChoiceSlide",
          component: DeviceChoiceSlide,
          trackable: "SawPageDeviceSelection_MobileV2",
        },
        { componentName: "StartOnComputerSlide", component: StartOnComputerSlide, actions: [signInLinkEmail, later] },
        feature("SyncedEverywhereSlide"),
        feature("HigherGradesSlide"),
        choiceOf(marchTopics),
        { componentName: "GpaGoalStep", component: GpaGoalStep, recordsItself: true },
        beginningOf(marchTopics),
      ],
    },
    Record: {
      pages: [
        feature("RecordLecturesSlide"),
        feature("RecordFromPlusSlide"),
        { componentName: "StudyReminderScheduleSlide", component: StudyReminderScheduleSlide, actions: [goOn] },
      ],
    },
    Capture: { pages: [feature("SnapPhotoSlide"), feature("CaptureFromPlusSlide")] },
    SharedNotes: { pages: [feature("ReadyMadeNotesSlide"), feature("SearchCourseSlide")] },
    Pdf: {
      pages: [
        feature("PdfToFlashcardsSlide"),
        feature("UploadFromPlusSlide"),
        { componentName: "UploadPdfSlide", component: UploadPdfSlide, actions: [goOn] },
      ],
    },
    Quizzes: {
      pages: [
        ...quizPages,
        feature("GenerateFlashcardsSlide"),
        { componentName: "SwipeDemoStep", component: SwipeDemoStep, actions: [goOn] },
      ],
    },
    Notes: { pages: notesPages(downloadLinkEmail("mobile-onboarding-march-download-link-sent")) },
  },
};

/**
 * Has no generalEvents, so pages and presses are recorded only where they have a trackable of
 * their own. The general flow has no topics slide; its last page offers the three topics.
 */
export const v2Onboarding: PhoneOnboardingDefinition = {
  flows: {
    general: {
      pages: [
        feature("SyncedEverywhereSlide"),
        feature("HigherGradesSlide"),
        {
          componentName: "StudyRemindersSlide",
          component: StudyRemindersSlide,
          combineActionsIntoRow: true,
          actions: [
            {
              label: "No, Thanks",
              isQuiet: true,
              run(step) {
                // An explicit undefined is needed: answers are merged over the earlier ones, so
                // this clears a schedule chosen before somebody went back and changed their mind.
                step.updateSelectionState({ selectedStudyReminders: undefined });
                // From place 2 to place 4, past the slide that asks for the time. Another page
                // between them would need a larger number.
                step.jumpOnboardingPages(2);
              },
            },
            {
              label: "Remind Me",
              run(step) {
                // Sets a schedule before the time slide comes up, so there is one even if nothing
                // is changed there.
                step.updateSelectionState({ selectedStudyReminders: everyMorning });
                step.advanceOnboardingPage();
              },
            },
          ],
        },
        { componentName: "ReminderTimeSlide", component: ReminderTimeSlide, actions: [goOn] },
        beginningOf(["Notes", "Flashcards", "Quizzes"]),
      ],
    },
    Notes: { pages: notesPages(downloadLinkEmail("mobile-onboarding-download-link-sent", "OnboardingError")) },
    Flashcards: {
      pages: [
        feature("CardsInNotesSlide"),
        feature("GenerateFlashcardsSlide"),
        { componentName: "AnkiImportSlide", component: AnkiImportSlide, actions: [importEmail, later] },
      ],
    },
    Quizzes: { pages: quizPages },
  },
};
