/*
 * Lays out a lesson slide and picks the activity that belongs to its kind. LessonSlideView puts
 * title, text, figure, video, activity and sources in order, while SlideActivity can also be used
 * without that page around it. The activities share a pattern: they take the completion callback
 * from useCompletion and, where "Next" should first do something on the slide, register a handler
 * with useTakeNext. Progress, reviews and the lesson itself come from the lesson in play, not
 * through props.
 */
import { type ReactElement, type ReactNode, useId } from "react";
import type { LessonSlide } from "#client/records/lessons/lesson.ts";
import { quizCheckFor } from "#client/records/lessons/quiz_checks.ts";
import { getLessonSlideIdeaId, getLessonSlideKey } from "#client/records/lessons/slide_keys.ts";
import { translate } from "#client/runtime/translate.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { Switch } from "#client/ui/controls/switch.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { plainTextOf } from "#client/ui/markdown/spoken_text.tsx";
import { isTaughtBySkipped, textOfSlide } from "../player/coverage.ts";
import { getLessonSlideVisualStatus, isTeaching } from "../player/lesson_flow.ts";
import { useActivity, useCompletion, useLessonInPlay, usePlayer, useTakeNext } from "../player/lesson_in_play.tsx";
import { lessonPreferences } from "../player/lesson_settings.ts";
import { RepeatBackIntroSlide, RepeatBackOrigin } from "../repeat_back/intro_slide.tsx";
import { KnowledgeCards } from "../repeat_back/knowledge_cards.tsx";
import { emptyOutline, type FeynmanOutline } from "../repeat_back/outline.ts";
import { FeynmanOutlineWorkspace } from "../repeat_back/workspace.tsx";
import { wantsCards } from "../review/kept_clusters.ts";
import type { LessonSource } from "../run/lesson_source.ts";
import { videoScriptOf } from "../whiteboard/stops.ts";
import { goToOpenQuestion, LessonCardTestView, useLessonCardTest } from "./asked_card.tsx";
import { BackgroundTerms } from "./background_terms.tsx";
import { InlineCardContent } from "./card_content.tsx";
import { cardDataOf } from "./card_fields.ts";
import { PdfCoverageRecapSlide } from "./coverage_recap.tsx";
import { ConfusionAnswer, hasExercise, SlideExercise } from "./exercises.tsx";
import { LessonCardReviewIntro } from "./explainer.tsx";
import { LessonEnd } from "./lesson_end.tsx";
import { LessonText } from "./lesson_text.tsx";
import { FigureReview, ImageOcclusion } from "./occlusion.tsx";
import { LessonQuestion } from "./question.tsx";
import { SkippedTag } from "./skipped_tag.tsx";
import { SlideFigure } from "./slide_figure.tsx";
import { SlideVideo } from "./slide_video.tsx";
import { SourcePages, SourcePlace } from "./source_pages.tsx";
import { WritingPlaceholder } from "./writing_placeholder.tsx";

export interface SlideProps {
  slide: LessonSlide;
  /** It is the one that the student is at. */
  isActive: boolean;
}

/**
 * For these kinds the page leaves out its own heading.
 */
const hasOwnTitle: readonly LessonSlide["kind"][] = ["check", "repeat-back", "repeat-back-intro"];

/** A slide as a page to read, with what the student does on it. */
export function LessonSlideView({ slide, isActive }: SlideProps): ReactElement {
  const { isFinished, lesson, source } = useLessonInPlay();
  const status = getLessonSlideVisualStatus(slide, lesson.figureRequestsByBlockId, {
    mainVisualsSettled: isFinished,
    showTextBeforeDiagrams: true,
  });
  // While the text still streams, the figure and "Explain more" are held back; the text itself
  // grows in place. A "check" slide gets neither a video nor source pages, and a slide still being
  // written shows the placeholder instead of all its content.
  return (
    <article className="flex flex-1 flex-col gap-6" data-test="Interactive Learn Slide" data-kind={slide.kind}>
      <SkippedTag slide={slide} />
      {!hasOwnTitle.includes(slide.kind) && (
        <header>
          <h1 className={`text-balance font-[650] ${slide.kind === "intro" ? "text-3xl" : "text-2xl"}`}>
            <LessonText inline>{slide.title}</LessonText>
          </h1>
        </header>
      )}
      {status === "writing" ? (
        <WritingPlaceholder label={translate("Writing this page…")} stage="slides" />
      ) : slide.kind === "repeat-back-intro" ? (
        <RepeatBackIntroSlide title={slide.title} markdown={slide.markdown} />
      ) : (
        <>
          <LessonText className="text-base" isGrowing={slide.isStreaming}>
            {slide.markdown}
          </LessonText>
          {slide.kind === "inline-card" && !slide.isStreaming && (
            <ExplainMore text={slide.markdown} className="-mt-5" />
          )}
          {!slide.isStreaming && <SlideFigure slide={slide} />}
          {slide.kind !== "check" && <SlideVideo slide={slide} />}
          <SlideActivity slide={slide} isActive={isActive} />
          {slide.kind === "intro" && <SourcePlace source={source} />}
          {slide.kind !== "check" && <SourcePages pages={slide.sourcePageNumbers ?? []} />}
        </>
      )}
    </article>
  );
}

