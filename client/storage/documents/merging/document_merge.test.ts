/*
 * Edits copies of one document separately, with clocks that may disagree, merges them, and expects
 * every side to end with the same content. Edits pass through the change filter, which adds the
 * edit times that the merge later compares. Fixed pairs are merged in both directions; two more
 * tests cover a document made anew and dangerous field names. Random histories on three devices
 * then check that the order and number of exchanges don't matter.
 */
import fc from "fast-check";
import { expect, test } from "vitest";
import type { StoredDocument } from "#client/records/document_fields.ts";
import { applySetChanges } from "../nested_fields.ts";
import { filterCollectionChanges } from "./change_filter.ts";
import { type DocumentState, exchangedFields, mergeStates, newerFields } from "./document_merge.ts";
import { latestEditOf, markAllFieldsAsEdited } from "./edit_times.ts";

interface Step {
  action: string;
  value: unknown;
  time: number;
}

/**
 * Covers the three places for an edit time: `key` has it in `key,u`, an entry of `map` carries its
 * own, and `parent`, which has no description, is noted in the `,u` map.
 */
const schema = { key: { updateTimeField: "key,u" }, map: { isNested: true } };

/**
 * Works on a clone, as both sides of a case start from the same `made`. `u` takes the raw clock,
 * while a field's time always passes its previous one: `parent` edited at 5 and then at 2 gets
 * time 6, with `u` at 2.
 */
function edit(document: StoredDocument, editedAt: number, $set: Record<string, unknown>): StoredDocument {
  const { changes } = filterCollectionChanges(document, $set, schema, { editedAt, ofAllFields: true });
  return applySetChanges(structuredClone(document), { ...changes, u: editedAt });
}

const made: StoredDocument = { _id: "a", m: 1, u: 1, key: "k", parent: "p", map: { x: { v: 1 } }, x: 7 };

test.each<[string, (mine: StoredDocument) => StoredDocument, (theirs: StoredDocument) => StoredDocument, object]>([
  [
    "different fields",
    (d) => edit(d, 5, { parent: "q" }),
    (d) => edit(d, 9, { key: "k2" }),
    { parent: "q", key: "k2" },
  ],
  ["one field: the later one", (d) => edit(d, 5, { parent: "q" }), (d) => edit(d, 4, { parent: "r" }), { parent: "q" }],
  [
    "one field, after the clock was set back",
    (d) => edit(edit(d, 5, { parent: "q" }), 2, { parent: "newest" }),
    (d) => edit(d, 5, { parent: "r" }),
    { parent: "newest" },
  ],
  [
    "what was brought back, after the clock was set back",
    (d) => edit({ ...d, ",u": { "*": 8 } }, 5, { parent: "newest", key: "a", "map.x": { v: 0 } }),
    (d) => ({ ...d, ",u": { "*": 8 } }),
    { parent: "newest", key: "a", map: { x: { v: 0 } } },
  ],
  [
    "entries of one map",
    (d) => edit(d, 5, { "map.x": undefined }),
    (d) => edit(d, 4, { "map.y": { v: 2 } }),
    { map: { x: { ",u": 5 }, y: { v: 2, ",u": 4 } } },
  ],
  [
    "a map as a whole, and an entry before and after",
    (d) => edit(d, 5, { map: { z: { v: 3 } } }),
    (d) => edit(edit(d, 4, { "map.y": { v: 2 } }), 6, { "map.x": { v: 9 } }),
    { map: { z: { v: 3 }, x: { v: 9, ",u": 6 } } },
  ],
  ["a field that is cleared", (d) => edit(d, 5, { parent: undefined }), (d) => d, { parent: null }],
  [
    "a field that is cleared and written in the same moment",
    (d) => edit(d, 5, { parent: null }),
    (d) => edit(d, 5, { parent: "q" }),
    { parent: "q" },
  ],
  ["what belongs to one device", (d) => d, (d) => ({ ...d, x: 8, y: 99 }), { x: 7 }],
])("both edits stay where they can: %s", (_, mine, theirs, expected) => {
  const [own, other] = [mine(made), theirs(made)];
  const merged = { ...own, ...newerFields(own, other) };
  expect(merged).toMatchObject(expected);
  const back = { ...other, ...newerFields(other, own) };
  // `x` and `y` are levelled first because they are not exchanged: in the last case one side keeps
  // 7 and the other 8.
  expect({ ...back, x: 7, y: undefined }).toEqual({ ...merged, y: undefined });
});

