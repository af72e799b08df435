/*
 * Checks where sentences end: each row marks the expected borders with "| ", which is taken out
 * before the split and put back between the ranges found.
 */
import { expect, test } from "vitest";
import { getWholeSentenceRanges } from "./sentences.ts";

test.each([
  ["Scurvy is caused by a lack of vitamin C. | It was common at sea."],
  ["f is continuous at x. | Then f has a maximum."],
  ["Das liegt an Vitamin C. | Dann hilft Obst."],
  ["The law was written by J. Smith. | It holds."],
  ["It is by J. A. Smith and A. An. | He wrote it."],
  ["See Weber, M. In: Journal of Botany."],
  ["It is in the U.S. Constitution and in Roe v. Wade."],
  ["The U.S. The end."],
  ["Er starb 44 v. Chr. in Rom, z. B. Äpfel, z. B. Die Zeit, d. h. Sie."],
  ["What makes ATP? | A. The nucleus."],
  ["Dr. Weber lives at St Mary's. | No. | It is No. 3."],
])("%s", (text) => {
  // The space before the bar stays, since the segmenter counts it to the sentence that ends there.
  const joined = text.replaceAll("| ", "");
  const sentences = getWholeSentenceRanges(joined).map(({ start, end }) => joined.slice(start, end));
  expect(sentences.join("| ")).toBe(text);
});
