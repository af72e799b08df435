/*
 * Pins how patches change a run's output: missing containers are created, removals that hit
 * nothing do nothing, and untouched parts keep their identity.
 */
import { expect, test } from "vitest";
import { applyPipelineOutputPatch as apply, type OutputOperation } from "./pipeline_output.ts";

const remove = (...path: (string | number)[]): OutputOperation => ({ op: "remove", path });
const append = (text: string, ...path: (string | number)[]): OutputOperation => ({ op: "append", path, text });
const set = (value: unknown, ...path: (string | number)[]): OutputOperation => ({ op: "set", path, value });

// Operations apply in order, each to the result of the one before: removing position 0 twice from
// [1, 2, 3] gives [2, 3], then [3].
test.each<[unknown, OutputOperation[], unknown]>([
  [undefined, [set(1, "slides", 0, "n")], { slides: [{ n: 1 }] }],
  [{ a: "ab" }, [append("c", "a"), append("d", "b")], { a: "abc", b: "d" }],
  [{ a: 1 }, [append("x", "a")], { a: "x" }],
  [{ a: [1, 2, 3] }, [remove("a", 0), remove("a", 0)], { a: [3] }],
  [{ a: [1], b: 2 }, [remove("a", "length"), remove("b")], { a: [1] }],
  [{ a: 1 }, [remove()], undefined],
  [{}, [set(true, "__proto__", "isAdmin"), set({ x: 1 }, "constructor")], { constructor: { x: 1 } }],
])("%j, changed by %j, is %j", (output, operations, expected) => {
  expect(apply(output, operations)).toEqual(expected);
  // A write that reached the shared prototype would show on a fresh object.
  expect(({} as { isAdmin?: boolean }).isAdmin).toBeUndefined();
});

test("what was there before stays as it is, and what is not touched is the same", () => {
  // Frozen, so that a write to the given output would throw instead of passing unnoticed.
  const before = Object.freeze({ texts: Object.freeze(["a"]), other: Object.freeze({}) });
  const after = apply(before, [append("b", "texts", 0), append("c", "texts", 0)]) as typeof before;
  expect(after.texts).toEqual(["abc"]);
  expect(after.other).toBe(before.other);
  expect(apply(before, [remove("other", "missing")])).toBe(before);
});
