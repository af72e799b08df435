/*
 * Draws the page shown after an exam: the score, a message, what to do next, the changes in topics
 * and the review of the questions. The score is there from the first render, while the changes in
 * topics may arrive later through `progressUpdateState` and the summary. The main component
 * derives a few flags from both, and these decide which buttons and cards appear and which of them
 * stands out. The message is kept in state, so later renders don't draw a new one. Summaries and
 * flashcards are looked up by id only when their button is clicked.
 */
import { type ReactElement, type ReactNode, useState } from "react";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { LearnPdfSection } from "#client/records/learning_source.ts";
import type { PracticeExam } from "#client/records/practice_exam.ts";
import { translate } from "#client/runtime/translate.ts";
import { minutesAndSeconds } from "#client/runtime/values/clock_text.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { ProgressBar } from "#client/ui/controls/progress_bar.tsx";
import { Page, PageTitle } from "#client/ui/display/page.tsx";
import { BreakpointWidths, useMediaQuery } from "#client/ui/hooks/breakpoints.ts";
import { CheckIcon, CloseIcon, LearnPdfReviewTrendUpIcon, StopwatchOutlineIcon } from "#client/ui/icons/icons.ts";
import { learningPlace } from "../../needs.ts";
import { navigateToLearnSummary } from "../../plan/summaries/open_summary.ts";
import { unwrittenQuestionsOf } from "../exam/exam_progress.ts";
import type { ExamScore } from "../exam/exam_score.ts";
import type { ProgressUpdateSummary, TopicResult } from "../exam/finish_attempt.ts";
import type { NormalizedExamQuestion } from "../questions/exam_questions.ts";
import { UnwrittenQuestions } from "./exam_views.tsx";
import { KnownSections } from "./known_sections.tsx";
import { pickResultsMessage } from "./results_message.ts";
import { QuestionReviewList } from "./review_list.tsx";

/**
 * "idle" hides the learning progress and keeps the message from speaking of topics, "loading"
 * shows a line to wait by, and "ready" unlocks the focused summary and the card for the next
 * section.
 */
export type ProgressUpdateState = "idle" | "loading" | "ready";

interface PracticeExamResultsScreenProps {
  exam: PracticeExam;
  questions: readonly NormalizedExamQuestion[];
  score: ExamScore;
  /**
   * Cut down to whole seconds for display, so 61,999 ms counts as 61 seconds.
   */
  elapsedMs: number;
  progressUpdateState: ProgressUpdateState;
  /**
   * May be missing in any state, so its readers fall back to zero topics or empty lists.
   */
  progressUpdateSummary?: ProgressUpdateSummary;
  section?: LearnPdfSection;
  /** The one after it. */
  nextSection?: LearnPdfSection;
  topicTitleOf(index: number): string | undefined;
  onSkipTopic(index: number): void;
  /** The tutor's chat may take the place of this screen. */
  onAskTutor(): void;
  /**
   * Shares one button with `onTryMoreQuestions` and goes first: more questions are offered only
   * when none remain here.
   */
  onResumeTest(): void;
  /** Not there where the source has no sections. */
  onTryMoreQuestions?(): void;
  onClose(): void;
  /** Of an exam whose writing broke off. */
  onWriteRest(): void;
  /** What was done about the last question, and can be undone. */
  notice?: ReactNode;
  /** What a guided quiz says in place of the changes in topics. `hasMain`: something above it is to be done first. */
  recap?(hasMain: boolean): ReactNode;
}

