/*
 * Draws the plan of a source: progress on top, then the chapters with their section cards, and at
 * the foot either the run at work or what could still be added. `PlanView` works out the progress
 * of the wanted sections first, because the tiles and the choice of the open section both rest on
 * it. The open section lives in component state and is also saved with the source for the next
 * visit. At the foot, `RestOfSource` gives way to `WhatIsNew` once no sections are left to
 * analyze, and that compares the source of today with what the plan was made of.
 */
import { dequal } from "dequal";
import { type ReactElement, useEffect, useState } from "react";
import type { LearningContent } from "#client/model/payloads/learning_content.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import type { LearnPdfSection, LearnPdfState } from "#client/records/learning_source.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { UserDataStore } from "#client/settings/user_data_store.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { useAsyncAction } from "#client/ui/hooks/use_async.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { ensureLearnPdfSectionKeyTopics } from "../../plan/pipeline/key_topics.ts";
import { analyzeRest, type PlanRunState, startStudyPlan } from "../../plan/pipeline/plan_runs.ts";
import { countSectionsLeft, progressOfSection } from "../../plan/pipeline/section_progress.ts";
import { hasOwnQuestions } from "../../plan/pipeline/source_profile.ts";
import { linesAddedSincePlan } from "../../plan/source_text/added_lines.ts";
import { isTypedSource, nameOfSourceKind } from "../../plan/source_text/source_text.ts";
import { countPhoneStep } from "../../plan/state/phone_steps.ts";
import { stateOfDrawing, stateOfFile } from "../../plan/state/source_revision.ts";
import { changeLearnPdfGeneration, changeLearnPdfUserState } from "../../plan/state/source_state.ts";
import { examProgressBySection } from "../../quizzes/exam/exam_progress.ts";
import { quizTopicsOf } from "../../quizzes/exam/section_topics.ts";
import { LearningOverview } from "../overview/learning_overview.tsx";
import { SectionCard } from "../sections/section_card.tsx";
import { ChapterView, chaptersOfPlan } from "./chapters.tsx";
import { RunStatus } from "./run_status.tsx";
import { PlanForClass } from "./share_plan.tsx";

const { AudioRecording, UploadedFile } = BuiltInPowerupCode;

interface PlanViewProps {
  source: ZibObject;
  state: LearnPdfState;
  sections: readonly LearnPdfSection[];
  exams: LearningContent["exams"];
  /**
   * Without it the plan can still be read, but the offers to analyze, to add and to practise the
   * source's own questions are left out.
   */
  canUseAi: boolean;
  /** Somebody works on the plan: it grows, or is made anew. */
  run?: PlanRunState;
}

