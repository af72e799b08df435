/*
 * Wraps the spoken answers service so that functions on the global object can switch it to a fixed
 * text. The switch is kept in local storage and survives a reload, but the text isn't stored and
 * falls back to the default.
 */
import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";
import { localStorageIfAny } from "#libs/shared/local_storage.ts";
import { provide } from "#libs/shared/service.ts";
import { spokenAnswers } from "../needs.ts";

interface MockHooks {
  /** What is heard. */
  multiLineTypeAnswerSpeechToTextMockText: string;
  enableMultiLineTypeAnswerSpeechToTextMock(text?: string): void;
  disableMultiLineTypeAnswerSpeechToTextMock(): void;
}

const KEY = "mockSpokenAnswers";

/** For tests and for those who develop: answers are "spoken" from the console of the window. */
export function installSpeechToTextMock(): void {
  const isOn = new ReactiveVar<boolean>(localStorageIfAny()?.getItem(KEY) === "true", Object.is, "mockSpokenAnswers");
  // Taken before the wrapper is provided below. Looked up later, it would be the wrapper itself,
  // and its calls would go round in circles.
  const real = spokenAnswers();
  const hooks = globalThis as unknown as MockHooks;
  hooks.multiLineTypeAnswerSpeechToTextMockText ??= "a spoken answer";
  hooks.enableMultiLineTypeAnswerSpeechToTextMock = (text = hooks.multiLineTypeAnswerSpeechToTextMockText) => {
    hooks.multiLineTypeAnswerSpeechToTextMockText = text;
    localStorageIfAny()?.setItem(KEY, "true");
    isOn.set(true);
  };
  hooks.disableMultiLineTypeAnswerSpeechToTextMock = () => {
    localStorageIfAny()?.removeItem(KEY);
    isOn.set(false);
  };
  provide(spokenAnswers, {
    isOffered: () => isOn.get() || real.isOffered(),
    // The text is read at each call, so setting the global field directly changes the next answer.
    listen: async (...heard) =>
      isOn.getNonReactive() ? hooks.multiLineTypeAnswerSpeechToTextMockText : real.listen(...heard),
  });
}
