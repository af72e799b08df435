/*
 * Checks the tree walks against one small outline, which each test opens anew so that none sees
 * the documents of another. The cases pin down order, whether a Zib counts itself, and how circles
 * end.
 */
import { expect, test } from "vitest";
import { idsOf, openOutline } from "./test_zibs.ts";

const OUTLINE = `
  top
    a
      a1
        deep
      a2
    b
  other
`;

test("ancestor paths lead from the top to the Zib itself, in memory and loaded", async () => {
  const zib = await openOutline(OUTLINE);
  expect(idsOf(zib("deep").getAncestors())).toEqual(["top", "a", "a1", "deep"]);
  expect(await zib("deep").getAncestorsIdsAsync()).toEqual(["top", "a", "a1", "deep"]);
  expect(idsOf(zib("other").getAncestors())).toEqual(["other"]);
  expect(zib("deep").depth()).toBe(4);
});

test("circles of parents end every walk", async () => {
  // The given field overrides the parent that the indentation yields: `a` now hangs below its own
  // descendant `deep`, and `top` keeps only `b`.
  const zib = await openOutline(OUTLINE, { a: { parent: "deep" } });
  expect(idsOf(zib("deep").getAncestors())).toEqual(["a", "a1", "deep"]);
  expect(idsOf(await zib("deep").getAncestorsAsync())).toEqual(["a", "a1", "deep"]);
  expect(zib("a").allDescendantIds()).toEqual(["a1", "deep", "a2"]);
  expect(zib("a").firstAncestorMatchingPredicate(() => false)).toBeNull();
});

test("a Zib is its own descendant for one question and not for the other", async () => {
  const zib = await openOutline(OUTLINE);
  expect(zib("a").isDescendantOf("a")).toBe(true);
  expect(await zib("a").isDescendantOfAsync(zib("a"))).toBe(false);
  expect(await zib("deep").isDescendantOfAsync(zib("a"))).toBe(true);
});

// The path of `deep` is top, a, a1, deep and that of `a2` is top, a, a2, so they agree down to
// `a`. One of the two can itself be the answer, as `a1` is.
test.each([
  ["deep", "a2", "a"],
  ["deep", "a1", "a1"],
  ["deep", "other", undefined],
])("the deepest ancestor that %s and %s share is %s", async (one, two, common) => {
  const zib = await openOutline(OUTLINE);
  expect(zib(one).greatestCommonAncestor(zib(two))).toBe(common);
});

test("a search upwards stops before the Zib that ends it", async () => {
  const zib = await openOutline(OUTLINE);
  const isA = (other: { _id: string }) => other._id === "a";
  expect(zib("deep").firstAncestorMatchingPredicate(isA)?._id).toBe("a");
  // `a` would pass the test, but above the parent `stop` is asked first.
  expect(zib("deep").firstAncestorMatchingPredicate(isA, undefined, isA)).toBeNull();
});

test("descendants come depth first, and a child that fails a test takes its subtree along", async () => {
  const zib = await openOutline(OUTLINE);
  expect(zib("top").allDescendantIds()).toEqual(["a", "a1", "deep", "a2", "b"]);
  expect(await zib("top").allDescendantIdsAsync()).toEqual(["a", "a1", "deep", "a2", "b"]);
  // `deep` would pass, but it can only be reached through `a1`.
  expect(zib("top").descendantIdsFiltered((child) => child._id !== "a1")).toEqual(["a", "a2", "b"]);
});

test("siblings of a top-level Zib are nothing, not none", async () => {
  const zib = await openOutline(OUTLINE);
  expect(idsOf(zib("a").siblingZib())).toEqual(["b"]);
  // There is no parent to ask, whereas an only child would get an empty list.
  expect(zib("top").siblingZib()).toBeUndefined();
});
