/*
 * Checks how a study plan of typed notes finds its place again after the notes have changed. One
 * test follows the word offset up to which they were read, while lines are removed. The other
 * checks which lines count as added since the plan, first by their creation time and then by the
 * list of lines the plan knew.
 */
import { expect, test } from "vitest";
import { registerBuiltInPowerups } from "#client/model/powerups/registry.ts";
import { openOutline } from "#client/model/zib/test_zibs.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { RemoveReason } from "#client/records/remove_reason.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { linesAddedSincePlan } from "../source_text/added_lines.ts";
import { readNotesForCiting } from "../source_text/source_text.ts";
import { SourceWords } from "./source_words.ts";
import { wordsReadOf } from "./study_plan.ts";

test("each line of typed notes is read, and once: also code, and when others have gone meanwhile", async () => {
  registerBuiltInPowerups([]);
  const zib = await openOutline("notes\n  ice\n  code\n  rain\n  snow", {
    code: { key: ["let a = b[1]\nlet c = d [2]"], applied_powerups: { [BuiltInPowerupCode.Code]: { v: true } } },
  });
  const read = async () => {
    const notes = await readNotesForCiting(zib("notes"));
    return { notes, words: new SourceWords(notes.lines.map(({ text }) => text)) };
  };
  const { notes, words } = await read();
  expect(notes.lines.map(({ zibId }) => zibId)).toEqual(["notes", "ice", "code", "rain", "snow"]);
  // The brackets in the code stay as they are; only the number after the closing fence is the
  // line's own. Code of several lines is still one entry, so that entries and parts share their
  // indexes.
  expect(notes.lines[2]!.text).toMatch(/^ *- ```\nlet a = b\[1\]\nlet c = d \[2\]\n``` \[3\]$/);
  const restOf = (all: SourceWords, from: number | undefined) => all.textBetween(from!, all.count);
  // The notes have fewer than 100 words, so a correct rest shows that the last read line goes
  // before the stored count.
  const plan = { consumedWordCount: 100, sourceDocumentLastGenerationState: { lastReadZibId: "code" } };
  expect(restOf(words, wordsReadOf(notes, words, plan, []))).toBe("- rain [4]\n- snow [5]");

  await zib("ice").remove(RemoveReason.TEST);
  await zib("code").remove(RemoveReason.TEST);
  const later = await read();
  const from = (sections: { sourceZibIds?: string[] }[]) => wordsReadOf(later.notes, later.words, plan, sections);
  // With "code" gone, the last remaining line that has a section decides: "rain".
  expect(restOf(later.words, from([{ sourceZibIds: ["ice", "rain"] }]))).toBe("- snow [3]");
  // If no line with a section is left, reading begins at 0; without any sections the stored count
  // of 100 stands.
  expect([from([{ sourceZibIds: ["ice"] }]), from([])]).toEqual([0, 100]);
});

test("what was made of notes is no new matter in them", async () => {
  const zib = await openOutline("notes\n  own\n    below\n  summary\n    copied\n  card\n  old", {
    summary: { [ZibFieldKeys.LEARN_PDF_RESULT]: true },
    card: { [ZibFieldKeys.SOURCE_SENTENCE]: "Ice floats." },
    old: { createdAt: 1 },
  });
  // No known lines are given, so "old", created at 1, is older than the plan of 2. "copied" is
  // left out because of its parent.
  const added = linesAddedSincePlan(await zib("notes").allDescendantsAsync(), { generatedAt: 2 }, []);
  expect(added.map(({ _id }) => _id)).toEqual(["own", "below"]);

  // An old line may have been moved here since.
  const plan = { generatedAt: 2, sourceDocumentLastGenerationState: { knownLines: "own elow" } };
  // "elow" is the end of the id "below"; the list now decides, whatever the creation time.
  const moved = linesAddedSincePlan(await zib("notes").allDescendantsAsync(), plan, []);
  expect(moved.map(({ _id }) => _id)).toEqual(["old"]);
});
