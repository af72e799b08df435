/*
 * Checks which failures reach the error reporter and how often. One mock stands in as the reporter
 * for the whole module, so its calls add up from test to test unless they are cleared.
 */
import { expect, test, vi } from "vitest";
import { setErrorReporter } from "#client/diagnostics/error_reporter.ts";
import { reportOnboardingFailure, ToldFailure } from "./failure_reports.ts";

const report = vi.fn();
setErrorReporter(report);
const context = { step: "upload", source: "upload" };

test("a failure is reported once with its cause and facts, and again for each try that fails", () => {
  const cause = new TypeError("x is undefined");
  const told = new ToldFailure("Your file wasn’t added.", { cause, facts: { onboardingFileBytes: 3 } });
  reportOnboardingFailure(context, told);
  reportOnboardingFailure(context, told);
  expect(report).toHaveBeenCalledOnce();
  const [, { extra, tags }, error] = report.mock.calls[0]!;
  expect([error, extra, tags.errorKind]).toEqual([cause, { onboardingFileBytes: 3 }, "TypeError"]);
  // With an action the once-only check is passed over: one report from above and two retries make
  // three.
  reportOnboardingFailure(context, told, "retry");
  reportOnboardingFailure(context, told, "retry");
  expect(report).toHaveBeenCalledTimes(3);
});

// The offline one is judged by its cause, the last two by the pattern of their message and by
// their code.
test.each([
  new ToldFailure("This file is empty.", { ignoreSentry: true }),
  new ToldFailure("Offline", { cause: new TypeError("Failed to fetch") }),
  new Error("timeout of 300ms exceeded"),
  Object.assign(new Error("gone"), { code: "ETIMEDOUT" }),
])("nobody hears of what the program can't help: %s", (failure) => {
  // Without this the three calls of the test above would still count.
  report.mockClear();
  reportOnboardingFailure(context, failure);
  expect(report).not.toHaveBeenCalled();
});
