/*
 * Draws the pages of the interactive onboarding and maps each page id to its component. A page
 * gets a snapshot of the state and changes it only by calling the flow, which decides what comes
 * next. Text fields keep a local draft and hand it over on submit, except the details field, which
 * also writes to the flow at each change. The questions about a PDF and the sample lessons come
 * from neighbouring modules, and the lesson itself is loaded on demand.
 */
import { type ComponentType, type ReactElement, useState } from "react";
import { lessonVoice } from "#client/learning/lessons/needs.ts";
import { planRunOf } from "#client/learning/plan/pipeline/plan_runs.ts";
import { getEffectiveStudyLanguage } from "#client/learning/plan/pipeline/source_profile.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import { translate } from "#client/runtime/translate.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { lazyComponent } from "#client/ui/controls/lazy_component.ts";
import { CenteredSpinner } from "#client/ui/controls/spinner.tsx";
import { useAsync } from "#client/ui/hooks/use_async.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { TextToSpeechIcon } from "#client/ui/icons/icons.ts";
import { GraduationCapMascot } from "#client/ui/mascot/graduation_cap_mascot.tsx";
import { AiFlowUploadPage } from "../explaining_pages.tsx";
import { FeatureList } from "../features.tsx";
import { firstSteps } from "../needs.ts";
import { StepPage, TypedAnswerPage } from "../page_frame.tsx";
import { OptionList, QuestionPage } from "../question_page.tsx";
import type { Goal, SurveyQuestion } from "../survey.ts";
import type { InteractiveOnboardingFlow, InteractiveOnboardingState } from "./flow.ts";
import type { OnboardingPageId } from "./page_order.ts";
import {
  detailQuestionText,
  LessonDetailQuestion,
  LessonLanguageQuestion,
  languageQuestionText,
  PdfTopicSuggestions,
} from "./pdf_questions.tsx";
import { findSampleLessons } from "./sample_lessons.ts";

export interface PageProps {
  flow: InteractiveOnboardingFlow;
  state: InteractiveOnboardingState;
  isBusy: boolean;
}

/**
 * The slot for skipping a step holds the offer of another language here. Where there is none, both
 * its label and its action are undefined.
 */
function Welcome({ flow }: PageProps): ReactElement {
  const other = firstSteps().otherLanguage();
  return (
    <StepPage
      picture={<GraduationCapMascot pose="hello" size={88} decorative />}
      title={translate("Welcome to Kessaro")}
      subtitle={translate("I’m Zibby. A few questions and a short first lesson, then you have your notes to yourself.")}
      continueLabel={translate("Let’s begin")}
      onContinue={() => flow.goOn()}
      onSkipStep={other?.speak}
      skipStepLabel={other?.name}
    />
  );
}

/**
 * With the lesson first, this is the last page of the order. The text then promises no lesson
 * about the PDF, and the button for going on without one is left out, since the sample lesson has
 * its own place earlier.
 */
function Upload({ flow, isBusy }: PageProps): ReactElement {
  const { demoFirst } = flow;
  return (
    <AiFlowUploadPage
      subtitle={
        demoFirst
          ? translate("Bring a PDF of it, such as a chapter or slides, and go on with it right away.")
          : translate("Bring a PDF of it, such as a chapter or slides. Your first lesson will be about it.")
      }
      isBusy={isBusy}
      onFiles={(files) => flow.uploadAtUploadPage(files)}
      onSkipStep={() => flow.skipCurrentPage()}
    >
      {!demoFirst && (
        <Button className="mt-4" disabled={isBusy} onClick={() => void flow.goOnWithoutPdf()}>
          {translate("I have no PDF at hand")}
        </Button>
      )}
    </AiFlowUploadPage>
  );
}

function NoPdfSubject({ flow, state }: PageProps): ReactElement {
  // Read from the state on mount only. Until it is submitted the text lives in this component, so
  // leaving the page drops it.
  const [subject, setSubject] = useState(state.typedSubject ?? "");
  return (
    <TypedAnswerPage
      title={translate("What would you like to learn?")}
      subtitle={translate("Your first folder gets its name.")}
      placeholder={translate("Cell biology")}
      value={subject}
      onChange={setSubject}
      onContinue={() => flow.submitTypedSubject(subject)}
      onSkipStep={() => flow.skipCurrentPage()}
    />
  );
}

