/*
 * Checks which failures the error reporter sends and in what form, by catching its calls to fetch.
 * The reporter keeps its pending reports and its service at module level, so each test has to
 * import it afresh, after the modules are reset and the environment is stubbed. Sending is
 * asynchronous, hence the waiting for messages.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { DomainError } from "#libs/shared/domain_error.ts";
import type { ErrorEvent } from "#libs/shared/error_service.ts";

/** A reporter as a page with a reporting service has it, and the events that it sends. */
async function loadReporter() {
  vi.stubEnv("KESSARO_ERROR_REPORTS", `https://${"ab".repeat(16)}@errors.example/7`);
  const reporter = await import("./error_reporter.ts");
  return { ...reporter, sent };
}

let sent: ErrorEvent[] = [];

beforeEach(() => {
  vi.resetModules();
  sent = [];
  // The set-up adds listeners to the global object; the stub keeps them from piling up from test
  // to test.
  vi.stubGlobal("addEventListener", () => {});
  vi.stubGlobal("fetch", async (address: string, { body }: { body: string }) => {
    expect(address).toMatch(/^https:\/\/errors\.example\/api\/7\//);
    // The body consists of lines of JSON, and the third holds the event.
    sent.push(JSON.parse(body.split("\n")[2]));
  });
});

afterEach(() => {
  vi.unstubAllEnvs();
  vi.unstubAllGlobals();
});

/**
 * The reported error stands last among the values, after its cause.
 */
const messages = () => sent.map((event) => event.exception.values.at(-1)?.value);

test("reports from before the set-up are sent after it, in order, each once and cleaned", async () => {
  const { reportErrorToSentry, setUpErrorReports } = await loadReporter();
  // No reporter is installed yet, so this report and the next wait in a list until the set-up.
  reportErrorToSentry("first password=abc");
  reportErrorToSentry("second", { tags: { area: "x" }, extra: { authToken: "abc", count: 1 } });
  setUpErrorReports();
  reportErrorToSentry("third", {}, new Error("its cause"));
  await vi.waitFor(() => expect(messages()).toEqual(['first password="[Filtered]"', "second", "third"]));
  expect(sent[1]).toMatchObject({
    tags: { area: "x", userId: "guest" },
    extra: { authToken: "[Filtered]", count: 1 },
  });
  expect(sent[2]!.exception.values[0]!.value).toBe("its cause");
});

test("known failures stay unreported, unless they are critical", async () => {
  const { captureException, reportCriticalError, setUpErrorReports } = await loadReporter();
  setUpErrorReports();
  captureException(new Error("then Failed to fetch it"));
  captureException(Object.assign(new Error("x"), { name: "AbortError" }));
  captureException(
    new DomainError({ statusCode: 403, code: "shown", message: "shown to the user", ignoreSentry: true }),
  );
  // The same text as above gets through because the critical tag skips the check for ignored
  // errors. As the only message to arrive, it also shows that the three before it were held back.
  reportCriticalError("Failed to fetch", new Error("cause token=abc"));
  await vi.waitFor(() => expect(messages()).toEqual(["[Critical] Failed to fetch"]));
  expect(sent[0].exception.values[0].value).toBe('cause token="[Filtered]"');
});
