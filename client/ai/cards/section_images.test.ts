/*
 * Checks that sendImages numbers placeholders anew, so that they fit the images that are really
 * sent.
 */
import { expect, test, vi } from "vitest";
import { RichTextElementKind } from "#client/records/rich_text.ts";
import { sendImages } from "./section_images.ts";

test("what the text names are the images that are sent, also when one of them can't be", async () => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  const images = ["gone.png", "https://a.example/leaf.png"].map(
    (url) => ({ i: RichTextElementKind.IMAGE, url }) as const,
  );
  // The third placeholder has no image in the list, so it drops out like that of the picture which
  // can't be sent.
  const text = "<img1>\nA leaf:\n<img2>\n<img3>";
  const { section, imageUrls } = await sendImages({ title: "", text, images }, "no note", new AbortController().signal);
  expect(section).toMatchObject({ text: "\nA leaf:\n<img1>\n", images: [images[1]] });
  expect(imageUrls).toEqual(["https://a.example/leaf.png"]);
});
