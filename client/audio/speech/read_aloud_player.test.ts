/*
 * The player is run here against a stubbed `speechSynthesis` that only collects utterances, and
 * the tests fire the events of a voice themselves. A text given to `play` turns up in `said`, and
 * calling its handlers moves the reading on, ends it or makes it fail. What is checked is the
 * player's status, the claim on `currentSpeech` and the callbacks. The last tests cover the choice
 * of a voice and the end of a word.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { toast } from "#client/ui/popups/toast.ts";
import { currentSpeech } from "./current_speech.ts";
import { endOfWord, voiceFor } from "./device_voice.ts";
import { ReadAloudPlayer } from "./read_aloud_player.ts";

/**
 * It makes no sound and fires nothing by itself. The code under test sets the handlers, and a test
 * calls them when the voice should seem to begin, reach a word, end or fail.
 */
class FakeUtterance {
  voice?: SpeechSynthesisVoice;
  onstart?(): void;
  onend?(): void;
  onboundary?(event: object): void;
  onerror?(event: object): void;
  constructor(readonly text: string) {}
}

const voice = (voiceURI: string, lang: string, localService = true) =>
  ({ voiceURI, lang, localService, default: false }) as SpeechSynthesisVoice;

let said: FakeUtterance[];
// Both globals are made anew for each test, so a test may replace `getVoices` without touching the
// next one.
beforeEach(() => {
  said = [];
  vi.stubGlobal("SpeechSynthesisUtterance", FakeUtterance);
  vi.stubGlobal("speechSynthesis", {
    getVoices: () => [voice("Anna", "en-GB")],
    speak: (utterance: FakeUtterance) => void said.push(utterance),
    ...{ cancel() {}, pause() {}, resume() {} },
  });
});
/**
 * The utterance need not be there yet when `play` returns, so this polls until the newest one has
 * the expected text.
 */
const spoken = async (text: string) => {
  await vi.waitFor(() => expect(said.at(-1)?.text).toBe(text));
  return said.at(-1)!;
};

test("texts are read one after the other, and the progress follows the words", async () => {
  const player = new ReadAloudPlayer();
  const onDone = vi.fn();
  player.play({
    key: "card",
    about: "no note",
    label: "Card",
    blocks: [{ text: "one two" }, { text: " " }, { text: "three" }],
    onDone,
  });
  const first = await spoken("one two");
  first.onboundary!({ name: "word", charIndex: 4, charLength: 3 });
  // The word begins at 4 of 7 characters in the first of two blocks, as the blank one is dropped:
  // (0 + 4 / 7) / 2, about 0.29.
  expect(player.readStatus()).toMatchObject({ status: "playing", progress: 4 / 7 / 2 });
  first.onend!();
  (await spoken("three")).onend!();
  expect(player.readStatus().status).toBe("idle");
  expect(onDone).toHaveBeenCalledOnce();
  expect(currentSpeech.isSpeaking()).toBe(false);
});

test("without a voice the whole reading ends with one message", async () => {
  const player = new ReadAloudPlayer();
  const tell = vi.spyOn(toast, "error").mockReturnValue("");
  const onDone = vi.fn();
  player.play({ key: "card", about: "no note", label: "Card", blocks: [{ text: "one" }, { text: "two" }], onDone });
  (await spoken("one")).onerror!({ error: "synthesis-failed" });
  expect(player.readStatus()).toMatchObject({ status: "error", progress: 0 });
  // One message, one `onDone` and one utterance: the second block is not tried once the voice has
  // failed.
  expect([tell.mock.calls.length, onDone.mock.calls.length, said.length]).toEqual([1, 1, 1]);
});

test("what needs something on screen to silence it does not begin without", async () => {
  const player = new ReadAloudPlayer();
  // No speech source is on screen in this test, so `play` returns before it claims
  // `currentSpeech`.
  player.play({ key: "reply", about: "no note", label: "Reply", blocks: [{ text: "one" }], needsSpeechSource: true });
  expect([player.readStatus().status, currentSpeech.isSpeaking()]).toEqual(["idle", false]);
});

