/*
 * Plays the first lesson, either on the person's uploaded PDF or on a bundled sample. For a PDF it
 * follows the plan's run: a failure panel or a progress view while there is one, then the first
 * section, then perhaps a practice question. A sample is opened into a knowledge base in memory,
 * played with progress held in component state, and unloaded when its view goes. Both ways end in
 * `onEnd`, which moves the flow to its next page.
 */
import { type ReactElement, useEffect, useMemo, useState } from "react";
import { InteractiveLearnPage } from "#client/learning/lessons/page/interactive_learn_page.tsx";
import { LessonPdfPages } from "#client/learning/lessons/page/lesson_pdf_pages.ts";
import { InLessonBar } from "#client/learning/lessons/player/lesson_bar_place.tsx";
import { LessonContext, type LessonInPlay } from "#client/learning/lessons/player/lesson_in_play.tsx";
import { InteractiveLearnLessonPlayer } from "#client/learning/lessons/player/lesson_player.tsx";
import { readLessonStats, withLessonActivity } from "#client/learning/lessons/player/session_stats.ts";
import { LessonReviewAnswers } from "#client/learning/lessons/review/review_answers.ts";
import type { LessonSource } from "#client/learning/lessons/run/lesson_source.ts";
import { planRunOf } from "#client/learning/plan/pipeline/plan_runs.ts";
import { learnPdfPageGetSectionsInOrder } from "#client/learning/plan/state/plan_sections.ts";
import { RunStatus } from "#client/learning/plan_screens/panel/run_status.tsx";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import { createZibCollectionInMemory } from "#client/model/zib/zibs_in_memory.ts";
import { notBegun } from "#client/records/learning_source.ts";
import { noLessonProgress } from "#client/records/lessons/lesson_zib.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { AiFeature, enableAIFeatures } from "#client/settings/ai_features.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import {
  createInMemorySettingsStores,
  unloadInMemoryKnowledgeBase,
} from "#client/storage/documents/in_memory_knowledge_base.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { ARTICLE_KNOWLEDGE_BASE_PREFIX } from "#client/storage/ids/knowledge_base_forms.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { CenteredSpinner } from "#client/ui/controls/spinner.tsx";
import { useAsync } from "#client/ui/hooks/use_async.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { GraduationCapMascot } from "#client/ui/mascot/graduation_cap_mascot.tsx";
import { FailurePanel } from "../failure_panel.tsx";
import { ToldFailure } from "../failure_reports.ts";
import type { PageProps } from "./pages.tsx";
import { PracticeQuestion } from "./practice_question.tsx";
import { loadSampleLesson, type SampleLesson } from "./sample_lessons.ts";

/** The first lesson: about the person's own PDF, or a sample. At its end the first steps go on. */
export function DemoLesson({ flow, state }: PageProps): ReactElement {
  const { detailQuestion, sampleId, uploaded } = state;
  // Kept up here and not in the lesson, because the button for ending the lesson goes away too
  // once the teaching is done.
  const [isTaught, setTaught] = useState(false);
  const onEnd = () => void flow.goOn();
  const detail = detailQuestion?.chosen;
  // `fillsGaps` has three outcomes: undefined while nothing was chosen, true for "fill", false for
  // "strict".
  const lesson = { fillsGaps: detail && detail === "fill", isTaught, onTaught: () => setTaught(true), onEnd };
  // The button skips the page, which the flow records as a skip, whereas a lesson that reaches its
  // end simply goes on. Without an upload there must be a `sampleId`; the assertion relies on the
  // pages before this one.
  return (
    <>
      {!isTaught && (
        <InLessonBar>
          <Button className="order-last ms-2 max-sm:hidden" onClick={() => void flow.skipCurrentPage()}>
            {translate("End the lesson")}
          </Button>
        </InLessonBar>
      )}
      {uploaded ? <LessonOfPdf {...uploaded} {...lesson} /> : <SampleLessonView sampleId={sampleId!} onEnd={onEnd} />}
    </>
  );
}

