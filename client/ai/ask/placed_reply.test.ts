/*
 * Replies written as Markdown lists go through readReplyLines and placeReply, and the rows that
 * come back are flattened into short strings to compare.
 */
import { expect, test } from "vitest";
import { type AddedLine, placeReply } from "./placed_reply.ts";
import { readReplyLines } from "./reply_lines.ts";

const asked = [
  { number: 1, depth: 0, text: "one", isShown: true },
  { number: 2, depth: 0, text: "two", isShown: true },
  { number: 3, depth: 1, text: "below two", isShown: false },
  { number: 4, depth: 0, text: "four", isShown: true },
];

/** Each changed line, with what comes above and below it. */
function changesBy(reply: string, isWhole = true): string[] {
  const at = ({ text = "gone", levels }: AddedLine) => `${text}@${levels}`;
  return [...placeReply(asked, readReplyLines(reply), isWhole)].flatMap(([number, row]) => {
    const { above, below, isRemoved, levels, text } = row;
    const parts = [
      ...above.map((line) => `^${at(line)}`),
      ...(isRemoved ? ["gone"] : []),
      ...(text === undefined ? [] : [text]),
      ...(levels === 0 ? [] : [`level ${levels}`]),
      ...below.map(at),
    ];
    return parts.length > 0 ? [`${number}: ${parts.join(", ")}`] : [];
  });
}

test.each([
  ["nothing", "- one [1]\n- two [2]\n  - below two [3]\n- four [4]", []],
  ["words", "- ONE [1]\n- two [2]\n  - below 2 [3]\n- four [4]", ["1: ONE", "2: below 2@1"]],
  [
    "a new heading",
    "# Top\n- one [1]\n- two [2]\n  - below two [3]\n- four [4]",
    ["1: ^Top@-1, level 1", "2: level 1", "4: level 1"],
  ],
  ["new lines", "- one [1]\n  - more\n- two [2]\n  - below two [3]\n- four [4]\n- five", ["1: more@1", "4: five@0"]],
  ["a line that moves", "- two [2]\n  - below two [3]\n- four [4]\n- one [1]", ["1: gone", "4: one@0"]],
  ["lines that go", "- one [1]", ["2: gone, gone@1", "4: gone"]],
])("a reply shows at the lines that it changes: %s", (_, reply, changes) => {
  expect(changesBy(reply)).toEqual(changes);
});

test("what a model has not reached yet stays, and its last line waits until it is whole", () => {
  // The unfinished "tw" is dropped, so 1 is the highest number reached, and 2 to 4 beyond it don't
  // count as gone.
  expect(changesBy("- ONE [1]\n- tw", false)).toEqual(["1: ONE"]);
});