test("a voice that never begins ends the reading", async () => {
  // The faked clock also runs on with real time, so that waiting for the utterance works. The ten
  // seconds below are then skipped without any event from the voice.
  vi.useFakeTimers({ shouldAdvanceTime: true });
  const tell = vi.spyOn(toast, "error").mockReturnValue("");
  const player = new ReadAloudPlayer();
  player.play({ key: "card", about: "no note", label: "Card", blocks: [{ text: "one" }] });
  await spoken("one");
  await vi.advanceTimersByTimeAsync(10_000);
  // Real time comes back before the checks, so a failing one does not leave the faked clock to
  // later tests.
  vi.useRealTimers();
  expect(tell).toHaveBeenCalled();
  expect([player.readStatus().status, currentSpeech.isSpeaking()]).toEqual(["error", false]);
});

test("what speaks next silences what spoke before, and the end of that changes nothing", async () => {
  const player = new ReadAloudPlayer();
  // `before` is declared only on the next line. That works because `stop` is not called until
  // `play` claims the speech.
  const stop = vi.fn(() => before.release());
  const before = currentSpeech.claim({ label: "Before", stop, togglePause() {} });
  player.play({ key: "card", about: "no note", label: "Card", blocks: [{ text: "one" }] });
  expect(stop).toHaveBeenCalledOnce();
  expect(currentSpeech.read()?.label).toBe("Card");
  const replaced = await spoken("one");
  player.play({ key: "next", about: "no note", label: "Next", blocks: [{ text: "two" }] });
  await spoken("two");
  // The late end belongs to a reading that is no longer the current one. If it were heeded, it
  // would end "Next" too.
  replaced.onend!();
  expect(currentSpeech.read()?.label).toBe("Next");
  currentSpeech.stop();
  expect(player.readStatus().status).toBe("idle");
});

/**
 * "Far" is not on this computer, yet it is kept when chosen for a text of unknown language. For
 * "en" it is passed over for "Anna", though it comes first. For "fr" there is no voice at all
 * rather than one of another language.
 */
const voices = [voice("Far", "en-US", false), voice("Anna", "en-GB"), voice("Luz", "es-ES")];
test.each([
  { chosen: "Far", language: undefined, speaks: "Far" },
  { chosen: "Luz", language: "en", speaks: "Anna" },
  { chosen: "gone", language: "es", speaks: "Luz" },
  { chosen: "Anna", language: "fr", speaks: undefined },
])("with $chosen chosen, $speaks reads a text in $language", ({ chosen, language, speaks }) => {
  expect(voiceFor(voices, language, chosen)?.voiceURI).toBe(speaks);
});

test("the answers of the tutor have its own voice where the computer has it", async () => {
  speechSynthesis.getVoices = () => [voice("Samantha", "en-US"), voice("Daniel", "en-GB")];
  const player = new ReadAloudPlayer();
  player.play({ key: "card", about: "no note", label: "Card", blocks: [{ text: "one" }] });
  expect((await spoken("one")).voice?.voiceURI).toBe("Samantha");
  // The key must differ from "card", since asking for the key that is being read changes nothing.
  player.play({ key: "answer", about: "no note", label: "Answer", blocks: [{ text: "two" }], isTutor: true });
  expect((await spoken("two")).voice?.voiceURI).toBe("Daniel");
});

test("a word whose end nobody tells goes to the next gap", () => {
  // From 0 the next gap is at 3. From 4 there is none, so the word ends with the text at 7. With a
  // length of 2 it ends at 4 + 2 = 6.
  expect([endOfWord("one two", 0), endOfWord("one two", 4), endOfWord("one two", 4, 2)]).toEqual([3, 7, 6]);
});
