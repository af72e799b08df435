/*
 * Pins the size of the table and the wording of both errors.
 */
import { expect, test } from "vitest";
import { checkServerCollections, serverCollections } from "./server_collections.ts";

test("a name that stands twice, or a view that does not say so, is found at once", () => {
  // 54 names in core, 35 in content and 3 in ai_cache: whoever adds or removes one changes this
  // number too.
  expect(Object.values(serverCollections).flat()).toHaveLength(92);
  const databases = { core: ["users"], content: ["groups", "users"] };
  expect(() => checkServerCollections(databases, [])).toThrow("Duplicate collection name: users in content");
  expect(() => checkServerCollections({}, ["view_a", "safe_users"])).toThrow("'view_': safe_users");
});
