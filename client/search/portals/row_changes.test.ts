/*
 * Checks changesForRows by applying its change set to a small portal object and reading back, as a
 * string of one-letter ids, which rows a list would show and in which order. The portal is changed
 * in place, so successive writes in a test build on each other, as successive runs of a query
 * would. Some tests also ask for the changes once more and expect none, which shows that a settled
 * list causes no further writes.
 */
import fc from "fast-check";
import { expect, test } from "vitest";
import type { ZibDocument } from "#client/records/zib_fields.ts";
import { applySetChanges } from "#client/storage/documents/nested_fields.ts";
import { changesForRows, type RowOptions } from "./row_changes.ts";

type Portal = Pick<ZibDocument, "portal_included" | "portal_hidden_state">;

/**
 * A row counts only with both a truthy place and the hidden state 4. Places that aren't strings
 * read as "a0", and since the sort is stable, rows that share a key keep their order in the
 * object.
 */
function listed(portal: Portal): string {
  const rows = Object.entries(portal.portal_included ?? {}).filter(
    ([id, { d }]) => d && portal.portal_hidden_state?.[id]?.h === 4,
  );
  const keyOf = (d: unknown) => (typeof d === "string" ? d : "a0");
  return rows
    .map(([id, { d }]) => ({ id, key: keyOf(d) }))
    .sort((a, b) => (a.key < b.key ? -1 : a.key > b.key ? 1 : 0))
    .map(({ id }) => id)
    .join("");
}

const write = (portal: Portal, rows: string, options?: RowOptions) =>
  applySetChanges(portal, changesForRows(portal, [...rows], options));

test("rows stay where they are, new ones come at the end, and those that go leave nothing behind", () => {
  const portal: Portal = { portal_included: { x: { d: false } }, portal_hidden_state: { x: { h: 0 } } };
  write(portal, "abc");
  write(portal, "dca");
  expect(listed(portal)).toBe("acd");
  // The user has dragged one to the end.
  portal.portal_included!.a = { d: "a5" };
  // The new row has to pass the highest key in use, so e gets a key after "a5", while c and d
  // still share "a0".
  write(portal, "acde");
  expect(listed(portal)).toBe("cdae");
  expect(changesForRows(portal, [..."edca"])).toEqual({});
  write(portal, "");
  expect(JSON.stringify(portal)).toBe('{"portal_included":{},"portal_hidden_state":{}}');
});

test("rows that a filter hides come back to their places, and leave nothing behind when they don't match any more", () => {
  const portal: Portal = {};
  write(portal, "abcd");
  // The user has dragged the last one to the front.
  portal.portal_included!.d = { d: "Zz" };
  // Here a and d lose their place but keep it as w, "a0" and "Zz". Capitals sort before small
  // letters, so d later returns to the front.
  write(portal, "bc", { keepsPlaces: true });
  write(portal, "ce", { keepsPlaces: true });
  expect(listed(portal)).toBe("ce");
  expect(changesForRows(portal, [..."ce"], { keepsPlaces: true })).toEqual({});
  write(portal, "abcde");
  expect(listed(portal)).toBe("dabce");
  write(portal, "ab", { keepsPlaces: true });
  write(portal, "ab");
  expect(Object.keys(portal.portal_included!)).toEqual(["a", "b"]);
});

test("lines below the rows stay hidden", () => {
  // State 3 is neither empty nor the state of a listed row, so clearing the rows must not touch
  // it.
  const portal: Portal = { portal_hidden_state: { line: { h: 3 } } };
  write(portal, "a");
  write(portal, "");
  expect(portal.portal_hidden_state).toEqual({ line: { h: 3 } });
});

test("while rows are held, none goes or moves", () => {
  const portal: Portal = {};
  write(portal, "abc", { isSorted: true });
  // Although a no longer matches it stays, and d joins at the end instead of the front. The next
  // write, without the hold, catches up on both.
  write(portal, "dcb", { isSorted: true, areHeld: true });
  expect(listed(portal)).toBe("abcd");
  write(portal, "dcb", { isSorted: true });
  expect(listed(portal)).toBe("dcb");
});

test("sorted rows stand in their order, and are written only where it has changed", () => {
  const rows = fc.uniqueArray(fc.constantFrom(..."abcdefgh"), { maxLength: 8 }).map((ids) => ids.join(""));
  fc.assert(
    fc.property(fc.array(rows, { maxLength: 4 }), (lists) => {
      const portal: Portal = {};
      for (const list of lists) {
        write(portal, list, { isSorted: true });
        expect(listed(portal)).toBe(list);
        expect(changesForRows(portal, [...list], { isSorted: true })).toEqual({});
      }
    }),
  );
});