/** The sections of a source, with how far one has come. The one that is next is open. */
export function PlanView({ source, state, sections, exams, canUseAi, run }: PlanViewProps): ReactElement {
  // The callback tells which topics of a section are skipped. An exam may belong to a section that
  // isn't listed; `find` then gives undefined, and that is what `quizTopicsOf` receives.
  const quizzes = examProgressBySection(
    Object.fromEntries(exams),
    (id, exam) =>
      quizTopicsOf(
        sections.find(({ sectionId }) => sectionId === id),
        exam,
      ).skippedBullets,
  );
  // Only progress, the next section and the overview go by `wanted`. The chapters below get all
  // `sections`, so skipping one doesn't shift the numbers of the others.
  const wanted = sections.filter(({ dontWantToLearn }) => !dontWantToLearn);
  const hasFlashcardFeatures = useReactive(() => UserDataStore.enableFlashcardFeatures.get(), [], "flashcardFeatures");
  // Has the same order and length as `wanted`. The next step looks up one by the index of the
  // other, so neither may be filtered or sorted alone.
  const progress = wanted.map((section) =>
    progressOfSection(section, { quiz: quizzes.get(section.sectionId), hasFlashcardFeatures }),
  );
  // The first wanted section that still has something recommended; undefined when there is none.
  const nextId = wanted.find((_, index) => progress[index]!.recommended !== undefined)?.sectionId;
  // Three cases: an id is a section that was chosen, `null` means the user closed the open one,
  // and undefined that nothing was chosen. The saved id only sets the start; a later change to it
  // doesn't move the open card.
  const [chosenId, setChosenId] = useState<string | null | undefined>(state.lastOpenedSectionId);
  const isListed = sections.some(({ sectionId }) => sectionId === chosenId);
  // `null` is kept, or closing a card would at once open the next one. An id that is no longer
  // listed, as after a new plan, gives way to `nextId`.
  const openId = chosenId === null || isListed ? chosenId : nextId;
  // Follows the open section and not the press, so a section that opens by itself gets its key
  // topics too.
  useEffect(() => {
    if (openId && canUseAi) void ensureLearnPdfSectionKeyTopics(source, openId);
  }, [source, openId, canUseAi]);

  const toggle = (sectionId: string) => {
    // Pressing the open card closes it, and pressing another moves the opening there, so at most
    // one is open.
    const next = sectionId === openId ? null : sectionId;
    setChosenId(next);
    // Closing isn't saved. The next visit starts with the section that was opened last.
    if (!next) return;
    countPhoneStep("LearningPathSectionOpened");
    void changeLearnPdfUserState(source._id, { lastOpenedSectionId: next });
  };
  // Without those of which every topic is skipped.
  const toLearn = progress.filter(({ isLeftOut }) => !isLeftOut);
  // Sums topics over the sections, not the sections themselves. With 3 of 4 topics mastered in one
  // and 2 of 2 in another, the tile shows 5 of 6 and the card of mastery stays away. A plan
  // without topics would give 0 of 0, which is why that card also asks for a total above 0.
  const total = progress.reduce((sum, { topics }) => sum + topics.length, 0);
  const mastered = progress.reduce((sum, { masteredCount }) => sum + masteredCount, 0);
  return (
    <div className="h-full overflow-y-auto px-6 pt-5 pb-12">
      {!run && <PlanForClass source={source} state={state} />}
      <div className="mb-4 flex gap-10">
        <StatTile
          title={translate("Sections learned")}
          count={toLearn.filter(({ recommended }) => recommended === undefined).length}
          total={toLearn.length}
        />
        <StatTile title={translate("Topics mastered")} count={mastered} total={total} />
      </div>
      <LearningOverview source={source} sections={wanted} openId={openId} />
      {total > 0 && mastered === total && <MasteredCard />}
      {canUseAi && hasOwnQuestions(state.classification) && <OwnQuestions source={source} />}
      {chaptersOfPlan(sections, state.chapters).map((chapter) => (
        <ChapterView
          key={chapter.chapter?.chapterIndex ?? ""}
          {...chapter}
          source={source}
          canAnalyze={canUseAi && !run}
        >
          <ol>
            {chapter.sections.map(({ section, number }) => (
              <SectionCard
                key={section.sectionId}
                source={source}
                section={section}
                number={number}
                quiz={quizzes.get(section.sectionId)}
                canUseAi={canUseAi}
                isOpen={section.sectionId === openId}
                onToggle={() => toggle(section.sectionId)}
              />
            ))}
          </ol>
        </ChapterView>
      ))}
      {run ? (
        <div className="mt-2 flex flex-col items-center gap-2 border-t pt-4 text-center">
          <RunStatus source={source} run={run} />
        </div>
      ) : (
        canUseAi && <RestOfSource source={source} state={state} sections={sections} />
      )}
    </div>
  );
}

function StatTile({ title, count, total }: { title: string; count: number; total: number }): ReactElement {
  // `translate` calls this for the marked part of the sentence. The large number can so stand
  // wherever a language puts it.
  const big = (text: string) => (
    <strong className="me-1 font-semibold text-2xl tabular-nums zq-clr-content-primary">{text}</strong>
  );
  return (
    <p className="text-ui zq-clr-content-secondary">
      {title}
      <br />
      {translate<ReactElement>("<big>{{count, number}}</big> of {{total, number}}", { count, total, big })}
    </p>
  );
}

const MasteredCard = () => (
  <section className="mb-4 rounded-md bg-(--success-soft) p-4 text-ui">
    <h2 className="font-semibold text-base text-(--success)">{translate("You've mastered this content!")}</h2>
    <p className="mt-1">
      {translate(
        "Incredible work! You've reached 100% mastery across every section. Keep reviewing to stay sharp, or move on to your next challenge.",
      )}
    </p>
  </section>
);

/** The source is an exam or a quiz itself. */
function OwnQuestions({ source }: { source: ZibObject }): ReactElement {
  // Two presses would have them written twice.
  const practise = useAsyncAction(async () =>
    (await import("../../quizzes/writing/question_pdf_quiz.ts")).startPdfPracticeAction(source),
  );
  return (
    <section className="mb-4 flex items-center gap-3 rounded-md p-3 text-ui zq-clr-background-secondary">
      <p className="min-w-0 flex-1">
        {translate("This {{sourceType}} has questions of its own.", { sourceType: nameOfSourceKind(source) })}
      </p>
      <Button isLoading={practise.isLoading} onClick={() => void practise.run()}>
        {translate("Practice them")}
      </Button>
    </section>
  );
}

type RestProps = Pick<PlanViewProps, "source" | "state" | "sections">;

