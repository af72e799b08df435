import { createHash } from "node:crypto";
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import os from "node:os";
import path from "node:path";
import { afterAll, afterEach, beforeAll, expect, test, vi } from "vitest";
import { FakeSession } from "#libs/shell/fake_shell.ts";
import { FileAccessPolicy } from "../files/file_access_policy.ts";
import { SettingsStore } from "../settings_store.ts";
import { serveAppFiles } from "./app_scheme.ts";
import { serveLocalFiles } from "./local_scheme.ts";

let root: string;
const session = new FakeSession();
const builds = {
  // A function, since `root` is set only in `beforeAll`. The order counts: `new` is searched
  // before `old`.
  folders: () => ["new", "old"].map((name) => path.join(root, name)),
  isUsingDownloadedBundle: () => true,
  giveUpDownloadedBundle: vi.fn(),
};
/**
 * Decoding `a%b.png` a second time would fail at `%b.`, and the other two would lose their ends if
 * the address were cut at `#` or `?` after decoding.
 */
const awkwardNames = ["a%b.png", "C#.txt", "ä ö?.txt"];

beforeAll(() => {
  root = mkdtempSync(path.join(os.tmpdir(), "kessaro-schemes-"));
  vi.spyOn(console, "warn").mockImplementation(() => {});
  const files = ["new/index.html", "new/main.js", "new/js/own.js", "new/static/x.css", "old/chunk.js", "secret"];
  for (const name of [...files, ...awkwardNames.map((name) => `kessaro/a/files/${name}`)]) {
    mkdirSync(path.join(root, path.dirname(name)), { recursive: true });
    writeFileSync(path.join(root, name), name);
  }
  session.serve("app", serveAppFiles(builds));
  const policy = new FileAccessPolicy(root, new SettingsStore(path.join(root, "settings.json")));
  session.serve("local", serveLocalFiles(policy, "app://js/index.html"));
});
afterAll(() => rmSync(root, { recursive: true }));
afterEach(() => builds.giveUpDownloadedBundle.mockClear());

const html = new Headers({ accept: "text/html,*/*" });

// `js/chunk.js` is tried as `new/js/chunk.js`, `new/chunk.js`, `old/js/chunk.js` and
// `old/chunk.js`; only the last exists. `some.note` has a dot, so it is the accept header that
// makes it a route.
test.each([
  ["js/index.html", "new/index.html"],
  ["js/main.js?v=1#x", "new/main.js"],
  ["js/own.js", "new/js/own.js"],
  ["static/x.css", "new/static/x.css"],
  // A page of the earlier build still loads the rest of it.
  ["js/chunk.js", "old/chunk.js"],
  ["js/document/some.note", "new/index.html"],
  ["js/document/some", "new/index.html"],
  ["js/", "new/index.html"],
])("app://%s is %s", async (address, content) => {
  const response = await session.request({ url: `app://${address}`, headers: html });
  expect(await response.text()).toBe(content);
});

test.each(["js/%2e%2e/%2e%2e/secret", "..%5Csecret", "js/../secret"])("app://%s leaves the build", async (address) => {
  const response = await session.request({ url: `app://${address}` });
  expect([response.status, await response.text()]).toEqual([404, "Not found"]);
});

// Giving up needs a bundle host or an address without a further path, and a program file's ending.
// `abc.wasm` is all host and counts; `manifest.json` fails by its ending, `images/x.js` by its
// host, and the fifth by the `%LOCAL_FILE%` it decodes to.
test.each([
  ["js/missing.js", 1],
  ["abc.wasm", 1],
  ["manifest.json", 0],
  ["offline_assets/x.png", 0],
  ["js/%25LOCAL_FILE%25x.js", 0],
  ["images/x.js", 0],
])("the missing app://%s fails, and gives up the downloaded build %d times", async (address, times) => {
  await expect(session.request({ url: `app://${address}` })).rejects.toThrow();
  expect(builds.giveUpDownloadedBundle).toHaveBeenCalledTimes(times);
});

test.each(awkwardNames)("the page gets its file %s and nobody else does", async (name) => {
  const file = path.join(root, "kessaro/a/files", name);
  const url = `local://${encodeURIComponent(file)}`;
  const response = await session.request({ url, initiator: "app://js" });
  expect(await response.text()).toBe(`kessaro/a/files/${name}`);
  expect(response.headers.get("content-security-policy")).toBe("sandbox");
  expect((await session.request({ url, initiator: "https://example.org" })).status).toBe(403);
  // Without an initiator the origin check lets the request through, so this 403 comes from the
  // access policy.
  expect((await session.request({ url: `local://${encodeURIComponent(path.join(root, "secret"))}` })).status).toBe(403);
});

test("only scripts and style sheets of the build are in force in the page", async () => {
  // Overwrites the page that the first table expects to hold its own path, so this test has to run
  // after it.
  writeFileSync(path.join(root, "new/index.html"), "<script>own()</script><style>p {}</style><p onclick='other()'>");
  const response = await session.request({ url: "app://js/index.html", headers: html });
  // The hash covers exactly the text between the tags, blanks included. The `onclick` gets none
  // and falls under `script-src-attr 'none'`.
  const [script, style] = ["own()", "p {}"].map((text) => createHash("sha256").update(text).digest("base64"));
  expect(response.headers.get("content-security-policy")).toBe(
    `script-src 'self' 'wasm-unsafe-eval' 'sha256-${script}'; script-src-attr 'none'; style-src-elem 'self' 'sha256-${style}'`,
  );
});
