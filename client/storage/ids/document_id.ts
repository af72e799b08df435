import { customAlphabet } from "nanoid";
import { sha256Hex } from "#client/runtime/values/sha256.ts";

const ID_LENGTH = 17;
const LETTERS_AND_DIGITS = "0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz";

/** A new random id for a document: 17 letters and digits, the form by which other code recognises one. */
export const generateId: () => string = customAlphabet(LETTERS_AND_DIGITS, ID_LENGTH);

/** The same for the same text, in every window and on every device. */
export async function derivedId(text: string): Promise<string> {
  let rest = BigInt(`0x${await sha256Hex(text)}`);
  let id = "";
  for (; id.length < ID_LENGTH; rest /= 62n) id += LETTERS_AND_DIGITS[Number(rest % 62n)];
  return id;
}

export function isDocumentId(text: unknown): text is string {
  return typeof text === "string" && /^[0-9A-Za-z]{17}$/.test(text);
}
