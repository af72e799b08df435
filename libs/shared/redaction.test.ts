import { expect, test } from "vitest";
import { sanitizeErrorForReport, summarizeErrorOrigin } from "./error_summary.ts";
import { redactDebugInfo, redactDebugText, safeStringifyForLog } from "./redaction.ts";

test.each([
  ["https://me:pw@host.example/a?sig=1#x rest", "https://[Filtered]@host.example/a rest"],
  ["Authorization: Bearer abc.def", 'Authorization: "[Filtered]" [Filtered]'],
  ["Authorization: Basic dXNlcjpwdw==", 'Authorization: "[Filtered]" [Filtered]'],
  ["sent with bearer abc.def; ok", "sent with Bearer [Filtered]; ok"],
  ['{"apiKey":"k-1","n":2}', '{"apiKey":"[Filtered]","n":2}'],
  ["refresh_token = 'a b', then", 'refresh_token = "[Filtered]", then'],
  ["Is this a question? Yes", "Is this a question? Yes"],
])("%s is cleaned", (text, cleaned) => {
  expect(redactDebugText(text)).toBe(cleaned);
});

test.each([
  ["local://%2Fhome%2Fjane%2Fkessaro%2Fa.pdf", "local://%2Fhome%2F[user]%2Fkessaro%2Fa.pdf"],
  ['{"url":"https://clinic.example/jane/diagnosis.pdf","n":2}', '{"url":"https://clinic.example/…","n":2}'],
  [
    "at save (http://js.kessaro.localhost/assets/main.js:1:2)",
    "at save (http://js.kessaro.localhost/assets/main.js:1:2)",
  ],
])("the address in %s tells a debug report nothing of the user", (text, cleaned) => {
  expect(redactDebugInfo(text)).toBe(cleaned);
  expect(redactDebugInfo(cleaned)).toBe(cleaned);
});

test("a secret at the cut does not survive in half, and long unbroken text takes no noticeable time", () => {
  expect(redactDebugText(`${"x".repeat(10)} https://user:password@host/`, 30)).toBe("xxxxxxxxxx https://[Filtered]@");
  const start = process.cpuUsage();
  for (const unit of ["a", "a:", "://", "key", "?", "a?", "@", "-key-", "%20", "at a."]) {
    redactDebugInfo(unit.repeat(300_000 / unit.length));
  }
  expect(process.cpuUsage(start).user / 1e6).toBeLessThan(2);
});

test("log data keeps its shape and loses its secrets, whatever it holds", () => {
  const data: Record<string, unknown> = {
    authToken: "abc",
    nested: { body: '{"password":"abc"}', mail: "jane@example.org", path: "/home/jane/notes" },
    error: new TypeError("broken"),
    big: 1n,
    bytes: new Uint8Array(3),
    ids: new Map([["a", new Set([1])]]),
  };
  data.self = data;
  const logged = JSON.parse(safeStringifyForLog(data)!);
  expect(logged).toMatchObject({
    authToken: "[Filtered]",
    nested: { body: '{"password":"[Filtered]"}', mail: "[mail]", path: "/home/[user]/notes" },
    error: { name: "TypeError", message: "broken" },
    big: "1",
    bytes: "[3 bytes]",
    ids: { a: { entries: [1] } },
    self: "[Circular]",
  });
  expect(safeStringifyForLog(undefined)).toBeUndefined();
  expect(safeStringifyForLog("s3cr3t-value", "new token")).toBe('"[Filtered]"');
});

test("the origin of an error names files and nothing else", () => {
  const error = new TypeError("private text");
  error.stack = [
    "TypeError: private text",
    "    at save (http://js.host/secret/folder/main-1a.js:10:20)",
    "    at http://js.host/page.js?token=1:3:4",
    "run@http://js.host/worker.js:5:6",
    "    at native code",
  ].join("\n");
  expect(summarizeErrorOrigin(error)).toEqual({
    kind: "error",
    name: "TypeError",
    locations: "main-1a.js:10:20\nworker.js:5:6",
  });
  error.name = "PrivateNameError";
  expect(summarizeErrorOrigin(error).name).toBe("unknown");
  expect(summarizeErrorOrigin()).toEqual({ kind: "other", name: "not-supplied", locations: "" });
  const unreadable = new Error();
  Object.defineProperty(unreadable, "stack", { get: () => JSON.parse("{") });
  expect(summarizeErrorOrigin(unreadable).kind).toBe("unreadable");
});

test("a reported error keeps up to five causes and no circle", () => {
  const chain = [1, 2, 3, 4, 5, 6, 7].reduceRight<Error | undefined>(
    (cause, n) => new Error(`${n} token=abc`, { cause }),
    undefined,
  );
  const messages: string[] = [];
  for (let error: unknown = sanitizeErrorForReport(chain); error instanceof Error; error = error.cause) {
    messages.push(error.message);
  }
  expect(messages).toEqual([1, 2, 3, 4, 5].map((n) => `${n} token="[Filtered]"`));

  const circular = new Error("x");
  circular.cause = circular;
  expect(sanitizeErrorForReport(circular).cause).toBeUndefined();
  expect(sanitizeErrorForReport({ secret: 1 }).message).toBe("Non-Error recording failure");
});
