import { expect, test } from "vitest";
import { endOfSession } from "./schedule_session.ts";

test.each([
  ["10:00", 90, "11:30"],
  ["23:30", 45, "23:59"],
  ["02:30", 45, "03:15"],
])("a session at %s of %s minutes ends at %s", (time, minutes, end) => expect(endOfSession(time, minutes)).toBe(end));