/** What a page to read has around its text, beside the drawing of it. */
export function BesideDrawing({ slide }: { slide: LessonSlide }): ReactElement | null {
  const { source } = useLessonInPlay();
  if (slide.kind === "intro") return <SourcePlace source={source} />;
  if (slide.kind === "inline-card" && !slide.isStreaming) return <ExplainMore text={slide.markdown} />;
  return slide.kind === "repeat-back-intro" ? <RepeatBackOrigin withMascot /> : null;
}

function ExplainMore({ text, className = "" }: { text: string; className?: string }): ReactElement | null {
  // Absent without a player or a tutor to ask, and for blank text, which would leave nothing to
  // explain.
  const askTutor = usePlayer()?.askTutor;
  if (!askTutor || !text.trim()) return null;
  return (
    <Button
      kind="quiet"
      size="small"
      isInLine
      className={`self-start ${className}`}
      onClick={() => askTutor((tutor) => tutor.quickExplainMore(text))}
    >
      {translate("Explain more")}
    </Button>
  );
}

/** The student's part of a slide. */
export function SlideActivity({
  slide,
  isActive,
  asksAtOnce,
}: SlideProps & {
  /** The questions do not wait for a press on "Next". */
  asksAtOnce?: boolean;
}): ReactNode {
  // Kinds without a case, such as "intro", have nothing for the student to do. An occlusion slide
  // whose figure is missing renders nothing either.
  switch (slide.kind) {
    case "check":
      return <LessonQuestion slide={slide} isActive={isActive} />;
    case "inline-card":
      return <InlineCard slide={slide} isActive={isActive} asksAtOnce={asksAtOnce} />;
    case "inline-card-review":
      return <Review slide={slide} isActive={isActive} />;
    case "image-occlusion":
      return slide.occlusionFigure && <ImageOcclusion slide={slide} figure={slide.occlusionFigure} />;
    case "repeat-back":
      return <OwnWords slide={slide} isActive={isActive} />;
    case "background-knowledge":
      return <BackgroundTerms slide={slide} />;
    case "pdf-coverage":
      return <PdfCoverageRecapSlide slide={slide} />;
    case "lesson-complete":
      return <LessonEnd />;
    default:
      return null;
  }
}

function InlineCard({ slide, isActive, asksAtOnce }: SlideProps & { asksAtOnce?: boolean }): ReactElement {
  const { lesson } = useLessonInPlay();
  const { complete } = useCompletion(slide);
  const data = cardDataOf(slide);
  // Read reactively, so switching the format setting re-renders the card.
  const isOnBoard = useReactive(() => lessonPreferences.get("format") === "whiteboard", [], "isOnBoard");
  // The tutor has said and drawn it.
  const turnOnly = isOnBoard && (videoScriptOf(lesson, slide)?.beats.length ?? 0) > 0;
  const test = useLessonCardTest({
    slide,
    data,
    startsAtOnce: asksAtOnce,
    onDone: complete,
  });
  // The first "Next" starts the questions if the card has any and is still being read; later ones
  // go to a question that is still open. The returned value tells whether the press was used here.
  // A card with no fields skips the first step.
  useTakeNext(isActive, () => {
    if (test.phase === "reading" && test.fields.length > 0) {
      test.startTest();
      return true;
    }
    return goToOpenQuestion(test);
  });
  // Two things could finish this slide, so only one may: with test fields the test's `onDone` does
  // it, and the exercise's `onComplete` counts only where there are none. A card with two fields
  // and an exercise is thus not completed by the exercise alone.
  return (
    <>
      <InlineCardContent data={data} test={test} />
      {slide.confusionData && <ConfusionAnswer data={slide.confusionData} slideText={slide.markdown} />}
      {hasExercise(slide) && (
        <SlideExercise {...{ slide, isActive, turnOnly }} onComplete={() => test.fields.length === 0 && complete()} />
      )}
      <LessonCardTestView test={test} isActive={isActive} checkOf={(field) => quizCheckFor(lesson, field)} />
      {test.fields.length > 0 && <CardChoice slide={slide} />}
    </>
  );
}

