/*
 * Leads a person through a fixed row of pages, from who they are to a first PDF or folder. The
 * position in that row is plain state, and what was typed, chosen or uploaded is kept beside it,
 * so going back loses nothing. Steps that wait for something go through run, which blocks a second
 * press, tells of failures and stays on the page. Answers and the name are stored as they come,
 * but the folder is made only in finish, which then marks the steps as over and opens the result.
 */
import { type ReactElement, useState } from "react";
import { learningPlace } from "#client/learning/needs.ts";
import { translate } from "#client/runtime/translate.ts";
import { messageOf } from "#client/runtime/values/message_of.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { GraduationCapMascot } from "#client/ui/mascot/graduation_cap_mascot.tsx";
import { toast } from "#client/ui/popups/toast.ts";
import { AiFlowUploadPage, ClassesExamsIntroPage, PracticeExplainerPage } from "./explaining_pages.tsx";
import { uploadOnboardingPdf, validateOnboardingPdf } from "./first_pdf.ts";
import { markAsOver, skipOnboarding } from "./leaving.ts";
import { firstSteps } from "./needs.ts";
import { OnboardingPageFrame, StepPage, TypedAnswerPage } from "./page_frame.tsx";
import { QuestionPage } from "./question_page.tsx";
import { countSlideshowEnd } from "./slideshow_end.ts";
import { fileFirstSource } from "./subject_folder.ts";
import {
  chooseOnlyNotes,
  ONLY_NOTES,
  type SurveyAnswers,
  type SurveyQuestion,
  storeLearnerName,
  storeSurveyAnswer,
  withAnswer,
} from "./survey.ts";

/**
 * The order here is the order of the steps, and the length gives the progress. The names also go
 * into the usage records and to skipOnboarding, and three of them double as survey questions.
 */
const pages = [
  "identity",
  "achievement",
  "practice",
  "name",
  "folders",
  "subject",
  "upload",
  "referral",
  "end",
] as const;

