/*
 * Runs four notes through the gathering of text: a recording that fills the limit alone, a private
 * one, one without words and a plain outline. The transcripts are faked; the limit is the real
 * one.
 */
import { expect, test, vi } from "vitest";
import { registerBuiltInPowerups } from "#client/model/powerups/registry.ts";
import { openOutline } from "#client/model/zib/test_zibs.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { provide } from "#libs/shared/service.ts";
import { sourceReading } from "../../needs.ts";
import { LONGEST_TEXT } from "./text_exam.ts";
import { textOfNotes } from "./text_of_notes.ts";

const { AudioRecording, SuperPrivate } = BuiltInPowerupCode;

test("questions on several notes are about what their files say, each with its share, and about nothing private", async () => {
  registerBuiltInPowerups([]);
  const withPowerups = (...codes: string[]) => ({
    applied_powerups: Object.fromEntries(codes.map((code) => [code, { v: true as const }])),
  });
  const zib = await openOutline("lecture\nsecret\nempty\ncells\n  wall", {
    lecture: withPowerups(AudioRecording),
    secret: withPowerups(AudioRecording, SuperPrivate),
    empty: withPowerups(AudioRecording),
  });
  const said = new Map([
    ["lecture", "x".repeat(LONGEST_TEXT)],
    ["secret", "Nobody knows"],
  ]);
  // A spy, since the result alone can't show that the private recording was never even read.
  const readTranscript = vi.fn(async ({ _id }: { _id: string }) => [{ seconds: 0, text: said.get(_id) ?? "" }]);
  provide(sourceReading, { ...sourceReading(), readTranscript });
  const { isCut, sourceZibs, text } = await textOfNotes(["lecture", "secret", "empty", "cells"].map(zib));
  expect(sourceZibs.map(({ _id }) => _id)).toEqual(["lecture", "cells"]);
  expect(text).toMatch(/^x+\n\ncells\n {2}wall$/);
  // Two texts reserve two separators of 2 signs, which leaves LONGEST_TEXT - 4 to share. The
  // outline needs 12 and the lecture gets the rest, but joining two texts uses just one separator,
  // so the total is LONGEST_TEXT - 2.
  expect([isCut, text.length]).toEqual([true, LONGEST_TEXT - 2]);
  expect(readTranscript).not.toHaveBeenCalledWith(expect.objectContaining({ _id: "secret" }));
});