/** What no run has come to yet. */
function RestOfSource({ source, state, sections }: RestProps): ReactElement | null {
  // Worked out from the state and the number of sections there are. The wording says "about", so
  // it is shown as an estimate.
  const count = countSectionsLeft(state, sections.length);
  // New material is looked for only when nothing is left to analyze, so the two rows don't appear
  // together.
  if (count === 0) return <WhatIsNew {...{ source, state, sections }} />;
  return (
    <div className="mt-2 flex items-center gap-3 border-t pt-3 ps-8 text-ui zq-clr-content-secondary">
      <p className="min-w-0 flex-1">
        {count === 1
          ? translate("About 1 more section")
          : translate("About {{count, number}} more sections", { count })}
      </p>
      <Button onClick={() => void analyzeRest(source)}>{translate("Analyze the Rest")}</Button>
    </div>
  );
}

/** People go on writing, drawing and recording after a plan was made. */
function WhatIsNew({ source, state, sections }: RestProps): ReactElement | null {
  // Gives one of three: a text to show, a state to store, or undefined for nothing new.
  const news = useReactive(() => newsOf(source, state, sections), [source, state, sections], "newsOfSource");
  const unknown = news && "unknownState" in news ? news.unknownState : undefined;
  // Stored from an effect, as rendering must not write. The source as it is now becomes the point
  // of comparison, so changes made before this moment aren't reported, but later ones can be.
  useEffect(() => {
    if (unknown) void changeLearnPdfGeneration(source._id, { sourceDocumentLastGenerationState: unknown });
  }, [source, unknown]);
  // A state to store shows nothing, just as no news does.
  if (!news || !("text" in news)) return null;
  return (
    <div className="mt-2 flex items-center gap-3 border-t pt-3 ps-8 text-ui zq-clr-content-secondary">
      <p className="min-w-0 flex-1">{news.text}</p>
      <Button onClick={() => void startStudyPlan(source)}>{translate("Add What Is New")}</Button>
    </div>
  );
}

/** Reactive. `unknownState`: an older plan doesn't say what it was made of. */
function newsOf(
  source: ZibObject,
  state: LearnPdfState,
  sections: readonly LearnPdfSection[],
): { text: string } | { unknownState: Record<string, unknown> } | undefined {
  const planned = state.sourceDocumentLastGenerationState;
  if (source.isDrawing()) {
    const fields = { [ZibFieldKeys.DRAWING]: 1 } as const;
    // Drawn items are collected from the source and its children, so a change in either is
    // noticed.
    const holders = [source.reactOnUpdates({ fields }) ?? source, ...source.childrenZibAsyncReactive({ fields })];
    const now = stateOfDrawing(holders.flatMap((holder) => holder.getDirectlyStoredDrawingItems()));
    // Compared by content, because `now` is worked out anew each time.
    return dequal(now, planned) ? undefined : { text: translate("The drawing has changed since this plan was made") };
  }
  const now = stateOfFile(source.reactOnUpdates() ?? source);
  // A source for which `stateOfFile` gives nothing goes on to the check for written lines.
  if (now) {
    // Has to come before the comparison: a missing state would differ from any file and be taken
    // for a change.
    if (!planned) return { unknownState: now };
    if (dequal(now, planned)) return undefined;
    // For a recording, any difference in state is news. For other files only recognised text is,
    // as the lines below show.
    if (source.hasPowerup(AudioRecording)) {
      return { text: translate("The recording has gone on since this plan was made") };
    }
    const { URL, URLBeforeOCR } = PowerupSlotCodes.UploadedFile;
    const before = source.getPowerupProperty(UploadedFile, URLBeforeOCR);
    // True when an address from before recognition is kept and differs from the present one. With
    // none kept, or with both the same, the file counts as not recognised and the change isn't
    // reported.
    const isRecognised = before && before !== source.getPowerupProperty(UploadedFile, URL);
    // Chapters go by their places in the text of before.
    return state.chapters?.length || !isRecognised
      ? undefined
      : { text: translate("The text of this PDF has been recognized since this plan was made") };
  }
  // What is neither a drawing, a file nor typed text has no way to tell what was added, and so no
  // news.
  if (!isTypedSource(source)) return undefined;
  const lines = source.allDescendantsAsyncReactive({ fields: { [ZibFieldKeys.KEY]: 1 } });
  // Measured against both the state and the sections of the plan. Only the number is used, and 0
  // shows no row at all.
  const count = linesAddedSincePlan(lines, state, sections).length;
  if (count === 0) return undefined;
  return {
    text:
      count === 1
        ? translate("1 line was written since this plan was made")
        : translate("{{count, number}} lines were written since this plan was made", { count }),
  };
}
