/*
 * Checks the order-key functions with fixed examples and with fast-check properties over generated
 * keys, malformed ones included. Order is tested by comparing a list with its copy after the
 * default `sort()`, which goes by code units as the keys do. Equal neighbours pass that
 * comparison, so distinct keys need a check of their own.
 */
import fc from "fast-check";
import { expect, test } from "vitest";
import {
  fractionalPositionsForInsert,
  isBrokenKey,
  keyAfter,
  keyBefore,
  keyOfMoment,
  keysBetween,
  keysForOrder,
  repairKey,
} from "./order_keys.ts";

test("the first key has room before it, in code-unit order", () => {
  expect(keyAfter()).toBe("a0");
  expect(keyBefore("a0") < "a0").toBe(true);
});

test.each([
  ["a00", "a0"],
  ["b1", "b10"],
  ["", "a0"],
  ["a0-", "a0"],
  ["a5", "a5"],
])("repairs %j to %j", (broken, repaired) => {
  expect(repairKey(broken)).toBe(repaired);
});

test("whatever was stored as a key can be repaired and used as a bound", () => {
  // The second generator uses characters that can begin or fill a key, so nearly valid strings
  // turn up too. `low` may exceed `high`: keysBetween then leaves the upper end open.
  const text = fc.oneof(fc.string(), fc.string({ unit: fc.constantFrom("A", "Z", "a", "b", "z", "0", "5") }));
  fc.assert(
    fc.property(text, text, (low, high) => {
      expect(isBrokenKey(repairKey(low))).toBe(false);
      const keys = keysBetween(low, high, 3);
      expect([...keys].sort()).toEqual(keys);
    }),
  );
});

test("what comes to the top level stands in the order of time, behind what has no key", () => {
  const times = [1_000, 1_800_000_000_000, 1_800_000_000_001, 4_000_000_000_000];
  // The digits are padded to eight, so text order is time order: 1000 gives "a0000000G81", still
  // below "a1" from keyAfter.
  const keys = ["a0", ...times.map(keyOfMoment), keyAfter("a0")];
  expect([...keys].sort()).toEqual(keys);
  expect(keys.some(isBrokenKey)).toBe(false);
});

test("inserting leaves the list in order, whatever keys collide", () => {
  // "a00" repairs to "a0", so these two collide although they differ as stored.
  const keys = fc.constantFrom("Zz", "a0", "a00", "a0V", "a1", "a2");
  fc.assert(
    fc.property(fc.array(keys, { maxLength: 8 }), fc.integer({ min: -1, max: 9 }), fc.nat(9), (given, index, moved) => {
      const siblings = given.sort().map((f, i) => ({ i: `s${i}`, f }));
      // The second inserted Zib may be one of the siblings.
      const inserted = ["new", `s${moved}`];
      const written = fractionalPositionsForInsert("new", siblings, index, [`s${moved}`]);
      expect(new Set(written.map(([id]) => id)).size).toBe(written.length);

      const wanted = siblings.map((sibling) => sibling.i);
      // The "+" tells an inserted id from the same id at its old place, which the filter drops
      // before the mark is removed.
      wanted.splice(Math.max(index, 0), 0, ...inserted.map((id) => `+${id}`));
      const order = wanted.filter((id) => !inserted.includes(id)).map((id) => id.replace("+", ""));
      const keyById = new Map([...siblings.map(({ i, f }): [string, string] => [i, repairKey(f)]), ...written]);
      const newKeys = order.map((id) => keyById.get(id)!);
      expect([...newKeys].sort()).toEqual(newKeys);
      const at = order.indexOf("new");
      expect(newKeys[at]).not.toBe(newKeys[at - 1]);
      expect(newKeys[at + 1]).not.toBe(newKeys[at + 2]);
    }),
  );
});

test("bringing siblings into an order writes only the keys that are in the way", () => {
  const withIds = (keys: string[]) => keys.map((f, i) => ({ i: `s${i}`, f }));
  // The keys a0, a1, a2 and a3 rise already, so just a9 is replaced, by one between a1 and a2.
  expect(keysForOrder(withIds(["a0", "a1", "a9", "a2", "a3"]))).toEqual([["s2", "a1V"]]);
  const keys = fc.constantFrom("Zz", "a0", "a00", "a0V", "a1", "a2");
  fc.assert(
    fc.property(fc.array(keys, { maxLength: 9 }), (given) => {
      const written = new Map(keysForOrder(withIds(given)));
      const after = given.map((key, i) => written.get(`s${i}`) ?? key);
      expect([...new Set(after)].sort()).toEqual(after);
    }),
  );
});
