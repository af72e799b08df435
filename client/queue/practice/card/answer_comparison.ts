import { diffArrays } from "diff";
import { editDistance } from "#client/runtime/values/edit_distance.ts";
import { removeDiacritics } from "#client/runtime/values/remove_diacritics.ts";
import type { Fuzziness } from "../../queue_settings.ts";

/** How a typed answer compares. With "typos" it still counts as remembered. */
export type Verdict = "match" | "match-typos" | "mismatch";

export function compareAnswers(typed: string, correct: string, fuzziness: Fuzziness): Verdict {
  if (typed.trim() === correct.trim()) return "match";
  if (fuzziness !== "fuzzy_match") return "mismatch";
  const [a, b] = [comparable(typed), comparable(correct)];
  if (a === "") return "mismatch";
  // "5m/s" is "5 m/s", but "1 5" is not "15".
  const withoutBlanks = (each: string) => each.replace(/(?<!\p{N}) | (?!\p{N})/gu, "");
  if (withoutBlanks(a) === withoutBlanks(b)) return "match";
  // One digit is no typo.
  return numbersIn(a) === numbersIn(b) && editDistance(a, b) <= toleratedTypos(b) ? "match-typos" : "mismatch";
}

/** Few enough that another word ("meiosis" for "mitosis") is no typo. */
const toleratedTypos = (text: string): number => (text.length < 5 ? 0 : Math.round(text.length / 8));

const numbersIn = (text: string): string | undefined => text.match(/-?\p{N}+/gu)?.join();

function comparable(text: string): string {
  return removeDiacritics(text.toLowerCase())
    .replace(/(?<=[\p{L}\p{N}])[‐‑–](?=[\p{L}\p{N}])/gu, "-")
    .replace(/(?<=\p{N}),(?=\p{N}{3}(?!\p{N}))/gu, "")
    .replace(/[^\p{L}\p{N}+\-/*=<>%.,\s]/gu, "")
    .replace(/[.,]+(?=\s|$)/g, "")
    .replace(/\s+/g, " ")
    .trim();
}

export interface DiffPart {
  text: string;
  /** Typed but wrong, or missing. Nothing for what is right. */
  kind?: "extra" | "missing";
}

/** From the typed answer to the correct one, for reading: letters that agree by chance don't break up what differs. */
export function diffAnswers(typed: string, correct: string): DiffPart[] {
  const [from, to] = [charactersOf(typed), charactersOf(correct)];
  const comparator = (one: string, other: string) => one.toLowerCase() === other.toLowerCase();
  const parts = diffArrays(from, to, { comparator }).map(({ added, removed, value }): DiffPart => {
    const text = value.join("");
    return added || removed ? { text, kind: added ? "missing" : "extra" } : { text };
  });
  const isRelated = parts.some(
    ({ kind, text }) => !kind && (text.length >= SHORTEST_AGREEMENT || text.length * 2 >= to.length),
  );
  if (isRelated) return readable(parts);
  const whole: DiffPart[] = [
    { text: from.join(""), kind: "extra" },
    { text: to.join(""), kind: "missing" },
  ];
  return whole.filter(({ text }) => text !== "");
}

const charactersOf = (text: string): string[] => [...text.trim().normalize().replace(/\s+/g, " ")];

const SHORTEST_AGREEMENT = 3;

/** Joins differences that only a letter or two stand between. */
function readable(parts: readonly DiffPart[]): DiffPart[] {
  const joined: DiffPart[] = [];
  let extra = "";
  let missing = "";
  const close = () => {
    if (extra) joined.push({ text: extra, kind: "extra" });
    if (missing) joined.push({ text: missing, kind: "missing" });
    extra = missing = "";
  };
  parts.forEach((part, i) => {
    const isBetween = !part.kind && i > 0 && i < parts.length - 1;
    if (part.kind === "extra") extra += part.text;
    else if (part.kind === "missing") missing += part.text;
    else if (isBetween && part.text.length < SHORTEST_AGREEMENT) {
      extra += part.text;
      missing += part.text;
    } else {
      close();
      joined.push(part);
    }
  });
  close();
  return joined;
}
