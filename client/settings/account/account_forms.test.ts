/*
 * Checks which texts `ipAddressSchema` and `personNamePattern` accept and which they refuse.
 */
import { expect, test } from "vitest";
import { ipAddressSchema, personNamePattern } from "./account_forms.ts";

test.each([" 192.168.0.1 ", "::1", "::ffff:10.0.0.1"])("%s is an address", (text) => {
  expect(ipAddressSchema.parse(text)).toBe(text.trim());
});

// In "::1]/x[" the bracket would end the host early and leave a valid URL, so the check of
// characters has to refuse it.
test.each(["1.2.3.256", "1.2.3", "1.2.3.4.", "1::2::3", "::1]/x[", "", 7])("%s is no address", (value) => {
  expect(() => ipAddressSchema.parse(value)).toThrow();
});

test("a name has a letter, and nothing of an address", () => {
  const names = ["Anne-Marie O'Neil (Dr.)", "李明", "", "42", "...", "a@b", "a_b"];
  expect(names.filter((name) => personNamePattern.test(name))).toEqual(names.slice(0, 2));
});
