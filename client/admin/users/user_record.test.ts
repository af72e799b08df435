/*
 * Checks how device entries are filtered and sorted, and how an address is shown.
 */
import { expect, test } from "vitest";
import { devicesIn, ipAddressForDisplay } from "./user_record.ts";

test("the device that was used last comes first, and entries that are none are left out", () => {
  const tracker = {
    old: { v: { lastTime: 1 } },
    never: { v: {} },
    "new,s": { v: { lastTime: 9 } },
    new: { v: { lastTime: 5 } },
    gone: {},
  };
  // `new,s` is dropped for its id and `gone` for its missing `v`; `never` has no time, counts as 0
  // and comes last.
  expect(devicesIn(tracker).map(({ id }) => id)).toEqual(["new", "old", "never"]);
});

test("what is no address is said to be unknown", () => {
  expect(["10.0.0.7", "<b>", undefined].map(ipAddressForDisplay)).toEqual(["10.0.0.7", "Unknown", "Unknown"]);
});
