/*
 * Registers the tutor's page at any time, and its part in practice when there is a server. The
 * practice part mostly hands on functions of the queue tutor, whose state decides whether it takes
 * answers. Existing entries of learningScreens and queueTutor are spread in first, so their
 * providers must have run.
 */
import { practiceOnScreen } from "#client/ai/needs.ts";
import {
  doesQueueTutorFollowCards,
  isComputerQueueTutorShown,
  isQueueTutorFooterCollapsed,
  publishQueueTutorCard,
  publishQueueTutorSlide,
  setQueueTutorVoiceOn,
} from "#client/ai/queue_tutor/queue_tutor.ts";
import { isAnyPrivate } from "#client/ai_calls/calls/may_use_ai.ts";
import { isBeautifulQueueDisplayMode } from "#client/queue/display_mode.ts";
import { queueTutor } from "#client/queue/practice/needs.ts";
import { openPractices } from "#client/queue/practice/open_practices.ts";
import { lazyComponent } from "#client/ui/controls/lazy_component.ts";
import { backendBaseUrl } from "#libs/shared/env.ts";
import { provide } from "#libs/shared/service.ts";
import { learningScreens } from "../needs.ts";

/** The tutor's page, and the tutor below practice. Without a server nobody answers, and practice has none. */
export function provideTutorPlaces(): void {
  provide(learningScreens, {
    ...learningScreens(),
    AiTutorPage: lazyComponent(
      async () => (await import("#client/learning/lessons/tutor/home/ai_tutor_page.tsx")).AiTutorPage,
    ),
  });
  if (!backendBaseUrl) return;
  provide(practiceOnScreen, {
    // Open means that at least one practice is in the list.
    isOpen: () => openPractices.get().length > 0,
    isRedesigned: isBeautifulQueueDisplayMode,
  });
  provide(queueTutor, {
    ...queueTutor(),
    Footer: lazyComponent(
      async () => (await import("#client/learning/lessons/tutor/queue_dock/queue_tutor.tsx")).QueueTutor,
      null,
    ),
    // Two conditions: the tutor must be following the cards, and the card must not be private,
    // since its answer would go to AI. Listening below has the same check for privacy.
    takesTypedAnswers: (zib) => doesQueueTutorFollowCards() && !isAnyPrivate([zib]),
    playSound: async (sound) =>
      (await import("#client/learning/lessons/player/lesson_sounds.ts")).playLessonSound(sound),
    publish: publishQueueTutorCard,
    publishSlide: publishQueueTutorSlide,
    // While it is small, the field for the answer has a microphone of its own.
    canListen: (zib) => isComputerQueueTutorShown() && !isQueueTutorFooterCollapsed() && !isAnyPrivate([zib]),
    // Answering by voice just turns the tutor's voice on; nothing is recorded by this call itself.
    answerByVoice: () => setQueueTutorVoiceOn(true),
  });
}