function SamplePick({ flow, state }: PageProps): ReactElement {
  // Searched once per mount. `??` passes over only null and undefined, so an empty `typedSubject`
  // still wins over `subject`, and the search then gets an empty string.
  const samples = useAsync(() => findSampleLessons(state.typedSubject ?? state.subject ?? ""), []);
  // False while `samples` is still undefined, so the page first shows the spinner under the usual
  // title with a way to skip. Only an empty result turns that skip into the continue button; both
  // call `skipCurrentPage`, as there is no sample to go on with.
  const hasNone = samples?.length === 0;
  return (
    <StepPage
      title={hasNone ? translate("Your lessons begin with a text of yours") : translate("Choose a first lesson")}
      subtitle={
        hasNone
          ? translate("Add a PDF later, and I teach you what is in it.")
          : translate("Just to see how it goes. Later I teach from your own texts.")
      }
      onContinue={hasNone ? () => flow.skipCurrentPage() : undefined}
      onSkipStep={hasNone ? undefined : () => flow.skipCurrentPage()}
    >
      {samples ? (
        samples.length > 0 && (
          <OptionList
            options={samples.map(({ id, lesson, title }) => ({
              answer: id,
              label: title,
              hint: translate("{{count, number}} steps", { count: lesson.slides.length }),
            }))}
            chosen={state.sampleId}
            onChoose={(chosen) => flow.chooseSample(samples.find(({ id }) => id === chosen)!)}
          />
        )
      ) : (
        <CenteredSpinner />
      )}
    </StepPage>
  );
}

function Question({ flow, isBusy, state }: PageProps): ReactElement {
  // The cast rests on `pageViews`, which uses this component for `identity`, `achievement` and
  // `referral` alone. Mapping a page here that is no survey question would compile and then look
  // up an answer that does not exist.
  const question = state.page as SurveyQuestion;
  return (
    <QuestionPage
      question={question}
      chosen={state.answers[question]}
      isBusy={isBusy}
      onChoose={(answer) => flow.chooseSurveyAnswer(question, answer)}
      onSkipStep={() => flow.skipCurrentPage()}
    />
  );
}

/**
 * There is no default case on purpose of the types: under strict null checks, a goal added to
 * `Goal` without its texts here fails to compile.
 */
function detailTexts(goal: Goal): { title: string; placeholder: string } {
  switch (goal) {
    case "class":
      return { title: translate("Which class comes first?"), placeholder: translate("Cell biology") };
    case "exam":
      return { title: translate("Which exam is it?"), placeholder: translate("Final exam in biology") };
    case "personal":
      return { title: translate("What would you like to learn?"), placeholder: translate("Spanish") };
  }
}

function Details({ flow, state }: PageProps): ReactElement {
  // The flow tells of a change a moment later. A field that waited for it would lose letters.
  const [draft, setDraft] = useState(state.detailsDraft);
  // Typing and picking a suggestion both go through here, so a pick replaces the whole text. The
  // flow needs each change because `submitDetails` is called without the text.
  const write = (detailsDraft: string) => {
    setDraft(detailsDraft);
    flow.patch({ detailsDraft });
  };
  return (
    <TypedAnswerPage
      {...detailTexts(state.goal)}
      subtitle={translate("Your first folder gets its name.")}
      value={draft}
      onChange={write}
      onContinue={() => flow.submitDetails()}
      onSkipStep={() => flow.skipCurrentPage()}
    >
      {state.uploaded && <TopicOfPdf pdfId={state.uploaded.pdfId} onPick={write} />}
    </TypedAnswerPage>
  );
}

/** The title that was found in the PDF, or that its text was given. */
function TopicOfPdf({ onPick, pdfId }: { pdfId: string; onPick(topic: string): void }): ReactElement {
  // Runs again when the record or the plan run changes, so a better title shows up while the page
  // is open. With no plan run the type falls back to an empty string, which is not in the list and
  // so counts as not reading.
  const { isReading, title } = useReactive(
    () => ({
      title: getZibCollection(currentKnowledgeBaseId()).findOne(pdfId)?.getKeyAsString(),
      isReading: ["loading", "extracting_text"].includes(planRunOf(pdfId)?.type ?? ""),
    }),
    [pdfId],
    "topicOfPdf",
  );
  // Drops a file ending in any case, and only at the end: "Cells.PDF" becomes "Cells". With no
  // record the title stays undefined, and nothing is shown unless the PDF is being read.
  return <PdfTopicSuggestions topicTitle={title?.replace(/\.pdf$/i, "")} isReading={isReading} onPick={onPick} />;
}

/**
 * Like the typed subject, the name is a local draft that starts from what the flow already knows,
 * so somebody who comes back after submitting finds it filled in.
 */
function Name({ flow, isBusy, state }: PageProps): ReactElement {
  const [name, setName] = useState(state.learnerName ?? "");
  return (
    <TypedAnswerPage
      title={translate("What should I call you?")}
      autoComplete="given-name"
      value={name}
      onChange={setName}
      isBusy={isBusy}
      onContinue={() => flow.submitLearnerName(name)}
      onSkipStep={() => flow.skipCurrentPage()}
    />
  );
}

