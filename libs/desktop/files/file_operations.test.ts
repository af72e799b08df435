/*
 * Runs the file operations as the page would: `ask` invokes an IPC channel from a fake window,
 * while the files, the access policy and the HTTP server on the loopback address are real. Each
 * test has its own temporary root, which is also the policy's home folder, so paths below
 * `kessaro` may be used and files directly in the root may not. Save dialogs are answered through
 * `shell.dialogs.saveAnswer`.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { createServer, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import os from "node:os";
import path from "node:path";
import { text } from "node:stream/consumers";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { openPromise } from "yauzl";
import { IPC_CHANNEL, UNFINISHED_SUFFIX } from "#libs/shared/ipc_channels.ts";
import { FakeShell, type FakeWindow } from "#libs/shell/fake_shell.ts";
import { PageIpc } from "../page_ipc.ts";
import { SettingsStore } from "../settings_store.ts";
import { FileAccessPolicy } from "./file_access_policy.ts";
import { registerFileOperations } from "./file_operations.ts";

const pageAddress = "app://js/index.html";
let root: string;
let shell: FakeShell;
let window: FakeWindow;
let server: Server;
let web: string;
const ask = (key: keyof typeof IPC_CHANNEL, ...args: unknown[]) => window.page.invoke(IPC_CHANNEL[key], ...args);
const inRoot = (...names: string[]) => path.join(root, ...names);

beforeEach(async () => {
  for (const level of ["log", "warn"] as const) vi.spyOn(console, level).mockImplementation(() => {});
  root = mkdtempSync(path.join(os.tmpdir(), "kessaro-files-"));
  shell = new FakeShell({ folders: { downloads: inRoot("downloads") } });
  const policy = new FileAccessPolicy(root, new SettingsStore(inRoot("settings.json")));
  registerFileOperations({ ipc: new PageIpc(shell.ipc, pageAddress), shell, policy });
  // A status that the web server below never sends, so a failed `app:` download can be told from a
  // failed web one.
  shell.session.serve("app", () => new Response("gone", { status: 410 }));
  window = shell.windows.create();
  window.load(pageAddress);
  // The path reads as kind and detail. `/bytes/5` sends five bytes of value 7, `/announce/9`
  // promises nine bytes and sends none, `/cut/x` promises nine, sends four and drops the
  // connection. The target of `/to/` must be percent-encoded, since a bare slash would end the
  // detail.
  server = createServer((request, response) => {
    const [, kind, detail] = request.url!.split("/");
    if (kind === "bytes") response.end(Buffer.alloc(Number(detail), 7));
    else if (kind === "announce") response.writeHead(200, { "content-length": detail }).flushHeaders();
    else if (kind === "to") response.writeHead(302, { location: decodeURIComponent(detail) }).end();
    else if (kind === "cut") response.writeHead(200, { "content-length": 9 }).write("half", () => response.destroy());
    else response.writeHead(404).end("Not here");
  });
  // Port 0 lets the system choose a free one, which is known only once the server listens.
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  web = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
});
afterEach(() => {
  server.close();
  // Answers to `/announce` never end, and `close` alone would leave their connections open.
  server.closeAllConnections();
  rmSync(root, { recursive: true });
  vi.restoreAllMocks();
});

test("only the application's own page is served", async () => {
  const refusal = "Only the Kessaro app can use this native file operation.";
  window.page.isMainFrame = false;
  await expect(ask("READ_DIR", inRoot("kessaro"))).rejects.toThrow(refusal);
  window.page.isMainFrame = true;
  // The main frame is restored first, so this refusal can only come from the address, which begins
  // like the page's but has another host.
  window.page.url = "app://js.example.org/index.html";
  await expect(ask("READ_DIR", inRoot("kessaro"))).rejects.toThrow(refusal);
});

test("a file is written with its folders, renamed, copied and read", async () => {
  const [first, second, third] = ["a", "b", "c"].map((name) => inRoot("kessaro/new/files", name));
  await ask("WRITE_FILE", first, new Uint8Array([1, 2]));
  await ask("WRITE_FILE", first, "text");
  await ask("RENAME_FILE", `local://${first}`, second);
  await ask("COPY_FILE", second, third);
  expect(await ask("READ_DIR", path.dirname(first))).toEqual(["b", "c"]);
  const { mtimeMs: changedAt } = statSync(third);
  // Size 4 is that of "text": the second write replaced the two bytes of the first.
  const known = { exists: true, size: 4, changedAt };
  expect([await ask("STAT", first), await ask("STAT", third)]).toEqual([{ exists: false }, known]);
  expect(await ask("GET_DATA_URL_FOR_FILE", encodeURIComponent(third))).toBe(
    "data:application/octet-stream;base64,dGV4dA==",
  );
  await expect(ask("READ_FILE", inRoot("settings.json"))).rejects.toThrow("inside its own folders");
});

test.skipIf(process.platform === "win32")(
  "notes' files are for their owner alone, and saved copies are not",
  async () => {
    const [picture, copy, part] = ["a", "b", "c"].map((name) => inRoot("kessaro/new/files", name));
    const saved = inRoot("saved.png");
    await ask("WRITE_FILE", picture, "picture");
    await ask("COPY_FILE", picture, copy);
    await ask("WRITE_FILE_PART", part, 0, Buffer.from("sound"));
    shell.dialogs.saveAnswer = { canceled: false, filePath: saved };
    await ask("DOWNLOAD_FILE", `local://${picture}`);
    // The mask covers the bits of group and others, so a single one of them, even for writing,
    // counts.
    const canOthersRead = (file: string) => (statSync(file).mode & 0o077) !== 0;
    expect([inRoot("kessaro"), path.dirname(picture), picture, copy, part].filter(canOthersRead)).toEqual([]);
    // `copyContent` hands on no mode, so the saved file gets the default of the process.
    expect(canOthersRead(saved)).toBe(true);
  },
);

test("a file grows part by part, and a part that comes twice changes nothing", async () => {
  const file = inRoot("kessaro/files/sound");
  const part = (offset: number, text: string) => ask("WRITE_FILE_PART", file, offset, Buffer.from(text));
  // Each answer is the size of the file afterwards. The third call repeats the first and leaves it
  // at 5.
  expect([await part(0, "abc"), await part(3, "de"), await part(0, "abc")]).toEqual([3, 5, 5]);
  // Byte 6 would leave a gap after the five bytes that are there.
  await expect(part(6, "g")).rejects.toThrow("A part for byte 6 of a file with 5 bytes");
  expect(readFileSync(file, "utf8")).toBe("abcde");
  await ask("REMOVE_FILE", file);
  // Removing a file that is already gone is no error.
  await ask("REMOVE_FILE", file);
  expect(await ask("EXISTS", file)).toBe(false);
  await expect(ask("REMOVE_FILE", inRoot("settings.json"))).rejects.toThrow("inside its own folders");
});

// The second row meets the `file:` address only through a redirect, so the scheme has to be
// checked after each one. In the last row no body ever comes, so the announced length alone must
// lead to the refusal.
test.each([
  ["file:///etc/hostname", "Remote files must use HTTP or HTTPS."],
  ["WEB/to/file%3A%2F%2F%2Fetc%2Fhostname", "Remote files must use HTTP or HTTPS."],
  ["WEB/to/%2Fto%2F..", "Too many remote file redirects."],
  ["WEB/missing", "Failed to fetch file: 404"],
  ["WEB/announce/300000001", "Remote file exceeds the 300 MB upload limit."],
])("%s cannot be fetched", async (address, message) => {
  // Runs before the server's own handler and makes every request redirect again. Without it, the
  // target `/to/..` would shrink to `/` and end in a 404.
  if (message.startsWith("Too many")) server.prependListener("request", (request) => (request.url = "/to/again"));
  await expect(ask("FETCH_HTTP_FILE", address.replace("WEB", web))).rejects.toThrow(message);
});

test.each([128_001, 0])("a web file of %d bytes arrives whole, after a redirect", async (size) => {
  const { data } = await ask("FETCH_HTTP_FILE", `${web}/to/${encodeURIComponent(`/bytes/${size}`)}`);
  // A wrong byte gives `false`, which equals neither size. For an empty file `every` is true, so
  // the length is still compared.
  expect(data.every((byte: number) => byte === 7) && data.byteLength).toBe(size);
});

test("a server that never finishes its answer is given up", async () => {
  // Only these two are faked, so the rest of the network code goes on as usual.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  const fetched = ask("FETCH_HTTP_FILE", `${web}/announce/9`);
  // The promise may reject before the last line awaits it, and would then count as an unhandled
  // rejection.
  fetched.catch(() => {});
  // Time must not move before the request has set its timer, or the jump would pass it by.
  await vi.waitFor(() => expect(vi.getTimerCount()).toBeGreaterThan(0));
  vi.advanceTimersByTime(20_000);
  vi.useRealTimers();
  await expect(fetched).rejects.toThrow("The server does not answer");
});

test("a download replaces the chosen file only when all of it has come", async () => {
  const target = inRoot("kept.txt");
  writeFileSync(target, "old");
  shell.dialogs.saveAnswer = { canceled: false, filePath: target };
  await expect(ask("DOWNLOAD_FILE", `${web}/cut/x`)).rejects.toThrow();
  await expect(ask("DOWNLOAD_FILE", `${web}/missing`)).rejects.toThrow("Failed to download file: 404");
  await expect(ask("DOWNLOAD_FILE", "app://js/x")).rejects.toThrow("Failed to download file: 410");
  // One entry in the root means that the temporary files beside the target are gone too.
  expect([readFileSync(target, "utf8"), readdirSync(root).length]).toEqual(["old", 1]);

  // Decoding this name a second time would throw at "% C", and read as part of a URL it would end
  // at "#".
  const name = "100% C#.txt";
  await ask("WRITE_FILE", inRoot("kessaro/files", name), "mine");
  await ask("DOWNLOAD_FILE", `local://${encodeURIComponent(inRoot("kessaro/files", name))}`);
  expect(readFileSync(target, "utf8")).toBe("mine");
  expect(shell.dialogs.shown.at(-1)?.options.defaultPath).toBe(inRoot("downloads", name));
  expect(shell.system.revealed).toEqual([target]);
});

test("a file that was chosen in a dialog may be written", async () => {
  const target = inRoot("export.json");
  await expect(ask("WRITE_FILE", target, "{}")).rejects.toThrow("inside its own folders");
  shell.dialogs.saveAnswer = { canceled: false, filePath: target };
  await ask("SHOW_SAVE_DIALOG", { title: "Export", defaultPath: "notes.zip" });
  // Only `target` was picked, yet its name with the suffix is accepted too, so an export can grow
  // beside it and then be renamed.
  await ask("WRITE_FILE_PART", target + UNFINISHED_SUFFIX, 0, Buffer.from("{}"));
  await ask("RENAME_FILE", target + UNFINISHED_SUFFIX, target);
  // A bare file name is offered in the downloads folder.
  expect(shell.dialogs.shown.at(-1)?.options.defaultPath).toBe(inRoot("downloads/notes.zip"));
  expect(readFileSync(target, "utf8")).toBe("{}");
});

test("an archive holds texts and stored files, and one that fails leaves nothing", async () => {
  const [target, picture] = [inRoot("kessaro/all.zip"), inRoot("kessaro/files/a.png")];
  await ask("WRITE_FILE", picture, "picture");
  const members = [
    { name: "Notes/é.md", text: "![](a.png)" },
    { name: "Notes/a.png", path: picture },
  ];
  await ask("WRITE_ARCHIVE", target, members);
  const archive = await openPromise(target);
  const read: unknown[] = [];
  for await (const entry of archive.eachEntry()) {
    read.push([entry.fileName, await text(await archive.openReadStreamPromise(entry))]);
  }
  expect(read).toEqual([
    ["Notes/é.md", "![](a.png)"],
    ["Notes/a.png", "picture"],
  ]);

  // The paths of members are held to the policy as well, not just that of the archive.
  await expect(ask("WRITE_ARCHIVE", target, [{ name: "x", path: inRoot("settings.json") }])).rejects.toThrow("inside");
  // This path is allowed but missing, so the failure comes while the archive is being written.
  await expect(ask("WRITE_ARCHIVE", target, [{ name: "x", path: inRoot("kessaro/none") }])).rejects.toThrow("ENOENT");
  // The archive made before is still there, and no `.new` file is left beside it.
  expect(readdirSync(inRoot("kessaro"))).toEqual(["all.zip", "files"]);
});