interface LessonOfPdfProps {
  pdfId: string;
  fillsGaps?: boolean;
  /** A question on it is all that is left. */
  isTaught: boolean;
  onTaught(): void;
  onEnd(): void;
}

/** Its first section, and then a question on it. The plan may still be in the making. */
function LessonOfPdf({ fillsGaps, isTaught, onEnd, onTaught, pdfId }: LessonOfPdfProps): ReactElement {
  // Both are read reactively, so the view moves on by itself when the run changes or ends.
  const { run, source } = useReactive(
    () => ({ run: planRunOf(pdfId), source: getZibCollection(currentKnowledgeBaseId()).findOne(pdfId) }),
    [pdfId],
    "lessonOfFirstPdf",
  );
  // No run is taken to mean that planning is over, not that it has yet to begin.
  const isPlanned = run === undefined;
  // Undefined means not loaded yet, an empty array means that the plan has no sections.
  // `isPlanned` is among the dependencies so that the sections are fetched once the run is gone.
  const sections = useAsync(
    async () => (isPlanned ? ((await learnPdfPageGetSectionsInOrder(pdfId)) ?? []) : undefined),
    [pdfId, isPlanned],
  );
  // The message is a string and so a stable key for the memo below: the same text keeps the same
  // error object, and the panel's reporting effect does not run again at each render.
  const failure = run?.type === "error" ? run.message : undefined;
  // Whoever makes the plan has reported it.
  const error = useMemo(() => failure && new ToldFailure(failure, { ignoreSentry: true }), [failure]);
  // The second condition is for the type checker: it narrows `run` to the kind that has
  // `tryAgain`.
  if (error && run?.type === "error") {
    return (
      <div className="grid h-full">
        <FailurePanel
          context={{ step: "lesson", source: "plan" }}
          error={error}
          title={translate("I couldn’t prepare your lesson")}
          onRetry={() => void run.tryAgain()}
          onSkip={onEnd}
        />
      </div>
    );
  }
  if (run && source) {
    return (
      <div className="mx-auto grid h-full max-w-[400px] place-items-center px-4">
        <div className="flex flex-col items-center gap-4">
          <GraduationCapMascot pose="thinking" size={88} decorative />
          <RunStatus source={source} run={run} />
        </div>
      </div>
    );
  }
  // Has to come before the check for an empty plan, or a plan still loading would be taken for one
  // with nothing in it. A run whose source is not found also waits here.
  if (!sections) return <CenteredSpinner />;
  const [first] = sections;
  // The page around it tells of it, and leads on.
  if (!source || !first) throw new Error(translate("There is nothing in your PDF that I could teach."));
  if (isTaught) {
    return (
      <div className="grid h-full place-items-center overflow-y-auto px-6 py-10">
        <PracticeQuestion source={source} section={first} onEnd={onEnd} />
      </div>
    );
  }
  // Leaving the lesson leads to the practice question only where quiz questions may be generated;
  // otherwise it ends right away.
  return (
    <InteractiveLearnPage
      knowledgeBaseId={source.owner}
      zibId={pdfId}
      sectionId={first.sectionId}
      fillsGaps={fillsGaps}
      onLeave={() => (enableAIFeatures(AiFeature.QuizQuestionGeneration) ? onTaught() : onEnd())}
    />
  );
}

function SampleLessonView({ onEnd, sampleId }: { onEnd(): void; sampleId: string }): ReactElement {
  // Undefined while opening, then either the opened sample or an object with the error.
  const [opened, setOpened] = useState<OpenedSample | { error: unknown }>();
  useEffect(() => {
    // Keeps an opening that finishes late from setting the state of a view that is gone or has
    // moved to another sample.
    let isHere = true;
    const opening = openSample(sampleId);
    opening.then(
      (sample) => isHere && setOpened(sample),
      (error) => isHere && setOpened({ error }),
    );
    // Hangs on the promise instead of the state, so that a sample still being opened is unloaded
    // as soon as it is there. A failed opening yields no source to unload; the empty handler keeps
    // its rejection from going unhandled here.
    return () => {
      isHere = false;
      opening.then(
        ({ source }) => unloadInMemoryKnowledgeBase(source.zib.owner),
        () => {},
      );
    };
  }, [sampleId]);
  // Thrown again during render, because an error boundary does not catch a rejected promise.
  if (opened && "error" in opened) throw opened.error;
  return opened ? <SamplePlayer {...opened} onEnd={onEnd} /> : <CenteredSpinner />;
}