export function PracticeExamResultsScreen(props: PracticeExamResultsScreenProps): ReactElement {
  const { exam, nextSection, progressUpdateState, progressUpdateSummary: summary, score, section } = props;
  const isReady = progressUpdateState === "ready";
  // Ungraded answers count as unfinished too: two open questions and one ungraded make the button
  // say that 3 more remain.
  const remaining = score.openCount + score.ungradedCount;
  // Without the check of the total, an exam in which nothing counts would pass as all correct,
  // since 0 equals 0.
  const isAllCorrect = score.totalQuestions > 0 && score.correctCount === score.totalQuestions;
  const isWide = useMediaQuery(`(min-width: ${BreakpointWidths.sm})`);
  // What comes later changes the page below, not what was said.
  const [pickedMessage] = useState(() =>
    pickResultsMessage(
      {
        scorePercent: score.scorePercent,
        topicsNeedingReviewCount: summary ? summary.totalTopicsInSection - summary.masteredTopicsInSection : 0,
        showProgressUpdate: progressUpdateState !== "idle",
      },
      Math.random(),
    ),
  );
  // An open question still has an entry in `results`, so this replaces the message only when no
  // question has an entry at all. The check runs on each render, unlike the draw above, so the
  // text can change once the last question is left out.
  const message = score.results.some(Boolean)
    ? pickedMessage
    : { title: translate("No question is left"), subtitle: translate("All of them were left out.") };
  // As long as some questions are unwritten, the title says that a part is done, the subtitle is
  // dropped and the next section is not recommended, however good the score.
  const isWhole = !unwrittenQuestionsOf(exam);
  // Testing `nextSection` inside this constant also tells TypeScript that it is set wherever the
  // constant is true, which the card below relies on. `section` gets the same treatment in the
  // next line.
  const showsNextSection = isAllCorrect && isWhole && nextSection && isReady;
  // The summary and the card exclude each other: the card needs every answer to be right, the
  // summary needs that not to be so. An exam outside a section gets no summary button.
  const showsFocusedSummary = !showsNextSection && isReady && section && !isAllCorrect;
  // Only one button should stand out. When one of the two is shown, the button for resuming turns
  // to an outline, and `recap` is told so that it can give way as well.
  const hasMain = !!(showsFocusedSummary || showsNextSection);
  // The ring gets no percentage when nothing counts, so it shows a dash and not 0%. The box around
  // the unwritten questions and the notice hides itself when both render nothing, which saves its
  // margin. The focused summary is given the titles of the wrong topics, or undefined while there
  // is no summary. The way back leads to the sections if the exam has one and otherwise calls
  // `onClose`. A `recap` takes the place of the learning progress, even when there are changes to
  // show.
  return (
    <Page>
      <div className="flex items-center gap-8">
        <AccuracyRing percent={score.totalQuestions > 0 ? score.scorePercent : undefined} />
        <div className="min-w-0">
          {/* A few right answers of many that were to come are no triumph. */}
          <PageTitle>{isWhole ? message.title : translate("A part is done")}</PageTitle>
          {isWhole && <p className="text-base zq-clr-content-secondary">{message.subtitle}</p>}
          <div className="mt-2 flex flex-wrap gap-4 text-md zq-clr-content-secondary">
            {score.totalQuestions > 0 && (
              <Stat icon={<CheckIcon size={14} />} label={translate("Correct")}>
                {`${score.correctCount}/${score.totalQuestions}`}
              </Stat>
            )}
            <Stat icon={<StopwatchOutlineIcon size={14} />} label={translate("Time")}>
              {minutesAndSeconds(Math.floor(props.elapsedMs / 1000))}
            </Stat>
          </div>
        </div>
      </div>
      <div className="mt-6 flex flex-col gap-2 empty:hidden">
        <UnwrittenQuestions exam={exam} onWriteRest={props.onWriteRest} />
        {props.notice}
      </div>
      {showsNextSection && <RecommendedNextSectionCard sourceId={exam.learnPdfZibId} section={nextSection} />}
      <div className="mt-6 flex flex-wrap items-center gap-2">
        {showsFocusedSummary && (
          <Button
            kind="primary"
            size="large"
            onClick={() =>
              void openSummary(
                exam.learnPdfZibId,
                section,
                summary?.wrongTopics.map(({ title }) => title),
              )
            }
          >
            {isWide ? translate("Focused Summary on Missed Quizzes - 2 min") : translate("Focused Summary - 2 min")}
          </Button>
        )}
        {(remaining > 0 || props.onTryMoreQuestions) && (
          <Button
            kind={hasMain || props.recap ? "outline" : "primary"}
            onClick={remaining > 0 ? props.onResumeTest : props.onTryMoreQuestions}
          >
            {remaining === 0
              ? translate("More Quiz Questions")
              : remaining === 1
                ? translate("Resume Test (1 more question)")
                : translate("Resume Test ({{count,number}} more questions)", { count: remaining })}
          </Button>
        )}
        <Button
          kind="quiet"
          // With the room before its words, the row would be too long.
          className="-ms-2"
          // The way back may lead to another tab, where somebody has looked something up.
          onClick={section ? () => void learningPlace().backTo(exam.learnPdfZibId) : props.onClose}
        >
          {section ? translate("Back To Sections") : translate("Back")}
        </Button>
      </div>
      {props.recap?.(hasMain)}
      {!props.recap && progressUpdateState !== "idle" && (
        <ResultsLearningProgress
          isLoading={progressUpdateState === "loading"}
          summary={summary}
          isOfOne={section !== undefined}
        />
      )}
      <KnownSections exam={exam} score={score} />
      <QuestionReviewList
        exam={exam}
        questions={props.questions}
        results={score.results}
        topicTitleOf={props.topicTitleOf}
        onSkipTopic={props.onSkipTopic}
        onAskTutor={props.onAskTutor}
      />
    </Page>
  );
}

