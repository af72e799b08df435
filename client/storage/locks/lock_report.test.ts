/*
 * Builds the lock report while two flags and a named lock are held, then redacts it as support
 * would see it.
 */
import { expect, test } from "vitest";
import { withLock } from "#client/runtime/waiting/named_locks.ts";
import { redactDebugInfo } from "#libs/shared/redaction.ts";
import { getHeldFlags, SimpleFlag } from "#libs/shared/simple_flag.ts";
import { lockDebugInfo } from "./lock_report.ts";

test("support learns what is held, and no word of the notes that stand in the names of locks", async () => {
  const [first, second] = [new SimpleFlag("indexing"), new SimpleFlag("saving")];
  const report = () => withLock("zibWithKey:kb:my diary", () => lockDebugInfo());
  const text = redactDebugInfo(await first.withLock(() => second.runOneSimultaneously(report)));
  // The report cuts names at the first colon: `zibWithKey:kb:my diary` leaves `zibWithKey`.
  expect(text).toContain("Held Lock Keys\n  zibWithKey\n\nHeld Flags\n  indexing\n  saving");
  expect(text).not.toContain("diary");
  // Were `second` still set, the list below would not be empty.
  await second.waitUntilFalse();
  expect(getHeldFlags()).toEqual([]);
});