interface OpenedSample {
  sample: SampleLesson;
  source: LessonSource;
  pages: SampleLessonDocument;
  reviews: LessonReviewAnswers;
}

/** Its source is a note that only this window has, and only for the lesson. */
async function openSample(sampleId: string): Promise<OpenedSample> {
  const sample = await loadSampleLesson(sampleId);
  // Note, section and knowledge base all take their ids from this one: for a sample "a" it is
  // `sample-lesson-a`, and the knowledge base puts its prefix before it.
  const _id = `sample-lesson-${sampleId}`;
  const knowledgeBaseId = ARTICLE_KNOWLEDGE_BASE_PREFIX + _id;
  createInMemorySettingsStores(knowledgeBaseId);
  const notes = createZibCollectionInMemory(knowledgeBaseId, {
    documents: [{ _id, [ZibFieldKeys.KEY]: [sample.title] }],
  });
  // The note is looked up after the store has loaded, and the assertion on the result counts on
  // its being there.
  await notes.waitUntilReactiveStoreLoaded();
  const zib = (await notes.findOneAsync(_id))!;
  // The note counts as a single section, with just enough filled in to serve as a lesson source:
  // the title is real, the outline stays empty.
  const section = {
    sectionId: _id,
    title: sample.title,
    includedH1Sections: [],
    outlineText: [],
    outlineTextWithPages: [],
    headers: [],
    progress: notBegun,
  };
  const source = { zib, section, sections: [section] };
  return {
    sample,
    source,
    pages: new SampleLessonDocument(zib, sample.pageImages),
    reviews: new LessonReviewAnswers(source),
  };
}

/** The pages of a source that is not here: they came with the lesson. */
class SampleLessonDocument extends LessonPdfPages {
  constructor(
    zib: LessonSource["zib"],
    private readonly images: SampleLesson["pageImages"],
  ) {
    super(zib);
  }

  /**
   * Answers from the pictures that came with the sample, looked up by page number. A page without
   * one rejects instead of giving an empty picture.
   */
  override async pictureOf(page: number): Promise<string> {
    const image = this.images[page];
    if (!image) throw new Error(translate("Could not render PDF page {{page, number}}.", { page }));
    return image;
  }
}

function SamplePlayer({ onEnd, pages, reviews, sample, source }: OpenedSample & { onEnd(): void }): ReactElement {
  // Progress and stats live as long as this component; mounting it again starts the sample from
  // the beginning.
  const [progress, setProgress] = useState(noLessonProgress);
  const [stats, setStats] = useState(() => readLessonStats(undefined));
  // What was learnt here is not kept. Nothing can be asked for either: no run stands behind the lesson.
  const inPlay: LessonInPlay = {
    source,
    lessonKey: `interactive-onboarding:${sample.id}`,
    pages,
    reviews,
    lesson: sample.lesson,
    isFinished: true,
    isPartOfTour: true,
    progress,
    setProgress: async (change) => setProgress(change),
    stats,
    // Called without an answer it notes activity worth 0 points. With one, right or wrong, it
    // records the usage and passes on 1 point, so `{ isRight: false }` counts as much as `{
    // isRight: true }`.
    noteActivity({ isRight } = {}) {
      if (isRight !== undefined) void recordUsage("InteractiveOnboardingLessonCheckAnswered");
      setStats((before) =>
        withLessonActivity(before, { answer: isRight, xp: isRight === undefined ? 0 : 1 }, currentTimeMs()),
      );
    },
  };
  // The player finds its lesson through the context. Closing it early and reaching its end are
  // treated alike, so that either way the first steps go on.
  return (
    <LessonContext value={inPlay}>
      <InteractiveLearnLessonPlayer menu={[]} onEnded={onEnd} onClose={onEnd} />
    </LessonContext>
  );
}
