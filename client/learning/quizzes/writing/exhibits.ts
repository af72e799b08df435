/*
 * Replaces the picture references in a question's text with addresses of stored files. One keeper
 * serves a whole quiz, as its map of saved pictures is shared by the questions passed to it. A
 * question comes back changed, untouched if it refers to no picture, or as `undefined` if one of
 * its pictures can't be kept.
 */
import { reportErrorToSentry } from "#client/diagnostics/error_reporter.ts";
import { keepImageData } from "#client/model/files/stored_images.ts";
import type { GeneratedQuizQuestion } from "#client/records/practice_exam.ts";
import { PromiseMap } from "#client/runtime/waiting/promise_map.ts";

const EXHIBIT = /learn-pdf-image:(\d+)/g;

/** Keeps the pictures that questions refer to as files, each once. In the exam they would be written with every answer. */
export function exhibitKeeper(
  imageUrls: readonly string[],
): (question: GeneratedQuizQuestion) => Promise<GeneratedQuizQuestion | undefined> {
  const savedByNumber = new PromiseMap<string, string>();
  const save = async (number: string) => {
    // References count from 1: `learn-pdf-image:1` is `imageUrls[0]`. Number 0 or one past the end
    // finds nothing and throws.
    const url = imageUrls[Number(number) - 1];
    if (!url) throw new Error(`There is no exhibit ${number}`);
    const { url: address } = await keepImageData({ i: "i", url });
    if (address.startsWith("data:")) throw new Error(`Exhibit ${number} could not be kept`);
    return address;
  };
  return async (question) => {
    const numbers = [...question.question.matchAll(EXHIBIT)].map(([, number]) => number!);
    try {
      const addresses = new Map<string, string>();
      for (const number of numbers) {
        // Saving comes before replacing, because the callback of `replace` can't wait for a
        // promise.
        addresses.set(number, await savedByNumber.getOrAsk(number, () => save(number)));
      }
      const text = question.question.replace(EXHIBIT, (_, number: string) => addresses.get(number)!);
      return numbers.length > 0 ? { ...question, question: text } : question;
    } catch (error) {
      // One failed picture costs the whole question, but the error goes no further, so the others
      // can go on.
      console.warn("[learn_pdf_practice_exam] Dropped a question whose exhibit image could not be saved", error);
      reportErrorToSentry("Learn PDF quiz dropped a question whose exhibit image could not be saved");
      return undefined;
    }
  };
}
