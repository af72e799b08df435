/*
 * Checks that three images pasted at one caret keep the order of pasting, whichever arrives first.
 */
import { expect, test } from "vitest";
import type { RichText } from "#client/records/rich_text.ts";
import { linearEditorTextToRichText, richTextToLinearEditorText } from "./items/conversion.ts";
import { LinearEditor } from "./items/linear_editor.ts";
import { setSelectionOffset } from "./items/transforms.ts";
import { KeptPlace } from "./kept_place.ts";
import type { LineEditor } from "./line_editor.ts";

const image = (url: string): RichText => [{ i: "i", url }];

test.each([
  ["in their order", [0, 1, 2]],
  ["the last one first", [2, 1, 0]],
  ["in any order", [1, 2, 0]],
])("images stand as they were pasted when they arrive %s", async (_, order) => {
  const core = new LinearEditor(richTextToLinearEditorText(["ab"]));
  // Only what an insertion touches is stubbed. Without `isComposing`, nothing is waited for.
  const line = {
    core,
    inputs: { contextZibId: "zib" },
    isDisposed: false,
    endCurrentActiveComposition() {},
    get richText() {
      return linearEditorTextToRichText(core.text);
    },
  } as unknown as LineEditor;
  setSelectionOffset(core, 1);
  // All three places are taken at offset 1, between "a" and "b", before anything arrives; only the
  // order of their creation tells them apart.
  const places = [0, 1, 2].map(() => new KeptPlace(line));
  for (const i of order) await places[i]!.insert(image(`${i}`));
  expect(line.richText).toEqual(["a", ...["0", "1", "2"].flatMap(image), "b"]);
});
