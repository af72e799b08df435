/*
 * Checks `clusterLine` through a table of cases, with its parts drawn as one string in which
 * brackets tell asked from covered text.
 */
import { expect, test } from "vitest";
import { type RichText, RichTextElementKind, RichTextMark } from "#client/records/rich_text.ts";
import type { QuestionPart } from "./card_text.ts";
import { clusterLine } from "./cluster_text.ts";

const iron = { key: ["iron"], value: ["Fe"] };
/**
 * The mark holds the cloze's own text, so "one" serves both as the visible word and as the card
 * type that asks for it.
 */
const cloze = (text: string) => ({ i: RichTextElementKind.TEXT, text, [RichTextMark.CLOZE]: text }) as RichText[number];
const twoClozes = { key: ["of ", cloze("one"), " and ", cloze("two")] };

/** "[answer]" is asked, "(answer)" is covered. */
function drawn(parts: readonly QuestionPart[]): string {
  // An element without text, such as the delimiter between question and answer, is drawn as an
  // arrow.
  const plain = (text: RichText) =>
    text.map((item) => (typeof item === "string" ? item : "text" in item ? item.text : "→")).join("");
  const around = { answer: "[]", blank: "[]", hiddenCloze: "()" } as Record<string, string>;
  return parts.map(({ kind, text }) => `${around[kind]?.[0] ?? ""}${plain(text)}${around[kind]?.[1] ?? ""}`).join("");
}

test("a line of a cluster shows what was asked, hides what is asked, and covers what comes later", () => {
  // With both directions still to come, forward wins: `["b", "f"]` covers the value and leaves the
  // key readable.
  const cases: [object, { asked?: string; later?: string[]; isAnswerBelow?: boolean }, string][] = [
    [iron, {}, "iron→Fe"],
    [iron, { asked: "f" }, "iron→[Fe]"],
    [iron, { asked: "b" }, "[iron]→Fe"],
    [iron, { later: ["f"] }, "iron→(Fe)"],
    [iron, { later: ["b"] }, "(iron)→Fe"],
    [iron, { later: ["b", "f"] }, "iron→(Fe)"],
    [{ key: ["metals"] }, { asked: "f", isAnswerBelow: true }, "metals"],
    [twoClozes, {}, "of one and two"],
    [twoClozes, { asked: "one" }, "of [one] and two"],
    [twoClozes, { asked: "one", later: ["two"] }, "of [one] and (two)"],
    [twoClozes, { later: ["one", "two"] }, "of (one) and (two)"],
  ];
  // The expected string doubles as the message, so a failure names its case.
  for (const [texts, { asked, isAnswerBelow = false, later = [] }, expected] of cases) {
    expect(drawn(clusterLine(texts, { asked, isAnswerBelow, later })), expected).toBe(expected);
  }
});
