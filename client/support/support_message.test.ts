/*
 * Pins down the exact text of the messages to support, line by line, and the way a user's own
 * words are taken out of them again. Whole messages are compared, so a changed label, order or
 * blank line fails here.
 */
import { expect, test } from "vitest";
import { imageSyncingText, missingNotesText, wordsWrittenInto } from "./support_message.ts";

test("a message to support says what was answered and what is known, and ends where the user writes", () => {
  const text = imageSyncingText({
    responses: [],
    uploadTime: "last_7_days",
    hasConnection: false,
    hasForcedSync: true,
    device: "Linux",
  });
  // The upload time stands in both blocks although no responses were given, and the text ends with
  // an empty line for the user.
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

test("a message about missing notes says what was tried, and names only a knowledge base that support can see", () => {
  // The id has 24 hexadecimal digits in mixed case, the form that is written into the message.
  const facts = { version: "1.2", platform: "MacIntel", knowledgeBaseId: "0123456789abcdefABCDEF01" };
  const answers = {
    isSameDevice: true,
    contentType: "handwritten",
    handwrittenType: "document",
    tried: ["search"],
  } as const;
  expect(missingNotesText(answers, facts)).toBe(`--- Responses ---
Reason: Recovery - Missing bullet or notes
Flow: Find Missing Bullet
Same device: Yes
Missing content type: Handwritten document
Handwritten missing type: Entire document missing
Tried complete trash: No
Tried search: Yes
Tried recently edited: No
Tried orphan scan: No

--- Debug Info ---
Version: 1.2
Device: Mac Desktop
Current knowledge base ID: 0123456789abcdefABCDEF01

Description of the issue:

`);
  const unknown = missingNotesText({ tried: [] }, { ...facts, platform: "Linux x86_64", knowledgeBaseId: "guest" });
  for (const line of ["Missing content type: Unknown", "Handwritten missing type: N/A", "Device: Desktop\n\n"]) {
    expect(unknown).toContain(line);
  }
});

test("of a message that was not sent, what the person wrote is kept, and not what was known then", () => {
  // Four cases follow: an unchanged beginning, one with another version, none at all, and nothing
  // added. In the first, a line of the user's that looks like a fact must survive.
  const prepared = "Version: 1.2\nDescription of the issue:\n\n";
  const words = (message: string) => wordsWrittenInto(prepared, message);
  expect(words(`${prepared}It is slow.\nVersion: 9`)).toBe("It is slow.\nVersion: 9");
  expect(words("Version: secret\nDescription of the issue:\n\nIt is slow.")).toBe("It is slow.");
  expect(words("It is slow.")).toBe("It is slow.");
  expect(words(prepared)).toBe("");
});
