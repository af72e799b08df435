/*
 * Drives TranscriptRouting with small hand-made targets and looks at what reaches them. `listen`
 * builds a routing over two question fields, of which either can be the open one; the last test
 * builds its own, with dictation and the tutor's own speech.
 */
import { expect, test } from "vitest";
import { TranscriptRouting } from "./transcript_routing.ts";

function listen() {
  const fields = { a: "I think", b: "" };
  // The question target reads this anew at each call, so setting `open` moves the student on in
  // the middle of a turn.
  const state = { open: "a" as keyof typeof fields, busy: false, checked: [] as string[] };
  const routing = new TranscriptRouting({
    question: () => ({
      id: state.open,
      value: fields[state.open],
      busy: state.busy,
      change: (text) => void (fields[state.open] = text),
    }),
    checkAnswer: (id) => state.checked.push(id),
  });
  routing.begin();
  return { fields, state, hear: routing.routeVoiceInputTranscript.bind(routing) };
}

test("an answer goes to the question at which it began, and to no other", () => {
  const { fields, state, hear } = listen();
  hear({ id: "1", text: "the", final: false });
  hear({ id: "1", text: "the nucleus", final: true });
  expect([fields.a, state.checked]).toEqual(["I think the nucleus", ["a"]]);
  hear({ id: "2", text: "or", final: false });
  state.open = "b";
  // This turn is anchored at "a", which is no longer open, so its words go nowhere and nothing is
  // checked.
  hear({ id: "2", text: "or the wall", final: true });
  expect([fields.b, state.checked]).toEqual(["", ["a"]]);
});

test("a command leaves the field as it was", () => {
  const { fields, hear } = listen();
  hear({ id: "1", text: "continue", final: false });
  hear({ id: "1", text: "continue", final: true, claimed: true });
  expect(fields.a).toBe("I think");
});

test("the tutor doesn't hear itself, and falls silent when the student speaks over it", () => {
  const written: [string, boolean][] = [];
  let own = "The nucleus holds the DNA.";
  const routing = new TranscriptRouting({
    dictation: () => ({ value: "", change: (text, { final }) => written.push([text, final]) }),
    ownSpeech: () => ({ text: own, stop: () => (own = "") }),
  });
  routing.routeVoiceInputTranscript({ id: "1", text: "nucleus holds the", final: false });
  expect(written).toEqual([]);
  routing.routeVoiceInputTranscript({ id: "2", text: "wait a moment", final: false });
  expect(own).toBe("");
  // Sends the pending words once more as final, hence the second entry.
  routing.end();
  expect(written).toEqual([
    ["wait a moment", false],
    ["wait a moment", true],
  ]);
});
