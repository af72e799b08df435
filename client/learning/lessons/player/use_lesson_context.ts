/*
 * Gives the tutor chat a description of the open lesson for as long as the component using the
 * hook is mounted. The registered provider builds the text only when it is asked, from the slides,
 * the present index and the narration clock. It joins the overview of all slides with the present
 * slide in full, its exercise and the words being spoken, and adds the same slides as structured
 * data.
 */
import { useEffect } from "react";
import type { LessonContext } from "#client/ai_agent/contexts/lesson_state.ts";
import { sharedName } from "#client/model/zib/shared_text.ts";
import type { LessonSlide } from "#client/records/lessons/lesson.ts";
import { getLessonSlideKey } from "#client/records/lessons/slide_keys.ts";
import { useLatestRef } from "#client/ui/hooks/use_latest_ref.ts";
import {
  registerAIAgentContextProvider,
  unregisterAIAgentContextProvider,
} from "#client/ui/registries/agent_contexts.ts";
import { narrationWindow } from "../whiteboard/narration.ts";
import type { NarrationClock } from "../whiteboard/narration_clock.ts";
import { useLessonInPlay } from "./lesson_in_play.tsx";
import {
  describeLessonSlidesOverview,
  describeSlidesForTutor,
  describeYourTurnActivity,
} from "./lesson_text_for_tutor.ts";

const ID = "interactiveLesson";
/** Before whatever else is on screen. */
const PRIORITY = 100;

/** The tutor chat knows which lesson is open, what stands on the present slide, and what is being said. */
export function useLessonContextForTutor(
  slides: readonly LessonSlide[],
  index: number,
  clockInUse: () => NarrationClock,
): void {
  const { source, isFinished } = useLessonInPlay();
  const capture = useLatestRef((): LessonContext => {
    const { zib, section } = source;
    // The index has to point at a slide: its title, key and kind are read below without a check.
    const slide = slides[index];
    const clock = clockInUse();
    // Read without subscribing, since this runs when the chat asks and not while rendering.
    const narration = narrationWindow(clock.beats, clock.state.getNonReactive().spoken);
    const text = [
      describeLessonSlidesOverview(slides),
      "# The slide on screen",
      describeSlidesForTutor([slide], index + 1),
      describeYourTurnActivity(slide) ?? "",
      narration && `NARRATION: ${narration}`,
    ];
    return {
      type: "learn_summary",
      text: text.filter(Boolean).join("\n\n"),
      documentId: zib._id,
      lesson: {
        summaryId: section.sectionId,
        documentTitle: sharedName(zib),
        sectionTitle: section.title,
        interactiveLesson: {
          isGenerating: !isFinished,
          slides: slides.map((each, i) => ({ content: describeSlidesForTutor([each], i + 1) })),
        },
        currentSlide: { id: getLessonSlideKey(slide), kind: slide.kind, index, title: slide.title },
      },
    };
  });
  // The provider goes through the ref on each call, so turning a slide needs no new registration
  // and the chat still gets the present one.
  useEffect(() => {
    registerAIAgentContextProvider(ID, () => capture.current(), PRIORITY);
    return () => unregisterAIAgentContextProvider(ID);
  }, [capture]);
}
