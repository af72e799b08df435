/*
 * Fills the shared rings of the module and reads them back, to pin down the capacity, the
 * redaction and cutting of entries, and the count of dropped ones.
 */
import { expect, test } from "vitest";
import { provide } from "#libs/shared/service.ts";
import { addInMemoryLog, getAllInMemoryLogs, getInMemoryLogDropInfo } from "./in_memory_log.ts";
import { reportedAccount } from "./needs.ts";

test("a full namespace drops its oldest entries and says so; an administrator keeps more", async () => {
  for (let i = 0; i < 101; i++) addInMemoryLog("busy", `event ${i}`);
  addInMemoryLog("a_quiet_one", "token=abc", { text: "x".repeat(6000) });
  const logs = await getAllInMemoryLogs();
  // 100 of the 101 busy entries remain, plus the quiet one.
  expect(logs).toHaveLength(101);
  expect(logs[0]).toMatchObject({ namespace: "app:a_quiet_one", message: 'token="[Filtered]"' });
  expect(logs[0].json).toHaveLength(5000 + "❌TRUNCATED❌".length);
  expect(logs[1].message).toBe("event 1");
  expect(await getInMemoryLogDropInfo()).toEqual({
    totalDropped: 1,
    droppedByNamespace: [{ namespace: "app:busy", dropped: 1 }],
    ringBufferSize: 100,
  });

  // The capacity is asked for at each call, so the next entry already fits: 101 busy and one
  // quiet.
  const restore = provide(reportedAccount, { userId: () => "u", isAdministrator: () => true });
  addInMemoryLog("busy", "event 101");
  expect(await getAllInMemoryLogs()).toHaveLength(102);
  restore();
});
