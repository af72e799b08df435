import { type ReactElement, useEffect, useState } from "react";
import { LessonPdfPages } from "#client/learning/lessons/page/lesson_pdf_pages.ts";
import { LessonBarPlace } from "#client/learning/lessons/player/lesson_bar_place.tsx";
import { LessonContext, type LessonInPlay } from "#client/learning/lessons/player/lesson_in_play.tsx";
import { InteractiveLearnLessonPlayer } from "#client/learning/lessons/player/lesson_player.tsx";
import { readLessonStats, withLessonActivity } from "#client/learning/lessons/player/session_stats.ts";
import { LessonReviewAnswers } from "#client/learning/lessons/review/review_answers.ts";
import type { LessonSource } from "#client/learning/lessons/run/lesson_source.ts";
import { createZibCollectionInMemory } from "#client/model/zib/zibs_in_memory.ts";
import { notBegun } from "#client/records/learning_source.ts";
import { noLessonProgress } from "#client/records/lessons/lesson_zib.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { currentTimeMs } from "#client/runtime/app_clock.ts";
import { translate } from "#client/runtime/translate.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import {
  createInMemorySettingsStores,
  unloadInMemoryKnowledgeBase,
} from "#client/storage/documents/in_memory_knowledge_base.ts";
import { ARTICLE_KNOWLEDGE_BASE_PREFIX } from "#client/storage/ids/knowledge_base_forms.ts";
import { CenteredSpinner } from "#client/ui/controls/spinner.tsx";
import type { PageProps } from "./pages.tsx";
import { loadSampleLesson, type SampleLesson } from "./sample_lessons.ts";

/** The first lesson. At its end the first steps go on. */
export function DemoLesson({ flow, state }: PageProps): ReactElement {
  const { sampleId } = state;
  const [opened, setOpened] = useState<OpenedSample | { error: unknown }>();
  useEffect(() => {
    let isHere = true;
    const opening = openSample(sampleId!);
    opening.then(
      (sample) => isHere && setOpened(sample),
      (error) => isHere && setOpened({ error }),
    );
    return () => {
      isHere = false;
      opening.then(
        ({ source }) => unloadInMemoryKnowledgeBase(source.zib.owner),
        () => {},
      );
    };
  }, [sampleId]);
  // The page around it tells of it, and leads on.
  if (opened && "error" in opened) throw opened.error;
  return (
    <div className="flex h-full flex-col">
      <div className="flex h-11 shrink-0 items-center justify-end px-4">
        <LessonBarPlace />
      </div>
      <div className="min-h-0 flex-1">
        {opened ? <SamplePlayer {...opened} onEnd={() => void flow.goOn()} /> : <CenteredSpinner />}
      </div>
    </div>
  );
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
  const _id = `sample-lesson-${sampleId}`;
  const knowledgeBaseId = ARTICLE_KNOWLEDGE_BASE_PREFIX + _id;
  createInMemorySettingsStores(knowledgeBaseId);
  const notes = createZibCollectionInMemory(knowledgeBaseId, {
    documents: [{ _id, [ZibFieldKeys.KEY]: [sample.title] }],
  });
  await notes.waitUntilReactiveStoreLoaded();
  const zib = (await notes.findOneAsync(_id))!;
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

  override async pictureOf(page: number): Promise<string> {
    const image = this.images[page];
    if (!image) throw new Error(translate("Could not render PDF page {{page, number}}.", { page }));
    return image;
  }
}

function SamplePlayer({ onEnd, pages, reviews, sample, source }: OpenedSample & { onEnd(): void }): ReactElement {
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
    progress,
    setProgress,
    stats,
    noteActivity({ isRight } = {}) {
      if (isRight !== undefined) void recordUsage("InteractiveOnboardingLessonCheckAnswered");
      setStats((before) =>
        withLessonActivity(before, { answer: isRight, xp: isRight === undefined ? 0 : 1 }, currentTimeMs()),
      );
    },
  };
  return (
    <LessonContext value={inPlay}>
      <InteractiveLearnLessonPlayer menu={[]} onEnded={onEnd} onClose={onEnd} />
    </LessonContext>
  );
}
