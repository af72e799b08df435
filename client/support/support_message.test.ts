import { expect, test } from "vitest";
import { imageSyncingText } from "./support_message.ts";

test("a message to support says what was answered and what is known, and ends where the user writes", () => {
  const text = imageSyncingText({
    responses: [],
    uploadTime: "last_7_days",
    hasConnection: false,
    hasForcedSync: true,
    device: "Linux",
  });
  expect(text).toBe(`--- Responses ---
Upload time: Last 7 days

--- Debug Info ---
Issue Type: Image syncing
Connection Check: Failed
Device: Linux
Force Sync Clicked: Yes
Upload Time: Last 7 days

Description of the issue:

`);
});
