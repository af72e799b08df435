import { customAlphabet } from "nanoid";

const LETTERS_AND_DIGITS = "0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz";

/** A new random id for a document: 17 letters and digits, the form by which other code recognises one. */
export const generateId: () => string = customAlphabet(LETTERS_AND_DIGITS, 17);

export function isDocumentId(text: unknown): text is string {
  return typeof text === "string" && /^[0-9A-Za-z]{17}$/.test(text);
}
