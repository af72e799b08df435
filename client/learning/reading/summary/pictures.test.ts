/*
 * Tests which screenshots are kept, with invented scores in place of a model, and how images are
 * credited, with a stubbed fetch. `select` turns two lists of scores into the answers that
 * `selectUsefulScreenshots` asks for and records the batches it was asked about. The numbers in
 * the expected lists are positions of pictures, in rising order.
 */
import { expect, test, vi } from "vitest";
import { fetchImageAttribution, getQuickImageAttribution } from "./image_attribution.ts";
import { selectUsefulScreenshots } from "./useful_screenshots.ts";

/**
 * `sameAsNext[i]` says how surely picture i shows the same figure as picture i + 1, and a missing
 * score counts as 0. The keys of an answer count within the batch while the scores are looked up
 * by position in the whole list: in a batch that starts at 15, `useful_0` carries the score of
 * picture 15.
 */
const select = (useful: number[], sameAsNext: number[] = []) => {
  const batches: (readonly number[])[] = [];
  const runDecision = async (positions: readonly number[]) => {
    batches.push(positions);
    return Object.fromEntries(
      positions.flatMap((position, i) => [
        [`useful_${i}`, { noul: useful[position] }],
        [`same_figure_${i}`, { noul: sameAsNext[position] ?? 0 }],
      ]),
    );
  };
  return selectUsefulScreenshots({ count: useful.length, runDecision }).then((chosen) => ({ chosen, batches }));
};

// In the first case both links, 0.5 and 0.7, join the three pictures into one figure, and of the
// two with 0.9 the later is kept. In the second 0.7 has to go, as just two are kept. In the last
// 0.49 is still too little.
test.each([
  ["of one figure the best, and the later of two", [0.6, 0.9, 0.9], [0.5, 0.7], [2]],
  ["the two best, in their order", [0.7, 0.95, 0.8], [], [1, 2]],
  ["nothing that is of no use", [0.4, 0.49], [], []],
])("of pictures it keeps %s", async (_, useful, sameAsNext, chosen) => {
  expect((await select(useful, sameAsNext)).chosen).toEqual(chosen);
});

test("many pictures are judged in batches that share one", async () => {
  // Pictures 15 and 16 are equally good and linked, but lie on either side of the border between
  // batches. Just because 15 is judged in both can the pair be seen as one figure, which leaves
  // 16.
  const useful = Array.from({ length: 20 }, (_, i) => (i === 15 || i === 16 ? 0.8 : 0));
  const { chosen, batches } = await select(useful, Array(20).fill(1).fill(0, 0, 15));
  expect(batches.map((batch) => [batch[0], batch.at(-1)])).toEqual([
    [0, 15],
    [15, 19],
  ]);
  expect(chosen).toEqual([16]);
  // Sixteen pictures still fit into one batch. Without any decision, the first two of three are
  // kept.
  expect((await select(Array(16).fill(1))).batches).toHaveLength(1);
  expect(await selectUsefulScreenshots({ count: 3, runDecision: async () => undefined })).toEqual([0, 1]);
});

const thumbnail = "https://upload.wikimedia.org/wikipedia/commons/thumb/a/a1/Cell%20wall.png/320px-Cell_wall.png";

test.each([
  [thumbnail, "Wikimedia Commons", "https://commons.wikimedia.org/wiki/File:Cell_wall.png"],
  ["https://www.a.example/x.png", "a.example", "https://www.a.example/x.png"],
  ["https://evilwikimedia.org/x.png", "evilwikimedia.org", "https://evilwikimedia.org/x.png"],
  ["no address", undefined, undefined],
])("%s is credited to %s", (url, licenseSource, licenseSourcePageURL) => {
  expect(getQuickImageAttribution(url)).toEqual({ url, licenseSource, licenseSourcePageURL });
});

test("the archive says who made a picture, but no link of it leads elsewhere than to the web", async () => {
  // The link in this reply is no web address, so the expected page is the one derived from the
  // thumbnail, while the user's name is taken over.
  const info = { user: "Ann", descriptionshorturl: "javascript:alert(1)" };
  const ask = vi.fn(async () => Response.json({ query: { pages: { 7: { imageinfo: [info] } } } }));
  vi.stubGlobal("fetch", ask);
  expect(await fetchImageAttribution(thumbnail)).toMatchObject({
    licenseSource: "Ann on Wikimedia Commons",
    licenseSourcePageURL: "https://commons.wikimedia.org/wiki/File:Cell_wall.png",
  });
  // When the archive cannot be reached, the credit from the address alone is what remains.
  ask.mockRejectedValueOnce(new Error("offline"));
  expect(await fetchImageAttribution(thumbnail)).toEqual(getQuickImageAttribution(thumbnail));
  vi.unstubAllGlobals();
});
