/*
 * Publishes the summary on screen to the shared states around it, and returns nothing. Separate
 * effects fill the tutor's sidebar, the header of the pane and the context that the AI agent
 * reads, each with its own cleanup. They are kept apart so that a change in one, such as a new
 * answer, does not reset the others. Callbacks that change often are read through refs, which
 * keeps the effects from running at every drawing.
 */
import { useEffect } from "react";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import type { LearnPdfSection } from "#client/records/learning_source.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { FastSession } from "#client/settings/fast_session.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { BreakpointWidths, useMediaQuery } from "#client/ui/hooks/breakpoints.ts";
import { useLatestRef } from "#client/ui/hooks/use_latest_ref.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import {
  registerAIAgentContextProvider,
  unregisterAIAgentContextProvider,
} from "#client/ui/registries/agent_contexts.ts";
import { Env } from "#libs/shared/env.ts";
import { sourceReading, summaryWindow } from "../../needs.ts";
import { learnPdfPageSetSectionDidOpenRead } from "../../plan/state/plan_sections.ts";
import { beginGuidedReading, sectionBeingRead } from "../guided_reading.tsx";
import type { WayOn } from "./after_reading.tsx";
import {
  clearLearnSummaryHeader,
  clearLearnSummaryTutor,
  learnSummaryHeaderState,
  learnSummaryTutorSidebarState,
} from "./summary_states.ts";
import { withoutCheckUnderstandingMarkers } from "./text/check_understanding.ts";
import type { TutorOfSummary } from "./use_summary_tutor.ts";

/**
 * `paneId` is the key for the header, the notes and the agent's context, while `summaryId` is the
 * key for the tutor's sidebar.
 */
interface SummaryOnScreen {
  paneId: string;
  summaryId: string;
  source: ZibObject;
  section: LearnPdfSection;
  tutor: TutorOfSummary;
  isTutorOn: boolean;
  summary: string;
  wayOn: WayOn;
}

/** Says to the window, and to the chat with the tutor, what is being read. */
export function useSummaryInWindow(shown: SummaryOnScreen): void {
  const { paneId, summaryId, source, section, tutor, isTutorOn, summary, wayOn } = shown;
  const { title } = section;
  // Counted once for each mount, not for each section. `void` keeps the result from being returned
  // to React, which would take it for a cleanup.
  useEffect(() => void recordUsage("LearnPDFOpenedSummary"), []);
  // Whoever has gone on to another section is no longer led through the pages of that one.
  useEffect(() => {
    // Read without subscribing: the check belongs to a change of section here, not to every change
    // of what is being read.
    const isRead = Tracker.nonreactive(() => sectionBeingRead(source._id)) === section.sectionId;
    if (!isRead) FastSession.guidedReading.set(null);
  }, [source, section.sectionId]);

  const { questions, askAgain, answers, submit, explain } = tutor;
  const latestWay = useLatestRef(wayOn);
  // Only whether a way exists goes into the dependencies. `wayOn` itself may be a new object at
  // each drawing and would publish the sidebar again every time.
  const [toFlashcards, toQuiz] = [wayOn.onFlashcards !== undefined, wayOn.onQuiz !== undefined];
  useEffect(() => {
    if (!isTutorOn) return;
    // An undefined callback says that this way is not offered. The others look up the latest one
    // when called, and do nothing if it has gone by then.
    const wayOn = {
      onFlashcards: toFlashcards ? async () => latestWay.current.onFlashcards?.() : undefined,
      onQuiz: toQuiz ? () => latestWay.current.onQuiz?.() : undefined,
    };
    learnSummaryTutorSidebarState.set({
      ...{ summaryId, source, inputQuestions: questions, storedAnswersByQuestion: answers },
      ...{ onAnswerSubmitted: submit, onExplainRequested: explain, onAskAgain: askAgain, wayOn },
    });
  }, [summaryId, source, isTutorOn, questions, askAgain, answers, submit, explain, toFlashcards, toQuiz, latestWay]);
  // Apart from the effect above, so that new questions or answers replace the sidebar's state
  // without clearing it in between.
  useEffect(() => () => clearLearnSummaryTutor(summaryId), [summaryId]);

  const hasNotes = useReactive(() => summaryWindow().hasNotesBeside(paneId), [paneId], "hasNotesBeside");
  useEffect(() => {
    const isPdf = source.hasPowerup(BuiltInPowerupCode.UploadedFile);
    // Both actions are left undefined where they make no sense: notes that are open already, or a
    // source that is no uploaded file.
    learnSummaryHeaderState.set({
      paneId,
      onOpenNotes: hasNotes ? undefined : () => summaryWindow().openNotes(source, paneId),
      onReadPDF: isPdf ? () => readSection(source, section, paneId) : undefined,
    });
    return () => clearLearnSummaryHeader(paneId);
  }, [paneId, source, section, hasNotes]);

  // The questions open beside the text by themselves, where there is room.
  const hasTwoColumns = useDesktopTwoColumnLayout();
  const opensQuestions = hasTwoColumns && !hasNotes && isTutorOn;
  // biome-ignore lint/correctness/useExhaustiveDependencies: once for each summary
  useEffect(() => {
    // `summaryId` is not used here but makes the effect run again for the next summary. Questions
    // closed by the reader stay closed until then, unless the conditions turn false and true
    // again.
    if (opensQuestions) summaryWindow().openQuestions();
  }, [opensQuestions, summaryId]);

  // The provider is registered once for each pane and reads from this ref, so a summary that is
  // still growing needs no new registration.
  const latest = useLatestRef({ title, summary, source });
  useEffect(() => {
    const id = `learn-summary-${paneId}`;
    const capture = () => {
      const { title, summary, source } = latest.current;
      // The markers mean nothing to the agent. A summary that is empty without them counts as
      // still loading.
      const written = withoutCheckUnderstandingMarkers(summary) || "Summary is loading.";
      const text = `The user reads a summary of the section "${title}":\n\n${written}`;
      return { type: "learn_summary", text, documentId: source._id };
    };
    registerAIAgentContextProvider(id, capture, 85);
    return () => unregisterAIAgentContextProvider(id);
  }, [paneId, latest]);
}

/** The PDF in the summary's place, where the section begins. */
function readSection(source: ZibObject, section: LearnPdfSection, paneId: string): void {
  const { sectionId, pageNumbers } = section;
  void recordUsage("LearnPDFPageClickedReadPDF");
  // Guided reading needs pages. Without them the source still opens, but at no particular page.
  if (pageNumbers?.length) beginGuidedReading(source._id, section);
  summaryWindow().openSource(source, paneId);
  // The first page listed is taken as the beginning: [12, 13] opens at 12. A missing or empty list
  // gives undefined, and the jump is skipped.
  const [page] = pageNumbers ?? [];
  if (page) void sourceReading().openAtPage(source, page);
  // Noted with or without pages, as soon as the reader has asked for the PDF.
  void learnPdfPageSetSectionDidOpenRead(source._id, sectionId);
}

export function useDesktopTwoColumnLayout(): boolean {
  // The hook has to stand before `&&`: behind the phone check it would be skipped on phones, and
  // React needs the same hooks at each drawing.
  return useMediaQuery(`(min-width: ${BreakpointWidths.lg})`) && !Env.mobile.mode.isPhone;
}
