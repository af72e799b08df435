/*
 * Checks the texts and traces that support gets to see: the report and its optional reason, the
 * events once note contents are taken out, the error for a chat that will not open, and the counts
 * of the compaction trace. The functions are called directly with small made-up values, so no
 * conversation, server or window is needed.
 */
import { expect, test } from "vitest";
import { summarizeCompactionTrace } from "./compaction_trace.ts";
import type { AIAgentEvent } from "./events.ts";
import { issueReportText, makeSupportAccessError, withoutNotes } from "./support.ts";

test("a report says where the chat is, and why only when somebody has given a reason", () => {
  // The spaces around the description and the blank reason are deliberate: the first must be
  // trimmed, the second must drop its whole section.
  const report = { issueDescription: " It is wrong. ", link: "https://k/x", trace: "https://k/t", sessionId: "s1" };
  expect(issueReportText({ ...report, reason: "  " })).toMatch(
    /^--- Shared Chat ---\nSupport access link: https:\/\/k\/x\n\n--- Debug Info ---\nVersion: .*\nSession ID: s1\nAgent Trace Export: https:\/\/k\/t\n\nDescription of the issue:\nIt is wrong\.$/,
  );
  expect(issueReportText({ ...report, reason: "unhappy" })).toContain(
    "\n--- Responses ---\nEscalation reason: unhappy\n\n",
  );
});

test("a report has what was said and done, and none of the notes that the model was given or has read", () => {
  const call = { id: "c", type: "tool", toolCallId: "c", argsText: "{}", status: "completed" } as const;
  const events: AIAgentEvent[] = [
    { id: "u", type: "user", displayText: "What now?", modelText: "OPEN DOCUMENT: My diary\nWhat now?" },
    { ...call, toolName: "read_docs", modelResult: { ok: true, documents: [{ content: "My diary" }] } },
    { ...call, toolName: "open_doc", modelResult: { ok: false, error: "Document not found." } },
  ];
  // Searching the JSON finds a leaked note in whichever field it sits. The failed call keeps its
  // result, because the error text tells what went wrong.
  const told = JSON.stringify(events.map(withoutNotes));
  expect(told).not.toContain("My diary");
  for (const kept of ["What now?", "read_docs", "Document not found."]) expect(told).toContain(kept);
});

const end = ". See browser console for full details.";
test.each([
  [{ status: 403, statusText: "Forbidden" }, `You do not have access to view this shared chat (403 Forbidden)${end}`],
  [{ status: 404, serverError: " gone " }, `This shared chat is unavailable (404). Server response: gone${end}`],
  [
    { status: 500, responseText: "x".repeat(450) },
    `Failed to open shared support chat (500). Server response: ${"x".repeat(400)}...(truncated)${end}`,
  ],
  [{}, `Failed to open shared support chat${end}`],
])("a chat that support cannot open says why: %j", (failure, message) => {
  expect(makeSupportAccessError(failure).message).toBe(message);
});

test("only what came since the last compaction counts, and nothing that still runs", () => {
  const call = (id: string, letters: number, status: "completed" | "pending" = "completed"): AIAgentEvent => {
    const argsText = "a".repeat(letters);
    return { id, type: "tool", toolCallId: id, toolName: "read_docs", argsText, status };
  };
  const compaction: AIAgentEvent = { id: "k", type: "compaction", compactedTools: [] };
  // The call before the compaction and the pending one are skipped. That leaves 24,000 + 16,000 =
  // 40,000 letters, counted as 10,000 tokens, four letters to each, while storedEventCount still
  // covers all five events.
  const trace = summarizeCompactionTrace([
    ...[call("old", 90_000), compaction, call("a", 24_000), call("b", 16_000), call("c", 99_000, "pending")],
  ]);
  expect(trace).toMatchObject({
    ...{ storedEventCount: 5, compactionCount: 1, lastCompactionIndex: 1 },
    ...{ compactableToolEventCount: 2, compactableTokenCount: 10_000, exceedsThreshold: true },
  });
  // The arguments here are thousands of letters long, so the preview has to be cut.
  expect(trace.compactableToolTail[0]!.argsPreview).toHaveLength(160);
});
