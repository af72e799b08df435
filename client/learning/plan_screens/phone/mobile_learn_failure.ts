/*
 * Turns whatever was thrown into a message for people, with flags that tell the screen which case
 * it is. The order of the checks decides: being offline is known by `type`, an empty source by its
 * exact message, and what is left gets its own words or the usual ones.
 */
import { translate } from "#client/runtime/translate.ts";

export interface MobileLearnFailure {
  message: string;
  isOffline?: true;
  /** There is nothing in the source to learn from. */
  isSourceEmpty: boolean;
}

/**
 * Functions and not strings, so that `translate` runs when a message is needed and not while the
 * module loads.
 */
const offlineTexts = {
  "learning-material": () =>
    translate("AI learning material can't be created while offline. Reconnect to the internet, then try again."),
  "server-transcription": () =>
    translate(
      "This recording needs server transcription, which isn't available offline. Your recording and notes are saved. Reconnect to the internet, then try again.",
    ),
};

/**
 * Compared with the whole message of a failure, so a change of a single character here makes empty
 * sources fall through to the last case.
 */
const EMPTY = "No text content found in file";

/** What to say when a source could not be made ready. */
export function classifyMobileLearnFailure(
  failure: unknown,
  context: keyof typeof offlineTexts = "learning-material",
): MobileLearnFailure {
  // `null` and `undefined` become an empty object, and a string such as "broken" has neither
  // field, so taking them out doesn't throw.
  const { message, type } = (failure ?? {}) as { message?: string; type?: string };
  if (type === "offline") return { message: offlineTexts[context](), isOffline: true, isSourceEmpty: false };
  // The message may have been translated before it was thrown, so both forms count.
  if (message && [EMPTY, translate(EMPTY)].includes(message)) {
    return { message: translate("There is no text in this source to learn from."), isSourceEmpty: true };
  }
  const usual = translate("We couldn't prepare this source. Please try again.");
  // Only the words of a real `Error` are shown. A plain object with a message gets the usual
  // sentence.
  return { message: failure instanceof Error && message ? message : usual, isSourceEmpty: false };
}