test("a document that was removed and made anew keeps nothing of its former life", () => {
  const again: StoredDocument = { _id: "a", m: 8, u: 8, key: "new" };
  markAllFieldsAsEdited(again, 8);
  const former = edit(made, 5, { parent: "q", key: "old" });
  // Only the times come over. The `*` time of 8 also counts for fields that `again` lacks, so
  // `parent`, edited at 5, stays absent.
  expect(newerFields(again, former)).toEqual({ ",u": { "*": 8, parent: 5 }, "key,u": 5 });
  expect({ ...former, ...newerFields(former, again) }).toMatchObject({ key: "new", parent: null, map: null });
});

test("names that reach into prototypes are not taken over", () => {
  // Parsed from text because `JSON.parse` makes `__proto__` an own key, whereas an object literal
  // would set the prototype.
  const evil = JSON.parse(
    '{"_id":"a","__proto__":{"bad":1},"map":{"__proto__":{",u":9},"ok":{",u":9}},",u":{"__proto__":9}}',
  );
  const merged = newerFields(made, evil);
  expect(Object.keys(merged)).toEqual(["map"]);
  expect(Object.keys(merged.map as object).sort()).toEqual(["ok", "x"]);
  expect(({} as { bad?: number }).bad).toBeUndefined();
});

test("devices end equal, in whatever order and however often they exchange", () => {
  // Few values and a narrow range of times make ties and equal values frequent.
  const value = fc.constantFrom<unknown>(1, 2, "text", null, undefined);
  const step = fc.record({
    device: fc.nat(2),
    action: fc.constantFrom("key", "parent", "map", "map.x", "map.y", "remove", "insert"),
    value,
    time: fc.integer({ min: 2, max: 20 }),
  });
  const exchange = fc.tuple(fc.nat(2), fc.nat(2));
  fc.assert(
    fc.property(fc.array(fc.oneof(step, exchange), { maxLength: 25 }), (steps) => {
      const devices: DocumentState[] = [0, 1, 2].map(() => ({ doc: exchangedFields(made) }));
      for (const step of steps) {
        // One-way: the first device takes over from the second, which stays as it was. Both may be
        // the same device.
        if (Array.isArray(step)) devices[step[0]] = mergeStates(devices[step[0]], devices[step[1]]);
        else devices[step.device] = act(devices[step.device], step);
      }
      const [a, b, c] = devices;
      const results = [
        mergeStates(mergeStates(a, b), c),
        mergeStates(mergeStates(c, b), a),
        mergeStates(mergeStates(b, mergeStates(c, a)), b),
      ].map(normalized);
      expect(results[1]).toEqual(results[0]);
      expect(results[2]).toEqual(results[0]);
    }),
    { numRuns: 3000 },
  );

  function act({ doc, removedAt }: DocumentState, { action, value, time }: Step): DocumentState {
    // A removal is never dated before the latest edit, or the merge would drop it: at time 3 after
    // an edit at 10, it counts as 10.
    if (action === "remove") return { doc, removedAt: removedAt ?? Math.max(time, latestEditOf(doc)) };
    if (action === "insert") {
      if (removedAt === undefined) return { doc };
      // Must be later than the removal, since a tie keeps the document removed. Removed at 10 and
      // inserted at 4 gives 11.
      const madeAt = Math.max(time, removedAt + 1);
      const again: StoredDocument = { _id: "a", m: madeAt, u: madeAt, key: value };
      markAllFieldsAsEdited(again, madeAt);
      return { doc: again };
    }
    if (removedAt !== undefined) return { doc, removedAt };
    // An empty value is written to the entry itself and clears it; others are wrapped, as only
    // records can carry a time.
    const written = action === "map" ? { y: { v: value } } : action.includes(".") ? value && { v: value } : value;
    return { doc: edit(doc, time, { [action]: written }) };
  }
  /** Absent and cleared fields read alike. */
  function normalized(state: DocumentState): unknown {
    return JSON.parse(JSON.stringify(state, (_, value) => value ?? undefined));
  }
});
