/*
 * Pins down which addresses `youtubeVideoIdOf` accepts, and that others give undefined.
 */
import { expect, test } from "vitest";
import { youtubeVideoIdOf } from "./video_addresses.ts";

// The lookalike host carries a well-formed id, so only the host comparison can reject it.
test.each([
  ["https://www.youtube.com/watch?list=x&v=dQw4w9WgXcQ&t=43", "dQw4w9WgXcQ"],
  ["https://youtu.be/dQw4w9WgXcQ?si=abc", "dQw4w9WgXcQ"],
  ["https://m.youtube.com/shorts/dQw4w9WgXcQ", "dQw4w9WgXcQ"],
  ["https://www.youtube.com/@somebody", undefined],
  ["https://www.youtube.com/watch?v=short", undefined],
  ["https://evilyoutube.com/watch?v=dQw4w9WgXcQ", undefined],
  ["dQw4w9WgXcQ", undefined],
])("%s leads to the video %s", (address, id) => expect(youtubeVideoIdOf(address)).toBe(id));