/**
 * The value comes as finished text, so the caller does the formatting, such as "8/10" for eight
 * right answers of ten.
 */
function Stat({ icon, label, children }: { icon: ReactElement; label: string; children: string }): ReactElement {
  return (
    <span className="flex items-center gap-1.5">
      {icon}
      {label} <strong className="font-semibold zq-clr-content-primary">{children}</strong>
    </span>
  );
}

/**
 * Tied to the view box of 112 and the stroke of 8: half the stroke lies outside the radius, and 52
 * + 4 = 56 is just the distance from the centre to the edge. A larger radius would be clipped.
 */
const RADIUS = 52;
/**
 * The circumference, about 326.7, by which a percentage becomes a length along the ring.
 */
const AROUND = 2 * Math.PI * RADIUS;

/** Without a percentage where no answer counts. */
function AccuracyRing({ percent }: { percent: number | undefined }): ReactElement {
  // The arc is a single dash: 75 percent draws about 245 of 326.7. The gap after it is a full
  // circle long, so no second dash begins. The quarter turn backwards moves the start from the
  // right side to the top. At 0 the arc is left out altogether, because its round ends would still
  // leave a dot, while the text in the middle does show 0%.
  return (
    <div className="relative size-28 shrink-0">
      <svg viewBox="0 0 112 112" className="-rotate-90" aria-hidden>
        <circle cx="56" cy="56" r={RADIUS} fill="none" stroke="var(--border)" strokeWidth="8" />
        {!!percent && (
          <circle
            cx="56"
            cy="56"
            r={RADIUS}
            fill="none"
            stroke="var(--success)"
            strokeWidth="8"
            strokeLinecap="round"
            strokeDasharray={`${(AROUND * percent) / 100} ${AROUND}`}
          />
        )}
      </svg>
      <div className="absolute inset-0 flex flex-col items-center justify-center">
        <span className="font-bold text-2xl">{percent === undefined ? "–" : `${percent}%`}</span>
        <span className="text-sm zq-clr-content-secondary">{translate("Accuracy")}</span>
      </div>
    </div>
  );
}

interface SectionMasteryProps {
  summary?: ProgressUpdateSummary;
  /** Not of several sections together. */
  isOfOne: boolean;
}

interface ResultsLearningProgressProps extends SectionMasteryProps {
  isLoading: boolean;
}

function ResultsLearningProgress({ isLoading, isOfOne, summary }: ResultsLearningProgressProps): ReactElement {
  // A missing summary counts as one without topics, so in the "ready" state it leads to the line
  // saying that no changes were recorded.
  const { wrongTopics = [] } = summary ?? {};
  const improved = summary?.improvedTopics ?? [];
  // Improved topics replace the correct ones and are not added to them. With two improved and five
  // correct, just the two are listed, under the title about increased mastery; with none improved,
  // the five appear under the plain title.
  const right = improved.length > 0 ? improved : (summary?.correctTopics ?? []);
  // Loading is tested before the empty lists, or the page would claim that nothing changed while
  // the answers are still being analyzed. The mastery line stands outside that choice and can show
  // as soon as the summary has totals. A group without topics is left out, and the grid then gives
  // its room to the other.
  return (
    <section className="mt-7 border-t pt-6">
      <h2 className="font-semibold text-ui">{translate("Learning Progress")}</h2>
      <SectionMastery summary={summary} isOfOne={isOfOne} />
      {isLoading ? (
        <p role="status" className="mt-3 text-ui zq-clr-content-secondary">
          {translate("Analyzing your answers...")}
        </p>
      ) : right.length + wrongTopics.length === 0 ? (
        <p className="mt-3 text-ui zq-clr-content-secondary">
          {translate("No topic changes were recorded for this session.")}
        </p>
      ) : (
        <div className="mt-3 grid grid-cols-[repeat(auto-fit,minmax(260px,1fr))] gap-10 gap-y-5">
          {right.length > 0 && (
            <TopicResultGroup
              title={improved.length > 0 ? translate("Correct: Mastery increased") : translate("Correct")}
              topics={right}
              tone="success"
            />
          )}
          {wrongTopics.length > 0 && (
            <TopicResultGroup title={translate("Incorrect: Needs review")} topics={wrongTopics} tone="error" />
          )}
        </div>
      )}
    </section>
  );
}

