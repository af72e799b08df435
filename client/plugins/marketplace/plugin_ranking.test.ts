/*
 * One query passes through whole words, beginnings, a description and scattered letters; a blank
 * query keeps the given order, and one that matches nothing gives an empty list.
 */
import { expect, test } from "vitest";
import { rankMarketplaceItems } from "./plugin_ranking.ts";

const items = ["Files|of flash drives", "Slow|nothing here", "Folders as hats|", "Flashcards|", "New flash|"];
const rank = (query: string) =>
  rankMarketplaceItems(
    items,
    query,
    (item) => item.split("|")[0],
    (item) => item.split("|")[1],
  ).map((item) => item.split("|")[0]);

test.each([
  ["flash", ["New flash", "Flashcards", "Files", "Folders as hats"]],
  ["  ", ["Files", "Slow", "Folders as hats", "Flashcards", "New flash"]],
  ["xyz", []],
])("“%s” finds %j", (query, found) => expect(rank(query)).toEqual(found));
