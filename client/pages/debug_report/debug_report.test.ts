/*
 * Checks what may leave the computer in a report and where an uploaded one is read. The first
 * tests cover titles in addresses, values of failed statements and the trimming of long texts. The
 * group at the end covers the viewer's address and the kinds of failed uploads.
 */
import { describe, expect, test } from "vitest";
import { captureException } from "#client/diagnostics/error_reporter.ts";
import { getAllInMemoryLogs } from "#client/diagnostics/in_memory_log.ts";
import { trimProblemDiagnostics } from "#client/storage/backend/problem_report.ts";
import { QueryRunError } from "#client/storage/jobs/query_run_error.ts";
import { DomainError } from "#libs/shared/domain_error.ts";
import { withoutTitles } from "#libs/shared/redaction.ts";
import { failureOf, viewerUrlOf } from "./report_upload.ts";

// Of each slug only the part after its last hyphen stays. The second row keeps "r500_" and
// "~editor!" around two ids and loses its query; the third has no id and stays as it is.
test.each([
  ["/w/kb1/t1/my-divorce-lawyer-Ab3dE9", "/w/kb1/t1/Ab3dE9"],
  ["/w/kb1/t1/(r500_my-lawyer-Ab3dE9~editor!other-title-Xy7)?q=secret", "/w/kb1/t1/(r500_Ab3dE9~editor!Xy7)"],
  ["/notes", "/notes"],
])("no title of a note stays in the address %s", (path, shown) => expect(withoutTitles(path)).toBe(shown));

test("a statement that failed is told without its values", async () => {
  // The word looked for below occurs only here, so its absence from the log shows that bound
  // values are left out.
  const values = ["my diary"];
  captureException(
    new QueryRunError(new Error("disk full"), "kb", [{ text: "INSERT INTO quanta VALUES (?)", values }]),
  );
  const { json } = (await getAllInMemoryLogs()).at(-1)!;
  expect(json).toContain("INSERT INTO quanta");
  expect(json).not.toContain("diary");
});

test("of a long report beginning and end are sent, with the number of letters between", () => {
  // The longest text that is sent whole. One letter more drops one: 50,000 stay in front and
  // 240,000 at the end, the last of them the "b".
  const text = "a".repeat(290_000);
  expect(trimProblemDiagnostics(text)).toBe(text);
  expect(trimProblemDiagnostics(`${text}b`)).toBe(
    `${"a".repeat(50_000)}\n\n[... 1 characters trimmed ...]\n\n${"a".repeat(239_999)}b`,
  );
});

describe("an uploaded report", () => {
  // The name of the file is encoded once more for the query, so "%20" becomes "%2520". Without a
  // name or an application the file's own address is used, and "/log1" is resolved against the
  // backend's origin, without its "/api".
  test.each([
    ["https://files.example/log%201", "https://app.example", "https://app.example/view_debug_log?logId=log%25201"],
    ["https://files.example/", "https://app.example", "https://files.example/"],
    ["https://files.example/log1", "", "https://files.example/log1"],
    ["/log1", "https://app.example", "https://app.example/view_debug_log?logId=log1"],
    ["/log1", "", "https://backend.example/log1"],
  ])("at %s is read at its viewer", (url, application, viewer) => {
    expect(viewerUrlOf(url, { application, backend: "https://backend.example/api" })).toBe(viewer);
  });

  test.each([
    [429, "rate-limited"],
    [403, "auth"],
    [502, "server"],
    [404, "other"],
  ])("that is refused with %s failed for a reason of the kind %s", (status, kind) =>
    expect(failureOf(new DomainError(status, "X"))).toBe(kind),
  );

  // The status alone would not tell this: the code marks it as a failure of the network although
  // it carries a 500.
  test("that got no answer failed for the network", () =>
    expect(failureOf(new DomainError(500, "ECONNABORTED"))).toBe("network"));
});
