/*
 * Gives lessons and oral exams their voice, and the exam setup a reader for files. Speaking starts
 * at once for the caller, though the modules for it still have to load: commands given meanwhile
 * are queued and carried out when the voice is there. Text about private notes is spoken on the
 * device, even where a server voice could be used. The examiner uses the same path, wrapped in a
 * promise that resolves at the end.
 */
import { type AboutNotes, isAnyPrivate } from "#client/ai_calls/calls/may_use_ai.ts";
import type { DeviceSpeech } from "#client/audio/speech/device_voice.ts";
import { lessonVoice } from "#client/learning/lessons/needs.ts";
import { examinerVoice } from "#client/learning/quizzes/oral/needs.ts";
import { examFiles } from "#client/learning/quizzes/setup/needs.ts";
import { provide } from "#libs/shared/service.ts";

/** How the tutor of a lesson speaks, and the examiner of an oral exam; the texts of former exams. */
export function provideLearningTools(): void {
  provide(lessonVoice, {
    speak,
    async prepare(text, about) {
      const { canUseServerVoice, prepareServerVoice } = await import("#client/audio/speech/server_voice.ts");
      // The same condition as in speak: nothing is prepared that would then be spoken on the
      // device.
      if (canUseServerVoice() && !isAnyPrivate(about)) await prepareServerVoice(text);
    },
  });
  provide(examinerVoice, { say });
  provide(examFiles, {
    readText: async (file) => (await import("#client/courses/files/file_text.ts")).readSyllabusFileText(file),
  });
}

/** With a voice of the server where there is one, else with one of this computer. It loads with the first words. */
const speak: NonNullable<ReturnType<typeof lessonVoice>["speak"]> = (text, options) => {
  let speech: DeviceSpeech | undefined;
  let sound = { rate: options.rate, volume: options.volume ?? 1 };
  const calls: ((speech: DeviceSpeech) => void)[] = [];
  // Keeps the order of early calls. A pause and then a stop, both given while loading, reach the
  // voice in that order once it exists.
  const whenThere = (call: (speech: DeviceSpeech) => void) => (speech ? call(speech) : void calls.push(call));
  let release = () => {};
  void Promise.all([
    import("#client/audio/speech/current_speech.ts"),
    import("#client/audio/speech/server_voice.ts"),
    import("#client/audio/speech/device_voice.ts"),
    import("#client/audio/speech/speakable_text.ts"),
  ]).then(([{ currentSpeech }, { canUseServerVoice, speakFromServer }, { speakOnDevice }, { speakableText }]) => {
    const isPrivate = isAnyPrivate(options.about);
    const isFromServer = canUseServerVoice() && !isPrivate;
    // Claimed before there is a voice, so speech may still be undefined when stop is called.
    const claim = currentSpeech.claim({
      stop() {
        speech?.stop();
        options.onEnd("interrupted");
      },
    });
    release = claim.release;
    // The claim is given up before the caller hears of the end, so a caller that starts the next
    // text right there finds the place free.
    const onEnd = (how: string) => {
      claim.release();
      options.onEnd(how);
    };
    const said = options.isMarkdown ? speakableText(text) : text;
    // Later spreads win: sound carries the latest rate and volume, and this onEnd replaces the
    // caller's own, so that the claim is released.
    speech = (isFromServer ? speakFromServer : speakOnDevice)(said, {
      ...{ ...options, ...sound, isPrivate, onEnd },
      isTutor: true,
    });
    if (isFromServer) options.onRequest?.();
    for (const call of calls) call(speech);
  });
  return {
    change(next) {
      // Stored even while loading: a rate changed from 1 to 1.5 in that time is the one it starts
      // with. False means that this voice cannot change while it speaks.
      sound = next;
      // Before it speaks it begins like that.
      if (speech && !speech.change) return false;
      speech?.change?.(next);
      return true;
    },
    pause: () => whenThere(({ pause }) => pause()),
    resume: () => whenThere(({ resume }) => resume()),
    stop: () =>
      whenThere(({ stop }) => {
        stop();
        release();
      }),
  };
};

function say(text: string, about: AboutNotes): { ended: Promise<void>; stop(): void } {
  // Replaced before say returns, because a promise runs its function at once.
  let stop = () => {};
  const ended = new Promise<void>((resolve) => {
    const speech = speak(text, {
      ...{ about, rate: 1, isMarkdown: true },
      ...{ onStart() {}, onWord() {}, onEnd: () => resolve() },
    });
    stop = () => {
      speech.stop();
      // Whoever waits goes on immediately, even if the voice is still loading. Resolving again at
      // onEnd has no effect.
      resolve();
    };
  });
  return { ended, stop };
}