/** The survey of the tutor, without a lesson: it ends at a PDF or a folder of one's own. */
export function ZibbyOnboarding(): ReactElement {
  const [place, setPlace] = useState(0);
  // Until an answer says otherwise the goal is "personal", which makes the subject page ask what
  // they would like to learn.
  const [state, setState] = useState<SurveyAnswers>({ answers: {}, goal: "personal" });
  const [subject, setSubject] = useState("");
  const [name, setName] = useState("");
  const [pdfId, setPdfId] = useState<string>();
  const [isBusy, setBusy] = useState(false);
  // The index stays in range: the last page calls finish and not next, and the way back is offered
  // only above 0.
  const page = pages[place]!;

  // Counts from the position of this render, so two presses before the next render lead to the
  // same page and skip none.
  const next = () => setPlace(place + 1);
  /** A failure leaves the person on the page. */
  const run = async (act: () => Promise<void>) => {
    if (isBusy) return;
    setBusy(true);
    try {
      await act();
    } catch (error) {
      toast.error(messageOf(error));
    } finally {
      setBusy(false);
    }
  };
  // For pages with nothing to store. It records the page that is being left, so the record comes
  // before the move.
  const goOn = () => {
    void recordUsage("ZibbyOnboardingContinued", { page });
    next();
  };
  const choose = (question: SurveyQuestion, answer: string) => {
    // Counted at the press, before anything is stored, so an answer whose storing fails is in the
    // count too.
    void recordUsage(`ZibbyOnboardingAnswer_${question}_${answer}`);
    return run(async () => {
      // This answer ends the survey here. It is neither kept in the state nor followed by a next
      // page, as beginAnew takes over.
      if (answer === ONLY_NOTES) {
        await chooseOnlyNotes();
        void recordUsage("ZibbyOnboardingRedirectedToNotes");
        return firstSteps().beginAnew();
      }
      const after = withAnswer(state, question, answer);
      // The subject answers a question that depends on the goal. A name typed for "Which exam is
      // it?" would make no sense once the goal is "class", so it is emptied. An answer that leaves
      // the goal alone keeps it.
      if (after.goal !== state.goal) setSubject("");
      setState(after);
      // The choice is already visible by now. If storing fails, it stays marked, but the page
      // doesn't move on and the person can choose again.
      await storeSurveyAnswer(question, answer);
      next();
    });
  };
  const saveName = () =>
    run(async () => {
      await storeLearnerName(name.trim());
      void recordUsage("ZibbyOnboardingNameSaved");
      next();
    });
  const upload = (files: readonly File[]) =>
    run(async () => {
      const file = validateOnboardingPdf(files);
      // Without a file to upload the person stays on this page.
      if (!file) return;
      // Only the id is kept. It chooses the label of the last button and tells finish what to
      // file.
      setPdfId((await uploadOnboardingPdf(file))._id);
      next();
    });
  const finish = () =>
    run(async () => {
      // Taken before the wait, so that steps which end during it can be told from steps that were
      // over already. False before and true after means the person has left, and nothing more may
      // open.
      const wereOver = firstSteps().areOver();
      // What may fail comes first: after the mark there is no page left to tell of it.
      const { folder, pdf } = await fileFirstSource(subject, pdfId);
      // Whoever has skipped meanwhile is elsewhere. Another window may have ended them before.
      if (!wereOver && firstSteps().areOver()) return;
      // The PDF goes before the folder. Either may be missing, and with neither the notes open.
      const opened = pdf ?? folder;
      markAsOver("end");
      void recordUsage(pdf ? "ZibbyOnboardingCompleted" : "ZibbyOnboardingCompletedWithoutUpload");
      countSlideshowEnd();
      if (opened) firstSteps().openDocument(opened._id);
      else firstSteps().openNotes();
      // Comes last because the document has to be open first and the learning place then opens for
      // it.
      if (pdf) await learningPlace().open(pdf._id);
    });

  const view = () => {
    switch (page) {
      case "identity":
      case "achievement":
      case "referral":
        return (
          <QuestionPage
            question={page}
            chosen={state.answers[page]}
            isBusy={isBusy}
            onChoose={(answer) => choose(page, answer)}
          />
        );
      case "practice":
        return <PracticeExplainerPage onContinue={goOn} />;
      case "folders":
        return <ClassesExamsIntroPage onContinue={goOn} />;
      case "name":
        return (
          <TypedAnswerPage
            title={translate("What should I call you?")}
            value={name}
            onChange={setName}
            isBusy={isBusy}
            onContinue={saveName}
          />
        );
      case "subject":
        return (
          <TypedAnswerPage
            title={state.goal === "exam" ? translate("Which exam is it?") : translate("What would you like to learn?")}
            subtitle={translate("Your first folder gets its name.")}
            value={subject}
            onChange={setSubject}
            onContinue={goOn}
            onSkipStep={() => {
              // Clears what was typed as well, or a skipped subject would still be handed to
              // fileFirstSource.
              setSubject("");
              next();
            }}
          />
        );
      case "upload":
        // Skipping leaves pdfId alone, so a PDF uploaded before a step back still counts at the
        // end.
        return <AiFlowUploadPage isBusy={isBusy} onFiles={upload} onSkipStep={next} />;
      case "end":
        return (
          <StepPage
            picture={<GraduationCapMascot pose="hello" size={88} decorative />}
            title={translate("That was all I wanted to know.")}
            isBusy={isBusy}
            continueLabel={pdfId ? translate("Open my PDF") : translate("Open my notes")}
            onContinue={finish}
          />
        );
    }
  };
  // Progress runs from 1/9 on the first page to 9/9 on the last. There is no way back while
  // something is running, as its end would set a position counted from the old page. The key gives
  // each page fresh elements, even where two pages use the same component.
  return (
    <OnboardingPageFrame
      progress={(place + 1) / pages.length}
      onBack={place > 0 && !isBusy ? () => setPlace(place - 1) : undefined}
      onSkip={() => skipOnboarding(page)}
    >
      <div key={page} className="contents">
        {view()}
      </div>
    </OnboardingPageFrame>
  );
}
