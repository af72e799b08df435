/*
 * Checks how a raw reply becomes the values of a select column, and that cleaning takes off
 * wrapping but leaves ordinary text alone.
 */
import { expect, test } from "vitest";
import { cleanCellReply, readSelectReply } from "./cell_reply.ts";

test.each<[string, Partial<Parameters<typeof readSelectReply>[1]>, string[]]>([
  ["Europe | Asia", { isSingle: true }, []],
  ["Europe | | Asia", {}, ["Europe", "Asia"]],
  ["Europe | Mars", { isRestricted: true }, ["Europe"]],
  ["Europe | Mars", {}, ["Europe", "Mars"]],
  ["Sea | land", { isSingle: true }, ["Sea | land"]],
  ["NONE", {}, []],
])("“%s” in a select column", (reply, rules, values) => {
  // A row overrides just the rules it is about. One option holds a pipe itself, so it has to be
  // matched whole before any splitting.
  const usual = { isSingle: false, isRestricted: false, options: ["Europe", "Asia", "Sea | land"] };
  expect(readSelectReply(reply, { ...usual, ...rules })).toEqual(values);
});

test.each([
  ["[thinking] Paris", "Paris"],
  ["<think>Paris</think>", "Paris"],
  ["<Paris>", "Paris"],
  ["a < b > c", "a < b > c"],
  ["1000000", "1000000"],
])("“%s” in a cell", (reply, text) => {
  expect(cleanCellReply(reply)).toBe(text);
});
