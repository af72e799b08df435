import { expect, test } from "vitest";
import "./zib_methods.ts";
import { awaitedMethods, ZibObject } from "./zib_object.ts";

test("exactly the methods that load later are announced", async () => {
  const before = Object.getOwnPropertyNames(ZibObject.prototype);
  // Not empty: nothing of the first script imports one of the families.
  expect(awaitedMethods.has("mergeAll")).toBe(true);
  await import("./seldom_methods.ts");
  expect(Object.getOwnPropertyNames(ZibObject.prototype)).toEqual(before);
  expect([...awaitedMethods.keys()]).toEqual([]);
});