/**
 * Says how many topics are mastered, counted over the section or sections as a whole and not just
 * over this exam. It renders nothing without a summary.
 */
export function SectionMastery({ summary, isOfOne }: SectionMasteryProps): ReactElement | null {
  const { masteredTopicsInSection: mastered = 0, totalTopicsInSection: total = 0 } = summary ?? {};
  // Also guards the comparison further down, where 0 of 0 would read as everything mastered.
  if (total === 0) return null;
  // Several sections get the plain count even when all their topics are mastered.
  if (!isOfOne) {
    return (
      <p className="text-ui zq-clr-content-secondary">
        {translate("You've mastered {{mastered,number}} out of {{total,number}} topics in these sections.", {
          mastered,
          total,
        })}
      </p>
    );
  }
  // 1 of 1 gets the wording for a single topic, 5 of 5 the one for all, and 3 of 5 the count with
  // the offer of help.
  return (
    <p className="text-ui zq-clr-content-secondary">
      {mastered === total
        ? total === 1
          ? translate("You've mastered the topic of this section.")
          : translate("You've mastered all {{count,number}} topics in this section.", { count: total })
        : translate(
            "You've mastered {{mastered,number}} out of {{total,number}} topics in this section. We'll help you learn the rest.",
            { mastered, total },
          )}
    </p>
  );
}

interface TopicResultGroupProps {
  title: string;
  /**
   * The titles serve as React keys, so they must differ within one group.
   */
  topics: readonly TopicResult[];
  tone: "success" | "error";
}

/**
 * The tone sets the icon, the colour of the heading and that of the bars. The bar is created with
 * the success colour in both cases, and for errors an important class on its inner element paints
 * over it.
 */
function TopicResultGroup({ title, tone, topics }: TopicResultGroupProps): ReactElement {
  const Icon = tone === "success" ? LearnPdfReviewTrendUpIcon : CloseIcon;
  return (
    <div>
      <div
        className={`mb-1 flex items-center gap-2 font-semibold text-sm ${tone === "success" ? "zq-clr-content-success" : "zq-clr-content-danger"}`}
      >
        <Icon size={14} />
        {title}
      </div>
      {topics.map(({ masteryPercent, title: topic }) => (
        <div key={topic} className="flex h-7 items-center gap-3 text-ui">
          <span className="min-w-0 flex-1 truncate">{topic}</span>
          <ProgressBar
            percentage={masteryPercent}
            color="success"
            className={`!w-14 ${tone === "error" ? "[&>div]:!bg-(--danger)" : ""}`}
            aria-label={topic}
          />
          <span className="w-9 text-end zq-clr-content-secondary">{`${masteryPercent}%`}</span>
        </div>
      ))}
    </div>
  );
}

/** `focusedTopics`: only what was got wrong. */
async function openSummary(sourceId: string, section: LearnPdfSection, focusedTopics?: string[]): Promise<void> {
  // The caller has only the id, so the source itself is fetched first. If it is not found, the
  // click does nothing.
  const source = await getZibCollection(currentKnowledgeBaseId()).findOneAsync(sourceId);
  if (source) navigateToLearnSummary(source, section, { focusedTopics });
}

function RecommendedNextSectionCard({ sourceId, section }: { sourceId: string; section: LearnPdfSection }) {
  // Practises the flashcards of the section if their deck can be found, and otherwise opens the
  // source in the learning place, so the button leads somewhere either way.
  const practise = async () => {
    const deckId = section.flashcardsDocZibId;
    // A section without a deck id skips the lookup and takes the same fallback as a deck that is
    // not found.
    const deck = deckId && (await getZibCollection(currentKnowledgeBaseId()).findOneAsync(deckId));
    if (deck) await deck.practiceAll();
    else await learningPlace().open(sourceId);
  };
  // The summary opened from here is given no topics, unlike the one for missed questions, because
  // nothing in this section has been answered wrongly in this exam.
  return (
    <section className="mt-6 rounded-lg border p-5 zq-clr-background-primary">
      <div className="text-sm zq-clr-content-secondary">{translate("Recommended: Next Section")}</div>
      <div className="font-semibold text-lg">{section.title}</div>
      <div className="mt-3 flex flex-wrap gap-2">
        <Button onClick={() => void practise()}>{translate("Practice Flashcards")}</Button>
        <Button kind="primary" onClick={() => void openSummary(sourceId, section)}>
          {translate("Read Summary")}
        </Button>
      </div>
    </section>
  );
}