function LessonLanguage({ flow, state }: PageProps): ReactElement {
  const { languageQuestion } = state;
  // `onboardingPageOrder` puts this page in only when the question is set. The check narrows the
  // type, and a page reached in another way fails here while rendering, within the step boundary.
  if (!languageQuestion) throw new Error("There is no question about the language.");
  const { detected } = languageQuestion;
  return (
    <StepPage title={languageQuestionText(detected)} onSkipStep={() => flow.skipCurrentPage()}>
      <LessonLanguageQuestion
        detected={detected}
        current={getEffectiveStudyLanguage()}
        onChoose={(iso) => flow.chooseLessonLanguage(iso)}
      />
    </StepPage>
  );
}

/**
 * The page has its place only while `detailQuestion` is set, so the 0 is there for the type.
 * Unlike the language page it would not throw, but speak of 0 pages.
 */
function LessonDetail({ flow, state }: PageProps): ReactElement {
  return (
    <StepPage
      title={detailQuestionText(state.detailQuestion?.pageCount ?? 0)}
      onSkipStep={() => flow.skipCurrentPage()}
    >
      <LessonDetailQuestion onChoose={(detail) => flow.chooseLessonDetail(detail)} />
    </StepPage>
  );
}

function SessionIntro({ flow, state }: PageProps): ReactElement {
  // The name is used only when the check marks it as real, and then in the form the check gives.
  // With no check, or another result, the title does without a name.
  const { learnerNameCheck: check } = state;
  return (
    <StepPage
      picture={<GraduationCapMascot pose="hello" size={88} decorative />}
      title={
        check?.real
          ? translate("{{name}}, ready for a short lesson?", { name: check.name })
          : translate("Ready for a short lesson?")
      }
      subtitle={translate("I draw, explain and ask. You can stop at any time.")}
      onContinue={() => flow.goOn()}
      onSkipStep={() => flow.skipCurrentPage()}
    />
  );
}

function Volume({ flow }: PageProps): ReactElement {
  // A voice without `speak` makes the button do nothing. The sample is spoken from a click, which
  // also suits browsers that hold back sound until the person has interacted with the page.
  const say = () =>
    lessonVoice().speak?.(translate("Hello! Can you hear me?"), {
      about: "no note",
      rate: 1,
      // Nothing on this page follows the words as they are spoken, so the callbacks stay empty.
      onStart() {},
      onWord() {},
      onEnd() {},
    });
  return (
    <StepPage
      title={translate("Turn your sound on")}
      subtitle={translate("I talk while I draw. Without sound you can read along.")}
      onContinue={() => flow.goOn()}
      onSkipStep={() => flow.skipCurrentPage()}
    >
      <Button startEnhancer={TextToSpeechIcon} onClick={say}>
        {translate("Say something")}
      </Button>
    </StepPage>
  );
}

/**
 * Whoever skipped the lesson gets no trophy and no words about practice. The step offers no skip,
 * only the way on.
 */
function Closing({ flow, state }: PageProps): ReactElement {
  const { learnerNameCheck: check, skipDemo } = state;
  return (
    <StepPage
      picture={<GraduationCapMascot pose={skipDemo ? "hello" : "trophy"} size={88} decorative />}
      title={check?.real ? translate("Well done, {{name}}!", { name: check.name }) : translate("Well done!")}
      subtitle={
        skipDemo
          ? translate("That was all I wanted to know.")
          : translate("What you practice comes back right before you would forget it.")
      }
      onContinue={() => flow.goOn()}
    />
  );
}

/**
 * With the lesson first, `upload` still follows, so the label is left to `StepPage`. Otherwise
 * this is the last page, and the label names what opens: the PDF if one was uploaded, else the
 * notes.
 */
function NextFeatures({ flow, isBusy, state }: PageProps): ReactElement {
  return (
    <StepPage
      title={translate("Everything begins in your notes")}
      subtitle={translate("Write, ask and practice in one place. The page “Tutorials” shows how, whenever you like.")}
      isBusy={isBusy}
      continueLabel={
        flow.demoFirst ? undefined : state.uploaded ? translate("Open my PDF") : translate("Open my notes")
      }
      onContinue={() => flow.goOn()}
    >
      <FeatureList />
    </StepPage>
  );
}

/**
 * The record type demands a view for each page id, so a new id without one does not compile. The
 * lesson is imported when it is first rendered, which keeps its code out of the initial load of
 * these pages.
 */
export const pageViews: Record<OnboardingPageId, ComponentType<PageProps>> = {
  welcome: Welcome,
  upload: Upload,
  noPdfSubject: NoPdfSubject,
  samplePick: SamplePick,
  identity: Question,
  achievement: Question,
  details: Details,
  name: Name,
  referral: Question,
  sessionIntro: SessionIntro,
  volume: Volume,
  lesson: lazyComponent(async () => (await import("./demo_lesson.tsx")).DemoLesson),
  lessonLanguage: LessonLanguage,
  lessonDetail: LessonDetail,
  closing: Closing,
  nextFeatures: NextFeatures,
};