/** Whether the questions of the slide are kept to be practised. */
function CardChoice({ slide }: { slide: LessonSlide }): ReactElement | null {
  const { progress, reviews, setProgress } = useLessonInPlay();
  const id = useId();
  // The choice is offered only where reviews are available and the slide has a block id.
  if (!reviews || !slide.blockId) return null;
  // Builds on the progress at the time of the update and copies the map, so choices made for other
  // ideas survive. An explicit false is stored too, which differs from never having chosen.
  const choose = (isWanted: boolean) =>
    setProgress((before) => ({
      ...before,
      makeCardsByIdeaId: { ...before.makeCardsByIdeaId, [getLessonSlideIdeaId(slide)]: isWanted },
    }));
  return (
    <label htmlFor={id} className="flex w-max items-center gap-2 text-ui zq-clr-content-secondary">
      <Switch id={id} checked={wantsCards(slide, progress)} onChange={choose} />
      {translate("Make flashcards of this")}
    </label>
  );
}

function Review({ slide, isActive }: SlideProps): ReactElement {
  // The introduction to reviews comes until it has been started once; the preference then lets
  // later review slides begin directly.
  const isKnown = useReactive(() => lessonPreferences.get("hasSeenReviews"), [], "hasSeenReviews");
  const start = () => lessonPreferences.set("hasSeenReviews", true);
  // Claims "Next" only while the introduction is showing, so that the press starts the review
  // instead of leaving it. Afterwards the handler is inactive, and CardReview registers its own.
  useTakeNext(isActive && !isKnown, () => {
    start();
    return true;
  });
  if (!isKnown) return <LessonCardReviewIntro onStart={start} />;
  if (!slide.occlusionFigure) return <CardReview slide={slide} isActive={isActive} />;
  return <FigureReview slide={slide} figure={slide.occlusionFigure} isActive={isActive} />;
}

/** Asks once more what an earlier slide has taught. */
function CardReview({ slide, isActive }: SlideProps): ReactElement {
  const { lesson, reviews } = useLessonInPlay();
  const { complete } = useCompletion(slide);
  // Starts at once, with no reading phase, because the material was taught earlier. Each result is
  // also added to the reviews, where there are any, under the lesson's generation id; that call is
  // not awaited, so the test goes on without it.
  const test = useLessonCardTest({
    slide,
    data: slide.inlineCardData,
    startsAtOnce: true,
    onDone: complete,
    onResult: (fieldId, result) => void reviews?.add({ generationId: lesson.generationId, slide, fieldId, result }),
  });
  useTakeNext(isActive, () => goToOpenQuestion(test));
  return <LessonCardTestView test={test} isActive={isActive} canSkip />;
}

function OwnWords({ slide }: SlideProps): ReactElement {
  const { source, lesson, lessonKey, progress } = useLessonInPlay();
  const { complete } = useCompletion(slide);
  // Keyed by slide, so two such slides in a lesson keep separate outlines.
  const [outline, setOutline] = useActivity<FeynmanOutline>(`own-words:${getLessonSlideKey(slide)}`, emptyOutline);
  const player = usePlayer();
  // Points taught by slides that the student left out are passed as skipped, judged by the current
  // progress, so restoring a slide changes the answer.
  return (
    <FeynmanOutlineWorkspace
      title={slide.title}
      source={source}
      lessonKey={lessonKey}
      part={partOf(slide, lesson.slides, source.section)}
      points={slide.repeatBackData?.points.map(({ text }) => text) ?? []}
      isSkipped={(point) => isTaughtBySkipped(point, lesson.slides, progress.skippedSlideIds)}
      outline={outline}
      onChange={setOutline}
      onDone={complete}
      onGoOn={() => player?.goOn()}
    >
      <KnowledgeCards slide={slide} />
    </FeynmanOutlineWorkspace>
  );
}

/**
 * Above this many different titles, the source's own title is used instead of a joined list.
 */
const MOST_TITLES = 3;

/** What a lesson teaches before it asks for it. */
function partOf({ section }: LessonSlide, slides: readonly LessonSlide[], whole: LessonSource["section"]) {
  // Only teaching slides of the same section count, so the asking slide's own questions don't
  // become material for it.
  const taught = slides.filter((each) => each.section === section && isTeaching(each));
  // The undefined check is needed although the list may be full: slides without a section would
  // all match each other above. Returning undefined leaves the workspace without a narrower part.
  if (section === undefined || taught.length === 0) return undefined;
  // Repeated and empty titles drop out before the count, in slide order. "Cells", "Cells", "Walls"
  // become two titles and give "Cells, Walls"; four different ones fall back to the title of the
  // whole.
  const titles = [...new Set(taught.map(({ title }) => plainTextOf(title, true)).filter(Boolean))];
  // Most sources have no pages.
  const pages = [...new Set(taught.flatMap(({ sourcePageNumbers = [] }) => sourcePageNumbers))];
  // Pages fall back to those of the whole section when no taught slide names one. Slides on pages
  // [3, 4] and [4, 5] give [3, 4, 5], in order of first appearance and not sorted.
  return {
    title: titles.length > 0 && titles.length <= MOST_TITLES ? titles.join(", ") : whole.title,
    pages: pages.length > 0 ? pages : (whole.pageNumbers ?? []),
    texts: taught.map(textOfSlide),
  };
}
