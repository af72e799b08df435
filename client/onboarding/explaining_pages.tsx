/*
 * Shows onboarding pages that explain practice, folders and ways to make cards, and one that takes
 * a first PDF. Each page fills a `StepPage` with translated texts and hands its callbacks on. The
 * pages hold no state: whether one is busy and what comes next is decided by whoever renders them.
 */
import type { ReactElement, ReactNode } from "react";
import { translate } from "#client/runtime/translate.ts";
import { FileDrop } from "#client/ui/controls/file_drop.tsx";
import { Spinner } from "#client/ui/controls/spinner.tsx";
import { FeatureTileRow } from "./features.tsx";
import { StepPage } from "./page_frame.tsx";

/**
 * All three go to `StepPage` unchanged. `onContinue` may return anything, including a promise.
 */
export interface ExplainingPageProps {
  continueLabel?: string;
  isBusy?: boolean;
  onContinue(): unknown;
}

/** Why practice is spread over days. */
export function PracticeExplainerPage(props: ExplainingPageProps): ReactElement {
  // The props are spread last, but their type has neither title nor subtitle, so the texts here
  // stand.
  return (
    <StepPage
      title={translate("What you practice stays")}
      subtitle={translate("A card comes back right before you would forget it. Each time the pause gets longer.")}
      {...props}
    >
      <ForgettingCurve />
    </StepPage>
  );
}

/** How much one remembers, day after day: it falls, and more slowly after each practice. */
function ForgettingCurve(): ReactElement {
  // Smaller y is higher, so y 16 means full memory. The solid line jumps back there at x 50, 128
  // and 262, where the circles mark a practice. Before each jump it has fallen less over a longer
  // stretch: to 62 after 38 units, to 54 after 78, to 46 after 134. The dashed line, without
  // practice, sinks to 124. Move a jump and its circle together.
  return (
    <svg width={440} height={150} viewBox="0 0 440 150" fill="none" aria-hidden className="max-w-full">
      <path d="M12 16C30 70 60 116 428 124" stroke="var(--border-strong)" strokeWidth={2} strokeDasharray="4 5" />
      <path
        d="M12 16Q24 50 50 62V16Q82 46 128 54V16Q186 40 262 46V16Q350 32 428 36"
        stroke="var(--content-accent)"
        strokeWidth={2.5}
        strokeLinejoin="round"
      />
      {[50, 128, 262].map((x) => (
        <circle
          key={x}
          cx={x}
          cy={16}
          r={5}
          fill="var(--background-primary)"
          stroke="var(--content-accent)"
          strokeWidth={2.5}
        />
      ))}
      <path d="M12 136H428" stroke="var(--border)" />
    </svg>
  );
}

/** What folders are for, for people with classes or exams. */
export function ClassesExamsIntroPage(props: ExplainingPageProps): ReactElement {
  // Has no content of its own between the subtitle and the way on.
  return (
    <StepPage
      title={translate("A folder for each class or exam")}
      subtitle={translate(
        "It keeps your notes, PDFs and flashcards together. Tell it the date of an exam, and your practice is planned up to that day.",
      )}
      {...props}
    />
  );
}

export function CardCreationMethodPage(props: ExplainingPageProps): ReactElement {
  // Built on each render, so that `translate` is not called at module load. The first text of each
  // pair is also its React key, so the names must differ in every language.
  const ways = [
    [translate("Write one"), translate("Any line of your notes, with >> between question and answer")],
    [translate("Have them written"), translate("From a PDF, a web page or a document of yours")],
    [translate("Cover a picture"), translate("A part of it becomes the question")],
  ];
  return (
    <StepPage title={translate("Three ways to a flashcard")} {...props}>
      <dl className="flex w-[440px] max-w-full flex-col gap-4 text-start">
        {ways.map(([name, text]) => (
          <div key={name}>
            <dt className="font-medium text-md">{name}</dt>
            <dd className="text-ui zq-clr-content-secondary">{text}</dd>
          </div>
        ))}
      </dl>
    </StepPage>
  );
}

/**
 * There is no `onContinue` here: the user goes on by giving files, by skipping, or through what
 * `children` offers.
 */
interface UploadPageProps {
  title?: string;
  subtitle?: string;
  isBusy?: boolean;
  onFiles(files: readonly File[]): unknown;
  onSkipStep?(): unknown;
  /** Other ways to go on. */
  children?: ReactNode;
}

/** A first PDF, and what becomes of it. */
export function AiFlowUploadPage({ children, isBusy, onFiles, onSkipStep, ...texts }: UploadPageProps): ReactElement {
  // The defaults stand in only for `undefined`, so a caller can replace one text and keep the
  // other.
  const {
    title = translate("What are you learning right now?"),
    subtitle = translate("Bring a PDF of it, such as a chapter or slides."),
  } = texts;
  // While busy, a status message takes the place of the drop area, so no further files can be
  // given, and screen readers can announce it. `void` drops what `onFiles` returns: the page
  // neither waits for it nor handles its failure, and shows progress through `isBusy` alone. The
  // feature tiles and `children` stay visible throughout.
  return (
    <StepPage title={title} subtitle={subtitle} isBusy={isBusy} onSkipStep={onSkipStep}>
      {isBusy ? (
        <p role="status" className="flex h-24 items-center gap-2 text-ui zq-clr-content-secondary">
          <Spinner size={16} />
          {translate("Adding your file…")}
        </p>
      ) : (
        <div className="flex w-[440px] max-w-full flex-col">
          <FileDrop accept=".pdf" multiple onFiles={(files) => void onFiles(files)}>
            {translate("Drop a PDF here, or choose one")}
          </FileDrop>
        </div>
      )}
      <div className="mt-6 mb-2">
        <FeatureTileRow />
      </div>
      {children}
    </StepPage>
  );
}
