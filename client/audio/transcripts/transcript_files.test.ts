/*
 * Checks that readSentWords goes through the uploaders of a shared knowledge base until one of
 * them has the outline, with the member list, the sign-in and fetch replaced.
 */
import { afterEach, expect, test, vi } from "vitest";
import { addressOfUserFile } from "#client/storage/backend/file_uploads.ts";
import { SignInStore } from "#client/storage/backend/sign_in.ts";
import { readSentWords } from "./transcript_files.ts";

vi.mock("#client/storage/backend/backend_request.ts", async (original) => ({
  ...(await original<object>()),
  callServerApi: async () => ({ users: [{ userId: "ada" }, { userId: "grace" }] }),
}));
afterEach(() => vi.unstubAllGlobals());

test("what was said is read from the member who has recorded it", async () => {
  vi.spyOn(SignInStore, "get").mockReturnValue({ user: { _id: "ada" } } as never);
  // Two of the five parts exist, both under grace. The others answer 404, which reads as an empty
  // string, and toMatchObject passes over them.
  const files = new Map(
    [
      ["a.webm.outline_3.txt", "# Cells"],
      ["a.webm.timestamps.json", '{"turns":[{"transcript":"Cells"}]}'],
    ].map(([name, text]) => [addressOfUserFile(name!, "grace"), text]),
  );
  vi.stubGlobal("fetch", async (url: string) => new Response(files.get(url), { status: files.has(url) ? 200 : 404 }));
  expect(await readSentWords("a.webm", "shared")).toMatchObject({
    outlineWithTimestampsStep3: "# Cells",
    turns: [{ transcript: "Cells" }],
  });
  // Nothing lies under ada's own address, so the missing outline gives undefined rather than an
  // error.
  expect(await readSentWords("a.webm", "ada")).toBeUndefined();
});
