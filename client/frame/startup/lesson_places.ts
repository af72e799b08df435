/*
 * Provides the lesson pages, the lesson bar and the tutor's voice as services, each loaded when it
 * is first used. A call to speak returns its controls at once, while the voice modules are still
 * loading. Until the speech exists, calls to the controls wait in a list and are then replayed on
 * it.
 */
import { lessonVoice } from "#client/learning/lessons/needs.ts";
import type { Speak, SpokenText } from "#client/learning/lessons/whiteboard/narration_clock.ts";
import { lazyComponent } from "#client/ui/controls/lazy_component.ts";
import { backendBaseUrl } from "#libs/shared/env.ts";
import { provide } from "#libs/shared/service.ts";
import { curriculumScreens, learningScreens } from "../needs.ts";

/** Where lessons stand in the window, and how their tutor speaks. */
export function provideLessonPlaces(): void {
  // The current entries are spread in first; without them, pages that others have provided would
  // be lost.
  provide(learningScreens, {
    ...learningScreens(),
    InteractiveLearnPage: lazyComponent(
      async () => (await import("#client/learning/lessons/page/interactive_learn_page.tsx")).InteractiveLearnPage,
    ),
    FeynmanPdfSectionPage: lazyComponent(
      async () => (await import("#client/learning/lessons/repeat_back/feynman_page.tsx")).FeynmanPdfSectionPage,
    ),
    LessonBarPlace: lazyComponent(
      async () => (await import("#client/learning/lessons/player/lesson_bar_place.tsx")).LessonBarPlace,
      null,
    ),
  });
  provide(lessonVoice, { speak });
  // Without a backend address the moderation screens keep whatever was provided for them before.
  if (!backendBaseUrl) return;
  // Both screens come from this one module, which loads once.
  const moderation = () => import("#client/admin/curriculum/lesson_pages.tsx");
  provide(curriculumScreens, {
    MCATAdminLesson: lazyComponent(async () => (await moderation()).LessonModeration),
    MCATModeratorToolingOverride: lazyComponent(async () => (await moderation()).RunOverride),
  });
}

/** With a voice of the server where there is one, else with one of this computer. It loads with the first words. */
function speak(...[text, options]: Parameters<Speak>): SpokenText {
  let speech: SpokenText | undefined;
  // Calls that came before the speech, in their order. A pause and then a stop during loading are
  // carried out as pause, stop once it has begun.
  const calls: ((speech: SpokenText) => void)[] = [];
  const whenThere = (call: (speech: SpokenText) => void) => (speech ? call(speech) : void calls.push(call));
  void Promise.all([
    import("#client/audio/speech/server_voice.ts"),
    import("#client/audio/speech/device_voice.ts"),
    import("#client/audio/speech/speakable_text.ts"),
  ]).then(([{ canUseServerVoice, speakFromServer }, { speakOnDevice }, { speakableText }]) => {
    // Private text goes to the voice of the device even where the server's could be used.
    const speakNow = canUseServerVoice() && !options.isPrivate ? speakFromServer : speakOnDevice;
    // Markdown is turned into speakable text first; other text is passed on as it is.
    speech = speakNow(options.isMarkdown ? speakableText(text) : text, options);
    for (const call of calls) call(speech);
  });
  // The controls look the speech up at each call, since it does not exist yet when they are handed
  // out.
  return {
    pause: () => whenThere(({ pause }) => pause()),
    resume: () => whenThere(({ resume }) => resume()),
    stop: () => whenThere(({ stop }) => stop()),
  };
}
