/*
 * Checks that texts read from images land in the right place of a line. The services for reading
 * and writing lines are replaced by fakes around a local `line`, which `write` overwrites, so each
 * assertion sees what was written last.
 */
import { expect, test, vi } from "vitest";
import { richTextParser } from "#client/model/needs.ts";
import { provide } from "#libs/shared/service.ts";
import { imageReading, type LineText, lineTexts } from "../line/needs.ts";
import { convertImagesToText, putTextForImage } from "./image_text.ts";

test("an image gives way to its text wherever it stands by then, and one that cannot be read stays", async () => {
  const [first, second] = [
    { i: "i", url: "https://a.example/1" } as const,
    { i: "i", url: "https://a.example/2" } as const,
  ];
  let line: LineText = { key: [first], value: [second] };
  const write = async (_: string, text: LineText) => {
    line = text;
  };
  provide(lineTexts, { read: () => line, write, triggerExternalTextUpdateVersion() {} });
  // Passes text through unchanged, so the reply "words" arrives in the line as the single item
  // "words".
  provide(richTextParser, { load: async () => ({ parseText: async (text) => [text], textsOfHTML: (html) => [html] }) });
  provide(imageReading, {
    enableAIFeatures: () => true,
    async readImage(address) {
      if (address === first.url) throw new Error("unreadable");
      // Shifts every item by one during the reading, so a position noted before it would now point
      // at the wrong item.
      line = { ...line, key: ["typed meanwhile", ...line.key] };
      return "words";
    },
  });
  vi.spyOn(console, "error").mockImplementation(() => {});
  await convertImagesToText("line", [first.url, second.url]);
  expect(line).toEqual({ key: ["typed meanwhile", first], value: ["words"] });
});

test("of two equal images the second one gives way to its text", async () => {
  const image = { i: "i", url: "https://a.example/1" } as const;
  let line: LineText = { key: [image, " and ", image] };
  const write = async (_: string, text: LineText) => {
    line = text;
  };
  provide(lineTexts, { read: () => line, write, triggerExternalTextUpdateVersion() {} });
  // Both copies share the address and have no `imgId`, so only the count tells them apart: 1 skips
  // the first.
  await putTextForImage("line", image.url, ["words"], { numSameBefore: 1 });
  expect(line.key).toEqual([image, " and ", "words"]);
});
